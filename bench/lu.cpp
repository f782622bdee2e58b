/*
 * Times the solution of a dense system and the LU factorization alone, the latter for rectangular
 * matrices too. Prepare restores the inputs that Call overwrites with factors or solution. Gesv is
 * judged by its solution, whereas Getrf multiplies its factors back onto a random vector and
 * compares that with A times the same vector.
 */
#include <algorithm>
#include <limits>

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

/// The factorization; its residual is that of A x = P L U x.
template <class T>
class Getrf : public Experiment {
 public:
  explicit Getrf(const Shape& size)
      : m_(size.rows),
        n_(size.columns),
        order_(std::min(m_, n_)),
        a_(RandomNumbers<T>(std::int64_t{m_} * n_)),
        pivots_(order_) {}

  void Prepare() override { factors_ = a_; }
  void Call() override { lapack::Getrf(m_, n_, factors_.data(), m_, pivots_.data()); }
  double Residual() const override {
    const std::vector<T> x = RandomNumbers<T>(n_);
    std::vector<T> product(m_);
    T* const top = product.data();
    T* const below = top + order_;
    const T* const factors = factors_.data();
    std::copy_n(x.begin(), order_, top);
    // U x is built in two parts: the square triangle times the first order_ elements, then the
    // columns to its right, of which a tall matrix has none.
    blas::Trmv(Triangle::Upper, Op::None, Diagonal::NonUnit, order_, factors, m_, top, 1);
    blas::Gemv(Op::None, order_, n_ - order_, T(1), factors + std::int64_t{order_} * m_, m_,
               x.data() + order_, 1, T(1), top, 1);
    // Must come before the next step, which overwrites the U x in top that the rows below still
    // need.
    blas::Gemv(Op::None, m_ - order_, order_, T(1), factors + order_, m_, top, 1, T(0), below, 1);
    blas::Trmv(Triangle::Lower, Op::None, Diagonal::Unit, order_, factors, m_, top, 1);
    // The step of -1 applies the row swaps last to first, which turns L U x into P L U x.
    lapack::Laswp(1, top, m_, 1, order_, pivots_.data(), -1);
    blas::Gemv(Op::None, m_, n_, T(-1), a_.data(), m_, x.data(), 1, T(1), top, 1);
    return LargestOf(product) / (LargestOf(a_) * n_ * std::numeric_limits<Real<T>>::epsilon());
  }
  double GigaFlops() const override {
    const double longer = std::max(m_, n_), order = order_;
    // A square matrix gives n^3 / 3 pairs, as in Gesv. For 5000 by 200 it is (5000 - 66.7) * 200 *
    // 200 / 2, about 98.7 million. The doubles keep order / 3 from being truncated.
    return GigaFlopsOf<T>((longer - order / 3) * order * order / 2);
  }

 private:
  const int m_, n_, order_;
  std::vector<T> a_, factors_;
  std::vector<int> pivots_;
};

const Register<Gesv> gesv("gesv", {500, 2000, 5000});
const Register<Getrf> getrf("getrf", {500, 2000, 5000, {5000, 200}});

}  // namespace
}  // namespace qlapack::bench
