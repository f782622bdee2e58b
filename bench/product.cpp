// The BLAS's matrix product: the speed that factorizations can hope for. It is the same with every
// LAPACK library.

#include "experiment.h"
#include "frame/blas.h"

namespace qlapack::bench {
namespace {

template <class T>
class Product : public Experiment {
 public:
  explicit Product(int n) : n_(n), a_(RandomNumbers<T>(std::int64_t{n} * n)), c_(a_.size()) {}

  void Prepare() override {}
  void Call() override {
    blas::Gemm(Op::None, Op::None, n_, n_, n_, T(1), a_.data(), n_, a_.data(), n_, T(0), c_.data(),
               n_);
  }
  double Residual() const override { return 0; }
  double GigaFlops() const override { return GigaFlopsOf<T>(1.0 * n_ * n_ * n_); }

 private:
  int n_;
  std::vector<T> a_, c_;
};

const Register<Product> product("gemm", {500, 2000, 5000});

}  // namespace
}  // namespace qlapack::bench
