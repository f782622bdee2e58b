// Transpositions beside a plain copy of the same matrix. The figures are gigabytes a second, read
// and written, not operations. The routines are this library's internal ones in every column.

#include "matcopy/matcopy.h"

#include "experiment.h"

namespace qlapack::bench {
namespace {

/// How many elements aren't where they belong.
template <class T, class Expected>
double WrongElements(int n, const std::vector<T>& result, Expected expected) {
  std::int64_t wrong = 0;
  for (std::int64_t j = 0; j < n; ++j) {
    for (std::int64_t i = 0; i < n; ++i) wrong += result[i + j * n] != expected(i, j);
  }
  return wrong;
}

template <class T, char Trans>
class Omatcopy : public Experiment {
 public:
  explicit Omatcopy(int n) : n_(n), a_(RandomNumbers<T>(std::int64_t{n} * n)), b_(a_.size()) {}

  void Prepare() override {}
  void Call() override {
    const T alpha = 1;
    qlapack::Omatcopy("C", &kTrans, &n_, &n_, &alpha, a_.data(), &n_, b_.data(), &n_);
  }
  double Residual() const override {
    return WrongElements(n_, b_, [&](std::int64_t i, std::int64_t j) {
      return kTrans == 'N' ? a_[i + j * n_] : a_[j + i * n_];
    });
  }
  double GigaFlops() const override { return 2e-9 * sizeof(T) * n_ * n_; }

 private:
  static constexpr char kTrans = Trans;
  int n_;
  std::vector<T> a_, b_;
};

template <class T>
class Imatcopy : public Experiment {
 public:
  explicit Imatcopy(int n) : n_(n), original_(RandomNumbers<T>(std::int64_t{n} * n)) {}

  void Prepare() override { a_ = original_; }
  void Call() override {
    const T alpha = 1;
    qlapack::Imatcopy("C", "T", &n_, &n_, &alpha, a_.data(), &n_, &n_);
  }
  double Residual() const override {
    return WrongElements(n_, a_,
                         [&](std::int64_t i, std::int64_t j) { return original_[j + i * n_]; });
  }
  double GigaFlops() const override { return 2e-9 * sizeof(T) * n_ * n_; }

 private:
  int n_;
  std::vector<T> original_, a_;
};

template <class T>
using Copy = Omatcopy<T, 'N'>;
template <class T>
using Transpose = Omatcopy<T, 'T'>;

const Register<Copy> copy("copy", {4000});
const Register<Transpose> transpose("omatcopy", {4000});
const Register<Imatcopy> transposeInPlace("imatcopy", {4000});

}  // namespace
}  // namespace qlapack::bench
