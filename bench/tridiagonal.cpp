// Tridiagonal systems with one right-hand side and with 32, named e.g. gtsv and gtsv-32.

#include "experiment.h"
#include "qlapack.h"

namespace qlapack::bench {
namespace {

/// A Hermitian matrix with diagonal elements near `weight`, and right-hand sides.
template <class T>
struct System {
  // The first n - 1 elements of `below` lie under the diagonal; the last is a spare that only
  // feeds the diagonal. The columns of b follow each other without gaps, so n is also their
  // leading dimension.
  System(int n, int nrhs, Real<T> weight)
      : n(n),
        nrhs(nrhs),
        below(RandomNumbers<T>(n)),
        diagonal(n),
        b(RandomNumbers<T>(std::int64_t{n} * nrhs)) {
    // The real part keeps the matrix Hermitian, and reading `below` backwards saves a second set
    // of random numbers. With weight 3, a real part of 0.4 gives 3.1.
    for (int i = 0; i < n; ++i) diagonal[i] = weight + std::real(below[n - 1 - i]) / 4;
  }

  /// How well x solves the first system, in units of rounding.
  double Residual() const {
    double residual = 0;
    for (int i = 0; i < n; ++i) {
      // Row i of A x - b. Only the first n elements of x and b are read, which are the first
      // right-hand side.
      T sum = diagonal[i] * x[i] - b[i];
      // The first row has no left neighbour and the last no right one. The right one is the
      // conjugate of the element below the diagonal in the next column.
      if (i > 0) sum += below[i - 1] * x[i - 1];
      if (i < n - 1) sum += Conj(below[i]) * x[i + 1];
      residual = std::max<double>(residual, std::abs(sum));
    }
    return residual / LargestOf(diagonal) / LargestOf(x) / std::numeric_limits<Real<T>>::epsilon();
  }

  int n, nrhs, info;
  std::vector<T> below;
  std::vector<Real<T>> diagonal;
  // b stays as it was made; x begins as a copy of it and is solved in place.
  std::vector<T> b, x;
};

/// General systems, whose rows change places often.
template <class T>
struct General : System<T> {
  static constexpr double kFactorSteps = 2, kSolveSteps = 3;  // multiply-adds a row

  // With a diagonal near 1 the pivot is often smaller than the element below it, so rows are
  // exchanged. That fills a second superdiagonal, for which du2 has room.
  General(int n, int nrhs) : System<T>(n, nrhs, 1), du2(n), pivots(n) {}

  void Restore() {
    dl = du = this->below;
    for (T& element : du) element = Conj(element);
    // Assigned by range, since the diagonal is real even where T is complex and its elements have
    // to be converted.
    d.assign(this->diagonal.begin(), this->diagonal.end());
  }
  void Factor() {
    PerPrecision<T>(sgttrf_, dgttrf_, cgttrf_, zgttrf_)(&this->n, dl.data(), d.data(), du.data(),
                                                        du2.data(), pivots.data(), &this->info);
  }
  // Needs the factors and pivots that Factor left, and right-hand sides in x, which the solution
  // replaces.
  void Solve() {
    PerPrecision<T>(sgttrs_, dgttrs_, cgttrs_, zgttrs_)(
        "N", &this->n, &this->nrhs, dl.data(), d.data(), du.data(), du2.data(), pivots.data(),
        this->x.data(), &this->n, &this->info);
  }
  void FactorAndSolve() {
    PerPrecision<T>(sgtsv_, dgtsv_, cgtsv_, zgtsv_)(&this->n, &this->nrhs, dl.data(), d.data(),
                                                    du.data(), this->x.data(), &this->n,
                                                    &this->info);
  }

  std::vector<T> dl, d, du, du2;
  std::vector<int> pivots;
};

template <class T>
struct PositiveDefinite : System<T> {
  static constexpr double kFactorSteps = 1, kSolveSteps = 2;

  // If the elements beside the diagonal are no larger than 1, two of them sum to at most 2 while
  // the diagonal is at least 2.75, so the matrix is positive definite.
  PositiveDefinite(int n, int nrhs) : System<T>(n, nrhs, 3) {}

