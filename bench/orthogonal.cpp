#include "experiment.h"
#include "qlapack.h"
#include "support/blas.h"

namespace qlapack::bench {
namespace {

/// The reflectors of a square matrix.
template <class T>
class WithReflectors : public Experiment {
 public:
  explicit WithReflectors(int n)
      : n_(n), reflectors_(RandomNumbers<T>(std::int64_t{n} * n)), tau_(n), work_(64 * n) {
    const int size = work_.size();
    int info = 0;
    PerPrecision<T>(sgeqrf_, dgeqrf_, cgeqrf_, zgeqrf_)(&n_, &n_, reflectors_.data(), &n_,
                                                        tau_.data(), work_.data(), &size, &info);
    int most = 0;
    for (const int needed : {OrgqrWorkspace(), OrmqrWorkspace()}) most = std::max(most, needed);
    work_.resize(most);
  }

 protected:
  void Form(T* q, int workSize) {
    int info = 0;
    fortran::orgqr<T>(&n_, &n_, &n_, q, &n_, tau_.data(), work_.data(), &workSize, &info);
  }
  void Apply(const char* trans, T* c, int workSize) const {
    int info = 0;
    fortran::ormqr<T>("L", trans, &n_, &n_, &n_, reflectors_.data(), &n_, tau_.data(), c, &n_,
                      work_.data(), &workSize, &info, 1, 1);
  }
  int WorkSize() const { return work_.size(); }

  const int n_;
  std::vector<T> reflectors_, tau_;
  mutable std::vector<T> work_;

 private:
  int OrgqrWorkspace() {
    Form(reflectors_.data(), -1);
    return std::real(work_[0]);
  }
  int OrmqrWorkspace() {
    Apply("N", reflectors_.data(), -1);
    return std::real(work_[0]);
  }
};

/// Q is judged by Q^H Q x = x.
template <class T>
class Orgqr : public WithReflectors<T> {
 public:
  using WithReflectors<T>::WithReflectors;

  void Prepare() override { q_ = this->reflectors_; }
  void Call() override { this->Form(q_.data(), this->WorkSize()); }
  double Residual() const override {
    const int n = this->n_;
    std::vector<T> x = RandomNumbers<T>(n), product(n);
    blas::Gemv(Op::None, n, n, T(1), q_.data(), n, x.data(), 1, T(0), product.data(), 1);
    blas::Gemv(kAdjoint<T>, n, n, T(-1), q_.data(), n, product.data(), 1, T(1), x.data(), 1);
    return LargestOf(x) / std::numeric_limits<Real<T>>::epsilon();
  }
  double GigaFlops() const override {
    return GigaFlopsOf<T>(2.0 / 3 * this->n_ * this->n_ * this->n_);
  }

 private:
  std::vector<T> q_;
};

/// Q^H C is judged by Q Q^H C = C.
template <class T>
class Ormqr : public WithReflectors<T> {
 public:
  explicit Ormqr(int n)
      : WithReflectors<T>(n), c_(RandomNumbers<T>(std::int64_t{n} * n)), product_(c_) {}

  void Prepare() override { product_ = c_; }
  void Call() override {
    this->Apply(fortran::Letter(kAdjoint<T>), product_.data(), this->WorkSize());
  }
  double Residual() const override {
    std::vector<T> back = product_;
    this->Apply("N", back.data(), this->WorkSize());
    for (std::size_t i = 0; i < back.size(); ++i) back[i] -= c_[i];
    return LargestOf(back) / std::numeric_limits<Real<T>>::epsilon();
  }
  double GigaFlops() const override { return GigaFlopsOf<T>(1.0 * this->n_ * this->n_ * this->n_); }

 private:
  std::vector<T> c_, product_;
};

const Register<Orgqr> orgqr("orgqr", {500, 2000, 5000});
const Register<Ormqr> ormqr("ormqr", {500, 2000, 5000});

}  // namespace
}  // namespace qlapack::bench
