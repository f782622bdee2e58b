#include "experiment.h"
#include "qlapack.h"
#include "residual.h"
#include "support/blas.h"

namespace qlapack::bench {
namespace {

template <class T>
class Gesv : public Experiment {
 public:
  explicit Gesv(int n)
      : n_(n), a_(RandomNumbers<T>(std::int64_t{n} * n)), b_(RandomNumbers<T>(n)), pivots_(n) {}

  void Prepare() override {
    factors_ = a_;
    x_ = b_;
  }
  void Call() override {
    const int one = 1;
    int info = 0;
    PerPrecision<T>(sgesv_, dgesv_, cgesv_, zgesv_)(&n_, &one, factors_.data(), &n_, pivots_.data(),
                                                    x_.data(), &n_, &info);
  }
  double Residual() const override { return SolveResidual(n_, a_, x_, b_); }
  double GigaFlops() const override { return GigaFlopsOf<T>(1.0 * n_ * n_ * n_ / 3); }

 private:
  int n_;
  std::vector<T> a_, b_, factors_, x_;
  std::vector<int> pivots_;
};

/// The factorization; its residual is that of a system solved with the factors.
template <class T>
class Getrf : public Experiment {
 public:
  explicit Getrf(int n) : n_(n), a_(RandomNumbers<T>(std::int64_t{n} * n)), pivots_(n) {}

  void Prepare() override { factors_ = a_; }
  void Call() override { lapack::Getrf(n_, n_, factors_.data(), n_, pivots_.data()); }
  double Residual() const override {
    const std::vector<T> b = RandomNumbers<T>(n_);
    std::vector<T> x = b;
    lapack::Laswp(1, x.data(), n_, 1, n_, pivots_.data(), 1);
    blas::Trsv(Triangle::Lower, Op::None, Diagonal::Unit, n_, factors_.data(), n_, x.data(), 1);
    blas::Trsv(Triangle::Upper, Op::None, Diagonal::NonUnit, n_, factors_.data(), n_, x.data(), 1);
    return SolveResidual(n_, a_, x, b);
  }
  double GigaFlops() const override { return GigaFlopsOf<T>(1.0 * n_ * n_ * n_ / 3); }

 private:
  int n_;
  std::vector<T> a_, factors_;
  std::vector<int> pivots_;
};

/// The factorization of a matrix with 25 times as many rows as columns. Its residual is that of
/// A x = P L U x.
template <class T>
class TallGetrf : public Experiment {
 public:
  explicit TallGetrf(int n) : n_(n), a_(RandomNumbers<T>(std::int64_t{m_} * n)), pivots_(n) {}

  void Prepare() override { factors_ = a_; }
  void Call() override { lapack::Getrf(m_, n_, factors_.data(), m_, pivots_.data()); }
  double Residual() const override {
    const std::vector<T> x = RandomNumbers<T>(n_);
    std::vector<T> product(m_);
    std::copy(x.begin(), x.end(), product.begin());
    blas::Trmv(Triangle::Upper, Op::None, Diagonal::NonUnit, n_, factors_.data(), m_,
               product.data(), 1);
    blas::Gemv(Op::None, m_ - n_, n_, T(1), factors_.data() + n_, m_, product.data(), 1, T(0),
               product.data() + n_, 1);
    blas::Trmv(Triangle::Lower, Op::None, Diagonal::Unit, n_, factors_.data(), m_, product.data(),
               1);
    lapack::Laswp(1, product.data(), m_, 1, n_, pivots_.data(), -1);
    blas::Gemv(Op::None, m_, n_, T(-1), a_.data(), m_, x.data(), 1, T(1), product.data(), 1);
    return LargestOf(product) / (LargestOf(a_) * n_ * std::numeric_limits<Real<T>>::epsilon());
  }
  double GigaFlops() const override { return GigaFlopsOf<T>(n_ * (m_ - n_ / 3.0) * n_ / 2); }

 private:
  const int n_;
  const int m_ = 25 * n_;
  std::vector<T> a_, factors_;
  std::vector<int> pivots_;
};

const Register<Gesv> gesv("gesv", {500, 2000, 5000});
const Register<Getrf> getrf("getrf", {500, 2000, 5000});
const Register<TallGetrf> tallGetrf("getrf-tall", {50, 200, 800});

}  // namespace
}  // namespace qlapack::bench