  void Restore() {
    d = this->diagonal;
    e = this->below;
  }
  void Factor() {
    PerPrecision<T>(spttrf_, dpttrf_, cpttrf_, zpttrf_)(&this->n, d.data(), e.data(), &this->info);
  }
  void Solve() {
    // The complex routines take UPLO before N and the real ones do not, so the pack holds one
    // argument or none.
    const auto solve = [&](auto... uplo) {
      PerPrecision<T>(spttrs_, dpttrs_, cpttrs_, zpttrs_)(uplo..., &this->n, &this->nrhs, d.data(),
                                                          e.data(), this->x.data(), &this->n,
                                                          &this->info);
    };
    if constexpr (kIsComplex<T>) {
      // e was copied from `below`, the subdiagonal, and "L" says so. "U" would solve with the
      // conjugate matrix.
      solve("L");
    } else {
      solve();
    }
  }
  void FactorAndSolve() {
    PerPrecision<T>(sptsv_, dptsv_, cptsv_, zptsv_)(&this->n, &this->nrhs, d.data(), e.data(),
                                                    this->x.data(), &this->n, &this->info);
  }

  std::vector<Real<T>> d;
  std::vector<T> e;
};

// The values are bits: kBoth contains kFactor and kSolve, so `&` asks whether a step takes part
// and `==` whether it is the whole call.
enum Steps { kFactor = 1, kSolve = 2, kBoth = 3 };

template <class Routines, Steps steps, int nrhs = 1>
class Tridiagonal : public Experiment {
 public:
  // Factors once, because Prepare leaves the matrix alone when only the solution is timed: Solve
  // reads these same factors in call after call.
  explicit Tridiagonal(int n) : routines_(n, nrhs) {
    routines_.Restore();
    routines_.Factor();
  }

  void Prepare() override {
    if (steps & kFactor) routines_.Restore();
    routines_.x = routines_.b;
  }
  void Call() override {
    if (steps == kFactor) routines_.Factor();
    if (steps == kSolve) routines_.Solve();
    if (steps == kBoth) routines_.FactorAndSolve();
  }
  // Works on a copy, as Solve overwrites x. After kFactor alone x still holds b from Prepare, so
  // the solution is made here, outside the timed call.
  double Residual() const override {
    Routines solved = routines_;
    if (steps == kFactor) solved.Solve();
    return solved.Residual();
  }
  // For example gtsv-32 counts 2 + 3 * 32 = 98 multiply-adds a row, and pttrf 1.
  double GigaFlops() const override {
    const double perRow = (steps & kFactor ? Routines::kFactorSteps : 0) +
                          (steps & kSolve ? Routines::kSolveSteps * nrhs : 0);
    return GigaFlopsOf<typename decltype(routines_.x)::value_type>(routines_.n * perRow);
  }

 private:
  Routines routines_;
};

// clang-format off
template <class T> using Gttrf = Tridiagonal<General<T>, kFactor>;
template <class T> using Gttrs = Tridiagonal<General<T>, kSolve>;
template <class T> using Gttrs32 = Tridiagonal<General<T>, kSolve, 32>;
template <class T> using Gtsv = Tridiagonal<General<T>, kBoth>;
template <class T> using Gtsv32 = Tridiagonal<General<T>, kBoth, 32>;
template <class T> using Pttrf = Tridiagonal<PositiveDefinite<T>, kFactor>;
template <class T> using Pttrs = Tridiagonal<PositiveDefinite<T>, kSolve>;
template <class T> using Pttrs32 = Tridiagonal<PositiveDefinite<T>, kSolve, 32>;
template <class T> using Ptsv = Tridiagonal<PositiveDefinite<T>, kBoth>;
template <class T> using Ptsv32 = Tridiagonal<PositiveDefinite<T>, kBoth, 32>;
// clang-format on

const Register<Gttrf> gttrf("gttrf", {1000, 1000000});
const Register<Gttrs> gttrs("gttrs", {1000, 1000000});
const Register<Gttrs32> gttrs32("gttrs-32", {1000, 1000000});
const Register<Gtsv> gtsv("gtsv", {1000, 1000000});
const Register<Gtsv32> gtsv32("gtsv-32", {1000, 1000000});
const Register<Pttrf> pttrf("pttrf", {1000, 1000000});
const Register<Pttrs> pttrs("pttrs", {1000, 1000000});
const Register<Pttrs32> pttrs32("pttrs-32", {1000, 1000000});
const Register<Ptsv> ptsv("ptsv", {1000, 1000000});
const Register<Ptsv32> ptsv32("ptsv-32", {1000, 1000000});

}  // namespace
}  // namespace qlapack::bench
