#include <algorithm>
#include <cmath>
#include <limits>

#include "experiment.h"
#include "qlapack.h"
#include "support/blas.h"

namespace qlapack::bench {
namespace {

template <class T>
using Routine = void(const int*, const int*, T*, const int*, T*, T*, const int*, int*);

/// A factorization of an m x n matrix, m >= n; of a square one, if it is by rows.
template <class T>
class Factorization : public Experiment {
 public:
  Factorization(int m, int n, bool isRow, Triangle triangle, Routine<T>* routine)
      : m_(m),
        n_(n),
        isRow_(isRow),
        triangle_(triangle),
        routine_(routine),
        a_(RandomNumbers<T>(std::int64_t{m} * n)),
        factors_(a_),
        tau_(n),
        work_(1) {
    Run(-1);
    work_.resize(std::max(n, static_cast<int>(std::real(work_[0]))));
  }

  void Prepare() override { factors_ = a_; }
  void Call() override { Run(work_.size()); }

  /// A^H A x = R^H R x, or A A^H x = L L^H x: Q has gone.
  double Residual() const override {
    const std::vector<T> x = RandomNumbers<T>(n_);
    std::vector<T> ax(m_), expected(n_), actual = x;
    const Op first = isRow_ ? kAdjoint<T> : Op::None, second = isRow_ ? Op::None : kAdjoint<T>;
    blas::Gemv(first, m_, n_, T(1), a_.data(), m_, x.data(), 1, T(0), ax.data(), 1);
    blas::Gemv(second, m_, n_, T(1), a_.data(), m_, ax.data(), 1, T(0), expected.data(), 1);
    const T* const r = factors_.data() + (triangle_ == Triangle::Lower && !isRow_ ? m_ - n_ : 0);
    blas::Trmv(triangle_, first, Diagonal::NonUnit, n_, r, m_, actual.data(), 1);
    blas::Trmv(triangle_, second, Diagonal::NonUnit, n_, r, m_, actual.data(), 1);
    double error = 0;
    for (int i = 0; i < n_; ++i) error = std::max<double>(error, std::abs(actual[i] - expected[i]));
    return error / LargestOf(expected) / std::numeric_limits<Real<T>>::epsilon();
  }
  double GigaFlops() const override {
    const double n = n_;
    return GigaFlopsOf<T>(m_ * n * n - n * n * n / 3);
  }

 private:
  void Run(int lwork) {
    int info = 0;
    routine_(&m_, &n_, factors_.data(), &m_, tau_.data(), work_.data(), &lwork, &info);
  }

  const int m_, n_;
  const bool isRow_;
  const Triangle triangle_;
  Routine<T>* const routine_;
  const std::vector<T> a_;
  std::vector<T> factors_, tau_, work_;
};

template <class T>
struct Geqrf : Factorization<T> {
  explicit Geqrf(int n)
      : Factorization<T>(n, n, false, Triangle::Upper,
                         PerPrecision<T>(sgeqrf_, dgeqrf_, cgeqrf_, zgeqrf_)) {}
};
template <class T>
struct Geqlf : Factorization<T> {
  explicit Geqlf(int n)
      : Factorization<T>(n, n, false, Triangle::Lower,
                         PerPrecision<T>(sgeqlf_, dgeqlf_, cgeqlf_, zgeqlf_)) {}
};
template <class T>
struct Gelqf : Factorization<T> {
  explicit Gelqf(int n)
      : Factorization<T>(n, n, true, Triangle::Lower,
                         PerPrecision<T>(sgelqf_, dgelqf_, cgelqf_, zgelqf_)) {}
};
template <class T>
struct Gerqf : Factorization<T> {
  explicit Gerqf(int n)
      : Factorization<T>(n, n, true, Triangle::Upper,
                         PerPrecision<T>(sgerqf_, dgerqf_, cgerqf_, zgerqf_)) {}
};

/// A matrix of 100 columns.
template <class T>
struct TallGeqrf : Factorization<T> {
  explicit TallGeqrf(int m)
      : Factorization<T>(m, 100, false, Triangle::Upper,
                         PerPrecision<T>(sgeqrf_, dgeqrf_, cgeqrf_, zgeqrf_)) {}
};

const Register<Geqrf> geqrf("geqrf", {500, 2000, 5000});
const Register<Geqlf> geqlf("geqlf", {500, 2000, 5000});
const Register<Gelqf> gelqf("gelqf", {500, 2000, 5000});
const Register<Gerqf> gerqf("gerqf", {500, 2000, 5000});
const Register<TallGeqrf> tallGeqrf("tall_geqrf", {100000});

}  // namespace
}  // namespace qlapack::bench
