/*
 * Times the inversion of a matrix that is already factored, from LU factors or from a Cholesky
 * factor. The factorization happens once in the constructor, outside the measured call, and
 * Prepare restores the factors that Call turns into the inverse in place. Both residuals multiply
 * the inverse by a random b and test the product as the solution of A x = b.
 */
#include "experiment.h"
#include "qlapack.h"
#include "residual.h"
#include "support/blas.h"

namespace qlapack::bench {
namespace {

/// How well the inverse solves a system.
template <class T>
double InverseResidual(int n, const std::vector<T>& a, const std::vector<T>& inverse) {
  const std::vector<T> b = RandomNumbers<T>(n);
  std::vector<T> x(n);
  blas::Gemv(Op::None, n, n, T(1), inverse.data(), n, b.data(), 1, T(0), x.data(), 1);
  return SolveResidual(n, a, x, b);
}

/// The inverse from LU factors, with the workspace that the library asks for.
template <class T>
class Getri : public Experiment {
 public:
  explicit Getri(int n) : n_(n), a_(RandomNumbers<T>(std::int64_t{n} * n)), pivots_(n) {
    factors_ = a_;
    lapack::Getrf(n, n, factors_.data(), n, pivots_.data());
    T wanted = 0;
    // A count of -1 asks for the workspace size, returned in the first element of work as a T;
    // inverse_ has just one element at this point.
    Invert(&wanted, -1);
    work_.resize(static_cast<std::size_t>(std::real(wanted)));
  }

  void Prepare() override { inverse_ = factors_; }
  void Call() override { Invert(work_.data(), static_cast<int>(work_.size())); }
  double Residual() const override { return InverseResidual(n_, a_, inverse_); }
  double GigaFlops() const override { return GigaFlopsOf<T>(2.0 * n_ * n_ * n_ / 3); }

 private:
  void Invert(T* work, int count) {
    int info = 0;
    PerPrecision<T>(sgetri_, dgetri_, cgetri_, zgetri_)(&n_, inverse_.data(), &n_, pivots_.data(),
                                                        work, &count, &info);
  }

  int n_;
  std::vector<T> a_, factors_, inverse_ = std::vector<T>(1), work_;
  std::vector<int> pivots_;
};

/// The inverse of a positive definite matrix from its Cholesky factor.
template <class T>
class Potri : public Experiment {
 public:
  explicit Potri(int n) : n_(n), a_(RandomNumbers<T>(std::int64_t{n} * n)) {
    // For real elements the others in a row sum to at most n - 1, less than this diagonal. The
    // mirroring that follows leaves the diagonal alone.
    for (std::int64_t i = 0; i < n; ++i) a_[i + i * n] = n;
    MirrorLowerTriangle(a_);
    factor_ = a_;
    lapack::Potrf(Triangle::Lower, n, factor_.data(), n);
  }

  void Prepare() override { inverse_ = factor_; }
  void Call() override {
    int info = 0;
    PerPrecision<T>(spotri_, dpotri_, cpotri_, zpotri_)("L", &n_, inverse_.data(), &n_, &info);
  }
  double Residual() const override {
    // The routine writes the lower triangle only, while the product in InverseResidual reads the
    // full matrix, so a copy is completed first.
    std::vector<T> inverse = inverse_;
    MirrorLowerTriangle(inverse);
    return InverseResidual(n_, a_, inverse);
  }
  double GigaFlops() const override { return GigaFlopsOf<T>(1.0 * n_ * n_ * n_ / 3); }

 private:
  void MirrorLowerTriangle(std::vector<T>& a) const {
    for (std::int64_t j = 0; j < n_; ++j) {
      // Index i + j n goes to j + i n: with n = 3, element 2 (row 2, column 0) is conjugated into
      // element 6.
      for (std::int64_t i = j + 1; i < n_; ++i) a[j + i * n_] = Conj(a[i + j * n_]);
    }
  }

  int n_;
  std::vector<T> a_, factor_, inverse_;
};

const Register<Getri> getri("getri", {500, 2000, 5000});
const Register<Potri> potri("potri", {500, 2000, 5000});

}  // namespace
}  // namespace qlapack::bench
