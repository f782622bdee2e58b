/*
 * Times the reduction of a random Hermitian matrix to a real tridiagonal T with A Q = Q T, and
 * checks it on one vector. Call overwrites the copy made by Prepare with the reflectors of Q, and
 * Residual needs these along with d_, e_ and tau_, so it must follow a Call.
 */
#include <limits>

#include "experiment.h"
#include "support/blas.h"

namespace qlapack::bench {
namespace {

template <class T>
class Sytrd : public Experiment {
 public:
  explicit Sytrd(int n)
      : n_(n), a_(RandomHermitian<T>(n)), d_(n), e_(n), tau_(n), work_(std::int64_t{64} * n) {}

  void Prepare() override { reduced_ = a_; }
  void Call() override {
    lapack::Sytrd("L", n_, reduced_.data(), n_, d_.data(), e_.data(), tau_.data(), work_.data(),
                  static_cast<int>(work_.size()));
  }
  /// |A Q x - Q T x| for one x.
  double Residual() const override {
    const std::vector<T> x = RandomNumbers<T>(n_);
    std::vector<T> tx(n_);
    // T x, row by row: e_[i] couples rows i and i + 1, so the first and last rows lack a
    // neighbour.
    for (int i = 0; i < n_; ++i) {
      tx[i] = x[i] * d_[i];
      if (i > 0) tx[i] += x[i - 1] * e_[i - 1];
      if (i < n_ - 1) tx[i] += x[i + 1] * e_[i];
    }
    const std::vector<T> qx = TimesQ(x);
    std::vector<T> difference = TimesQ(tx);
    // Taken now because the next Gemv overwrites Q T x with the difference.
    const double scale = LargestOf(difference) * std::numeric_limits<Real<T>>::epsilon();
    blas::Gemv(Op::None, n_, n_, T(1), a_.data(), n_, qx.data(), 1, T(-1), difference.data(), 1);
    return LargestOf(difference) / scale;
  }
  double GigaFlops() const override { return GigaFlopsOf<T>(2.0 / 3 * n_ * n_ * n_); }

 private:
  std::vector<T> TimesQ(std::vector<T> x) const {
    const int one = 1;
    int info = 0;
    std::vector<T> work(n_);
    // The second "L" must match the triangle that Call reduced.
    fortran::ormtr<T>("L", "L", "N", &n_, &one, reduced_.data(), &n_, tau_.data(), x.data(), &n_,
                      work.data(), &n_, &info, 1, 1, 1);
    return x;
  }

  int n_;
  std::vector<T> a_, reduced_;
  std::vector<Real<T>> d_, e_;
  std::vector<T> tau_, work_;
};

const Register<Sytrd> sytrd("sytrd", {500, 2000, 5000});

}  // namespace
}  // namespace qlapack::bench
