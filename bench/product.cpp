// The matrix product that factorizations live on: this library's engine beside the BLAS's.

#include <dlfcn.h>

#include "experiment.h"
#include "gemm/gemm.h"
#include "support/blas.h"

namespace qlapack::bench {
namespace {

/// The engine is not exported, so this program has it built in, to measure for the library.
bool IsLibraryLoaded() { return dlsym(RTLD_DEFAULT, "QLAPACKGetVersion") != nullptr; }

/// C := A B for square matrices; the residual is that of C x = A (B x).
template <class T>
class Product : public Experiment {
 public:
  explicit Product(int n)
      : n_(n),
        a_(RandomNumbers<T>(std::int64_t{n} * n)),
        b_(a_.rbegin(), a_.rend()),
        c_(a_.size()) {}

  void Prepare() override {}
  void Call() override {
    if (usesEngine_) {
      GemmComputeWrapper(kPackedNone, kNoTrans, kNoTrans, n_, n_, n_, a_.data(), n_, b_.data(), n_,
                         c_.data(), n_, T(1), T(0));
    } else {
      blas::Gemm(Op::None, Op::None, n_, n_, n_, T(1), a_.data(), n_, b_.data(), n_, T(0),
                 c_.data(), n_);
    }
  }
  double Residual() const override {
    const std::vector<T> x = RandomNumbers<T>(n_);
    std::vector<T> bx(n_), difference(n_);
    blas::Gemv(Op::None, n_, n_, T(1), b_.data(), n_, x.data(), 1, T(0), bx.data(), 1);
    blas::Gemv(Op::None, n_, n_, T(1), a_.data(), n_, bx.data(), 1, T(0), difference.data(), 1);
    blas::Gemv(Op::None, n_, n_, T(-1), c_.data(), n_, x.data(), 1, T(1), difference.data(), 1);
    return LargestOf(difference) / (n_ * std::numeric_limits<Real<T>>::epsilon());
  }
  double GigaFlops() const override { return GigaFlopsOf<T>(1.0 * n_ * n_ * n_); }

 protected:
  const bool usesEngine_ = IsLibraryLoaded();
  const int n_;
  const std::vector<T> a_, b_;
  std::vector<T> c_;
};

/// The same as factorizations do it: each thread computes tiles of its own, with A packed once for
/// all of them.
template <class T>
class TiledProduct : public Product<T> {
 public:
  explicit TiledProduct(int n) : Product<T>(n), packed_(a_.size()) {}

  void Prepare() override { std::fill(c_.begin(), c_.end(), T(0)); }
  void Call() override {
#pragma omp parallel
    {
      if (usesEngine_) Pack();
#pragma omp for collapse(2) schedule(dynamic)
      for (int j = 0; j < n_; j += kTile) {
        for (int i = 0; i < n_; i += kTile) {
          for (int p = 0; p < n_; p += kTile) Update(i, j, p);
        }
      }
    }
  }

 private:
  using Product<T>::usesEngine_;
  using Product<T>::n_;
  using Product<T>::a_;
  using Product<T>::b_;
  using Product<T>::c_;
  static constexpr int kTile = 192;  // whole register blocks of every precision

  int Order(int i) const { return std::min(kTile, n_ - i); }
  std::int64_t At(int i, int j) const { return i + std::int64_t{j} * n_; }
  T* PackedTile(int i, int p) { return &packed_[std::int64_t{p} * n_ + i * Order(p)]; }

  void Pack() {
#pragma omp for collapse(2)
    for (int p = 0; p < n_; p += kTile) {
      for (int i = 0; i < n_; i += kTile) {
        GemmPackWrapper(kPackedA, kNoTrans, Order(i), Order(p), &a_[At(i, p)], n_,
                        PackedTile(i, p));
      }
    }
  }

  void Update(int i, int j, int p) {
    const T* const b = &b_[At(p, j)];
    T* const c = &c_[At(i, j)];
    if (usesEngine_) {
      GemmComputeWrapper(kPackedA, kNoTrans, kNoTrans, Order(i), Order(j), Order(p),
                         PackedTile(i, p), n_, b, n_, c, n_, T(1), T(1));
    } else {
      blas::Gemm(Op::None, Op::None, Order(i), Order(j), Order(p), T(1), &a_[At(i, p)], n_, b, n_,
                 T(1), c, n_);
    }
  }

  std::vector<T> packed_;
};

const Register<Product> product("gemm", {500, 2000, 5000});
const Register<TiledProduct> tiledProduct("gemm-tiles", {500, 2000, 5000});

}  // namespace
}  // namespace qlapack::bench
