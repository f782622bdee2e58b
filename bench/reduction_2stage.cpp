/*
 * Times the two-stage reduction to tridiagonal form and checks it by a sum of squares, since no Q
 * is asked for. The constructor queries the sizes of two workspaces, Prepare restores the matrix,
 * and Call reduces it into d_ and e_, which Residual then reads.
 */
#include <cmath>
#include <limits>

#include "experiment.h"
#include "frame/fortran.h"

namespace qlapack::bench {

// The two lengths at the end are the hidden ones that Fortran passes for the two character
// arguments.
template <class T>
using Sytrd2StageCall = void(const char*, const char*, const int*, T*, const int*, Real<T>*,
                             Real<T>*, T*, T*, const int*, T*, const int*, int*, fortran::Length,
                             fortran::Length);
QLAPACK_FORTRAN(sytrd_2stage, Sytrd2StageCall, ssytrd_2stage, dsytrd_2stage, chetrd_2stage,
                zhetrd_2stage)

namespace {

/// The tridiagonal form of a random Hermitian matrix, in two stages. No other library gives
/// vectors.
template <class T>
class Sytrd2Stage : public Experiment {
 public:
  explicit Sytrd2Stage(int n) : n_(n), a_(RandomHermitian<T>(n)), d_(n), e_(n), tau_(n) {
    T hous2 = 0, work = 0;
    // Lengths of -1 ask for both sizes at once, each returned in the first element of its array.
    Reduce(&hous2, -1, &work, -1);
    hous2_.resize(static_cast<std::size_t>(std::real(hous2)));
    work_.resize(static_cast<std::size_t>(std::real(work)));
  }

  void Prepare() override { reduced_ = a_; }
  void Call() override { Reduce(hous2_.data(), hous2_.size(), work_.data(), work_.size()); }
  double GigaFlops() const override { return GigaFlopsOf<T>(2 / 3.0 * n_ * n_ * n_); }

  /// How far the sum of all squares is from that of A.
  double Residual() const override {
    double squares = 0, expected = 0;
    for (std::int64_t j = 0; j < n_; ++j) {
      // A unitary similarity keeps the sum of squared magnitudes. Entries off the diagonal count
      // twice, as only one triangle is visited: d = (1, 3) and e = (2) give 1 + 2 * 4 + 9 = 18.
      squares += std::pow(double(d_[j]), 2) + (j + 1 < n_ ? 2 * std::pow(double(e_[j]), 2) : 0);
      for (std::int64_t i = j; i < n_; ++i) {
        expected += (i == j ? 1 : 2) * std::norm(std::complex<double>(a_[i + j * n_]));
      }
    }
    return std::abs(squares - expected) / expected / std::numeric_limits<Real<T>>::epsilon();
  }

 private:
  void Reduce(T* hous2, int lhous2, T* work, int lwork) {
    int info = 0;
    sytrd_2stage<T>("N", "L", &n_, reduced_.data(), &n_, d_.data(), e_.data(), tau_.data(), hous2,
                    &lhous2, work, &lwork, &info, 1, 1);
  }

  int n_;
  // One element, so that the query in the constructor has a valid pointer before Prepare fills in
  // the matrix.
  std::vector<T> a_, reduced_ = std::vector<T>(1);
  std::vector<Real<T>> d_, e_;
  std::vector<T> tau_, hous2_, work_;
};

const Register<Sytrd2Stage> sytrd2Stage("sytrd_2stage", {500, 2000, 5000});

}  // namespace
}  // namespace qlapack::bench
