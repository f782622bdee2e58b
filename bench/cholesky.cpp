/*
 * Times three kinds of work on positive definite or triangular matrices: a Cholesky factorization,
 * a packed factor-and-solve, and a triangular solve with several right-hand sides. The
 * constructors build the inputs once, and Prepare copies them over what the last Call overwrote,
 * so repeated calls see equal numbers. Residual reads those overwritten arrays and therefore
 * belongs after a Call.
 */
#include "experiment.h"
#include "qlapack.h"
#include "residual.h"
#include "support/blas.h"

namespace qlapack::bench {
namespace {

/// A random Hermitian matrix with a heavy diagonal, so positive definite.
template <class T>
std::vector<T> RandomPositiveDefinite(int n) {
  std::vector<T> a = RandomHermitian<T>(n);
  // Off the diagonal both parts lie within 1, so a row's other magnitudes sum to at most sqrt(2)
  // (n - 1): for n = 500 about 706, against 1000 here. That dominance makes the matrix positive
  // definite.
  for (std::int64_t j = 0; j < n; ++j) a[j + j * n] = T(2 * n);
  return a;
}

template <class T>
class Potrf : public Experiment {
 public:
  explicit Potrf(int n) : n_(n), a_(RandomPositiveDefinite<T>(n)) {}

  void Prepare() override { factor_ = a_; }
  void Call() override { lapack::Potrf(Triangle::Lower, n_, factor_.data(), n_); }
  double Residual() const override {
    // Solves with L and then with its adjoint, which gives A x = b just when the factor is right.
    const std::vector<T> b = RandomNumbers<T>(n_);
    std::vector<T> x = b;
    for (const Op op : {Op::None, kAdjoint<T>}) {
      blas::Trsv(Triangle::Lower, op, Diagonal::NonUnit, n_, factor_.data(), n_, x.data(), 1);
    }
    return SolveResidual(n_, a_, x, b);
  }
  double GigaFlops() const override { return GigaFlopsOf<T>(1.0 * n_ * n_ * n_ / 6); }

 private:
  int n_;
  std::vector<T> a_, factor_;
};

/// A packed system with one right-hand side.
template <class T>
class Ppsv : public Experiment {
 public:
  explicit Ppsv(int n) : n_(n), a_(RandomPositiveDefinite<T>(n)), b_(RandomNumbers<T>(n)) {
    for (std::int64_t j = 0; j < n; ++j) {
      // Appends column j from its diagonal down, the packed lower layout: n = 3 gives runs of 3, 2
      // and 1 elements.
      packed_.insert(packed_.end(), &a_[j + j * n], a_.data() + (j + 1) * n);
    }
  }

  void Prepare() override {
    factor_ = packed_;
    x_ = b_;
  }
  void Call() override {
    const int one = 1;
    int info = 0;
    PerPrecision<T>(sppsv_, dppsv_, cppsv_, zppsv_)("L", &n_, &one, factor_.data(), x_.data(), &n_,
                                                    &info);
  }
  double Residual() const override { return SolveResidual(n_, a_, x_, b_); }
  double GigaFlops() const override { return GigaFlopsOf<T>(1.0 * n_ * n_ * n_ / 6); }

 private:
  int n_;
  std::vector<T> a_, b_, packed_, factor_, x_;
};

/// A triangular system with a tenth as many right-hand sides as equations.
template <class T>
class Trtrs : public Experiment {
 public:
  explicit Trtrs(int n)
      : n_(n),
        nrhs_(std::max(1, n / 10)),
        a_(RandomPositiveDefinite<T>(n)),
        b_(RandomNumbers<T>(std::int64_t{n} * nrhs_)) {
    // Clears the j elements above each diagonal, because Residual passes the whole of a_ and it
    // must equal the triangle that was solved.
    for (std::int64_t j = 0; j < n; ++j) std::fill_n(&a_[j * n], j, T(0));
  }

  void Prepare() override { x_ = b_; }
  void Call() override {
    int info = 0;
    PerPrecision<T>(strtrs_, dtrtrs_, ctrtrs_, ztrtrs_)("L", "N", "N", &n_, &nrhs_, a_.data(), &n_,
                                                        x_.data(), &n_, &info);
  }
  double Residual() const override { return SolveResidual(n_, a_, x_, b_); }
  double GigaFlops() const override { return GigaFlopsOf<T>(0.5 * n_ * n_ * nrhs_); }

 private:
  int n_, nrhs_;
  std::vector<T> a_, b_, x_;
};

const Register<Potrf> potrf("potrf", {500, 2000, 5000});
const Register<Ppsv> ppsv("ppsv", {500, 2000, 5000});
const Register<Trtrs> trtrs("trtrs", {500, 2000, 5000});

}  // namespace
}  // namespace qlapack::bench
