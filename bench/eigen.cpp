/*
 * Times the symmetric and Hermitian eigenvalue solvers, by the plain or the divide-and-conquer
 * routine, with or without vectors. The constructor asks the library for workspace through the
 * same Solve that later does the work. Prepare then copies the matrix into vectors_, which Call
 * overwrites, and Residual compares the outcome with the untouched a_.
 */
#include "experiment.h"
#include "qlapack.h"
#include "support/blas.h"

namespace qlapack::bench {
namespace {

/// The eigenvalues of a random Hermitian matrix, and its vectors if `job` is 'V'.
template <class T, bool ByDivideAndConquer, char Job>
class Eigen : public Experiment {
 public:
  explicit Eigen(int n) : n_(n), a_(RandomHermitian<T>(n)), values_(n) {
    T work = 0;
    Real<T> rwork = 0;
    int iwork = 0;
    // Lengths of -1 request the workspace sizes alone, so the matrix isn't read and vectors_ may
    // still hold a single element.
    Solve(&work, -1, &rwork, -1, &iwork, -1);
    work_.resize(static_cast<std::size_t>(std::real(work)));
    // The plain complex routine reports no size for rwork but needs 3n - 2 elements; 3n covers
    // that, 1500 against 1498 for n = 500. Likewise iwork stays 0 where the routine has none,
    // hence the minimum of 1.
    rwork_.resize(std::max(static_cast<std::size_t>(rwork), std::size_t{3} * n));
    iwork_.resize(std::max(iwork, 1));
  }

  void Prepare() override { vectors_ = a_; }
  void Call() override {
    Solve(work_.data(), work_.size(), rwork_.data(), rwork_.size(), iwork_.data(), iwork_.size());
  }
  double GigaFlops() const override {
    return GigaFlopsOf<T>((Job == 'V' ? 7 : 2) / 3.0 * n_ * n_ * n_);
  }

  /// How far A V x is from V (lambda x), and V x from the length of x. Of values alone, how far
  /// their squares' sum is from that of A.
  double Residual() const override {
    const double rounding = std::numeric_limits<Real<T>>::epsilon();
    const double norm = LargestOf(values_);
    if (Job == 'N') {
      // The squares of a Hermitian matrix's eigenvalues add up to the squares of its elements, so
      // the values can be checked without vectors.
      const double squares = SumOfSquares(a_);
      return std::abs(SumOfSquares(values_) - squares) / squares / rounding;
    }
    const std::vector<T> x = RandomNumbers<T>(n_);
    std::vector<T> scaled(n_), vx(n_), difference(n_);
    for (int i = 0; i < n_; ++i) scaled[i] = values_[i] * x[i];
    const auto multiply = [&](const std::vector<T>& matrix, const std::vector<T>& vector, T beta,
                              std::vector<T>& result) {
      blas::Gemv(Op::None, n_, n_, T(1), matrix.data(), n_, vector.data(), 1, beta, result.data(),
                 1);
    };
    multiply(vectors_, x, T(0), vx);
    multiply(vectors_, scaled, T(0), difference);
    // Turns V (lambda x) negative, so that the next product, added with beta = 1, leaves A V x - V
    // (lambda x).
    for (T& element : difference) element = -element;
    multiply(a_, vx, T(1), difference);
    const double length = std::sqrt(SumOfSquares(x));
    return std::max(std::sqrt(SumOfSquares(difference)) / norm,
                    std::abs(std::sqrt(SumOfSquares(vx)) - length)) /
           length / rounding;
  }

 private:
  void Solve(T* work, int lwork, Real<T>* rwork, int lrwork, int* iwork, int liwork) {
    const char job = Job;
    int info = 0;
    T* const a = vectors_.data();
    Real<T>* const w = values_.data();
    // The routines share these arguments; `more` holds the workspace arguments in which they
    // differ, which come just before info.
    const auto solve = [&](auto routine, auto... more) {
      routine(&job, "L", &n_, a, &n_, w, work, &lwork, more..., &info);
    };
    // The nullptr entries stand for precisions that have no such routine; the conditions on T keep
    // them from being picked.
    if constexpr (ByDivideAndConquer && kIsComplex<T>) {
      solve(PerPrecision<T>(nullptr, nullptr, cheevd_, zheevd_), rwork, &lrwork, iwork, &liwork);
    } else if constexpr (ByDivideAndConquer) {
      solve(PerPrecision<T>(ssyevd_, dsyevd_, nullptr, nullptr), iwork, &liwork);
    } else if constexpr (kIsComplex<T>) {
      solve(PerPrecision<T>(nullptr, nullptr, cheev_, zheev_), rwork);
    } else {
      solve(PerPrecision<T>(ssyev_, dsyev_, nullptr, nullptr));
    }
  }

  template <class X>
  static double SumOfSquares(const std::vector<X>& numbers) {
    double sum = 0;
    // The norm of a complex number is its squared magnitude. Converting first also sums float
    // elements in double.
    for (const X& x : numbers) sum += std::norm(std::complex<double>(x));
    return sum;
  }

  int n_;
  // One element gives the size query in the constructor a real address before Prepare has run.
  std::vector<T> a_, vectors_ = std::vector<T>(1), work_;
  std::vector<Real<T>> values_, rwork_;
  std::vector<int> iwork_;
};

template <class T>
using Syev = Eigen<T, false, 'V'>;
template <class T>
using Syevd = Eigen<T, true, 'V'>;
template <class T>
using SyevdValues = Eigen<T, true, 'N'>;

const Register<Syev> syev("syev", {500, 2000});
const Register<Syevd> syevd("syevd", {500, 2000, 5000});
const Register<SyevdValues> syevdValues("syevd-n", {500, 2000, 5000});

}  // namespace
}  // namespace qlapack::bench
