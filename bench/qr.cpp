/*
 * Times the QR, QL, LQ and RQ factorizations of a random matrix and checks the triangular factor
 * without ever forming Q. One class template does the work, and a small struct for each
 * factorization supplies its kind and its routine. Prepare restores the matrix that Call then
 * overwrites, and Residual reads what the last Call left, so the three belong in that order.
 */
#include <algorithm>
#include <cmath>
#include <limits>

#include "experiment.h"
#include "frame/reference.h"
#include "qlapack.h"
#include "support/blas.h"

namespace qlapack::bench {
namespace {

/// One of the four factorizations. R or L ends in the last row and column if it is backward.
struct Kind {
  bool isRow;
  bool isBackward;

  // QR (false, false) and RQ (true, true) give an upper factor, LQ and QL a lower one.
  bool HasUpperFactor() const { return isRow == isBackward; }
};

/// The residual is that of A^H A x = R^H R x, or of A A^H x = L L^H x: Q has gone.
template <class T>
class Factorization : public Experiment {
 public:
  Factorization(const Shape& size, Kind kind, fortran::QrfCall<T>* routine)
      : m_(size.rows),
        n_(size.columns),
        kind_(kind),
        routine_(routine),
        a_(RandomNumbers<T>(std::int64_t{m_} * n_)),
        factors_(a_),
        tau_(std::min(m_, n_)),
        work_(1) {
    // The query needs one element of work_ to put the size in, which is why work_ starts with a
    // length of 1.
    Run(-1);
    work_.resize(static_cast<int>(std::real(work_[0])));
  }

  void Prepare() override { factors_ = a_; }
  void Call() override { Run(work_.size()); }

  // The routine leaves reflectors in the other part of the array, so they are cleared first. Since
  // Q^H Q = I, the factor alone must then reproduce the product of A with its adjoint.
  double Residual() const override {
    std::vector<T> triangle = factors_;
    for (std::int64_t j = 0; j < n_; ++j) {
      // The row of the diagonal in column j. A backward factor of a 20000x200 matrix has it in row
      // 19800 for column 0 and in row 19999 for column 199. For a wide matrix it is negative in
      // the first columns, which an upper factor leaves entirely zero.
      const std::int64_t diagonal = j + (kind_.isBackward ? m_ - n_ : 0);
      for (std::int64_t i = 0; i < m_; ++i) {
        if (kind_.HasUpperFactor() ? i > diagonal : i < diagonal) triangle[i + j * m_] = 0;
      }
    }
    // Both calls must multiply the same x, so this relies on RandomNumbers repeating its numbers
    // for a given count.
    const std::vector<T> expected = MultiplyTwice(a_), actual = MultiplyTwice(triangle);
    double error = 0;
    for (std::size_t i = 0; i < actual.size(); ++i) {
      error = std::max<double>(error, std::abs(actual[i] - expected[i]));
    }
    return error / LargestOf(expected) / std::numeric_limits<Real<T>>::epsilon();
  }
  double GigaFlops() const override {
    const double longer = std::max(m_, n_), order = std::min(m_, n_);
    return GigaFlopsOf<T>((longer - order / 3) * order * order);
  }

 private:
  // Multiplies by A and its adjoint in turn, which avoids forming their product. In the row case
  // the adjoint comes first, so x has m_ entries, otherwise n_.
  std::vector<T> MultiplyTwice(const std::vector<T>& a) const {
    const Op first = kind_.isRow ? kAdjoint<T> : Op::None;
    const Op second = kind_.isRow ? Op::None : kAdjoint<T>;
    const std::vector<T> x = RandomNumbers<T>(kind_.isRow ? m_ : n_);
    std::vector<T> product(kind_.isRow ? n_ : m_), result(x.size());
    blas::Gemv(first, m_, n_, T(1), a.data(), m_, x.data(), 1, T(0), product.data(), 1);
    blas::Gemv(second, m_, n_, T(1), a.data(), m_, product.data(), 1, T(0), result.data(), 1);
    return result;
  }
  void Run(int lwork) {
    int info = 0;
    routine_(&m_, &n_, factors_.data(), &m_, tau_.data(), work_.data(), &lwork, &info);
  }

  // a_ is sized by m_ and n_, and factors_ copies a_, so the order of these declarations matters.
  const int m_, n_;
  const Kind kind_;
  fortran::QrfCall<T>* const routine_;
  const std::vector<T> a_;
  std::vector<T> factors_, tau_, work_;
};

// Register takes a template whose only parameter is the precision, so each kind gets a struct of
// its own that fixes the rest.
template <class T>
struct Geqrf : Factorization<T> {
  explicit Geqrf(const Shape& size)
      : Factorization<T>(size, {false, false},
                         PerPrecision<T>(sgeqrf_, dgeqrf_, cgeqrf_, zgeqrf_)) {}
};
template <class T>
struct Geqlf : Factorization<T> {
  explicit Geqlf(const Shape& size)
      : Factorization<T>(size, {false, true}, PerPrecision<T>(sgeqlf_, dgeqlf_, cgeqlf_, zgeqlf_)) {
  }
};
template <class T>
struct Gelqf : Factorization<T> {
  explicit Gelqf(const Shape& size)
      : Factorization<T>(size, {true, false}, PerPrecision<T>(sgelqf_, dgelqf_, cgelqf_, zgelqf_)) {
  }
};
template <class T>
struct Gerqf : Factorization<T> {
  explicit Gerqf(const Shape& size)
      : Factorization<T>(size, {true, true}, PerPrecision<T>(sgerqf_, dgerqf_, cgerqf_, zgerqf_)) {}
};

const Register<Geqrf> geqrf("geqrf", {500, 2000, 5000, {20000, 200}, {100000, 100}});
const Register<Geqlf> geqlf("geqlf", {500, 2000, 5000, {20000, 200}});
const Register<Gelqf> gelqf("gelqf", {500, 2000, 5000, {200, 20000}});
const Register<Gerqf> gerqf("gerqf", {500, 2000, 5000, {200, 20000}});

}  // namespace
}  // namespace qlapack::bench
