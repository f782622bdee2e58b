#include "experiment.h"
#include "frame/lapack.h"
#include "residual.h"

namespace qlapack::bench {
namespace {

/// A random Hermitian matrix with a heavy diagonal, so positive definite.
template <class T>
std::vector<T> RandomPositiveDefinite(int n) {
  std::vector<T> a = RandomNumbers<T>(std::int64_t{n} * n);
  for (std::int64_t j = 0; j < n; ++j) {
    a[j + j * n] = T(2 * n);
    for (std::int64_t i = 0; i < j; ++i) a[i + j * n] = Conj(a[j + i * n]);
  }
  return a;
}

template <class T>
class Potrf : public Experiment {
 public:
  explicit Potrf(int n) : n_(n), a_(RandomPositiveDefinite<T>(n)) {}

  void Prepare() override { factor_ = a_; }
  void Call() override { lapack::Potrf(Triangle::Lower, n_, factor_.data(), n_); }
  double Residual() const override {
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

const Register<Potrf> potrf("potrf", {500, 2000, 5000});

}  // namespace
}  // namespace qlapack::bench
