// ?GELS belongs to the LAPACK behind the library, but nearly all of its time to routines that the
// library has.

#include <algorithm>
#include <cmath>
#include <limits>

#include "experiment.h"
#include "support/blas.h"

namespace qlapack::fortran {
template <class T>
using GelsCall = void(const char*, const int*, const int*, const int*, T*, const int*, T*,
                      const int*, T*, const int*, int*, Length);
QLAPACK_FORTRAN_ALIKE(gels, GelsCall)
}  // namespace qlapack::fortran

namespace qlapack::bench {
namespace {

/// The x with the smallest |A x - b|; of several, the smallest x. Its residual is what should be
/// zero: A^H (A x - b), or A x - b if there are exact solutions.
template <class T>
class Gels : public Experiment {
 public:
  explicit Gels(const Shape& size)
      : m_(size.rows),
        n_(size.columns),
        a_(RandomNumbers<T>(std::int64_t{m_} * n_)),
        b_(RandomNumbers<T>(m_)),
        factors_(a_),
        x_(std::max(m_, n_)),
        work_(1) {
    Run(-1);
    work_.resize(static_cast<int>(std::real(work_[0])));
  }

  void Prepare() override {
    factors_ = a_;
    std::copy(b_.begin(), b_.end(), x_.begin());
  }
  void Call() override { Run(work_.size()); }
  double Residual() const override {
    std::vector<T> difference = b_;
    blas::Gemv(Op::None, m_, n_, T(-1), a_.data(), m_, x_.data(), 1, T(1), difference.data(), 1);
    if (m_ > n_) {
      const std::vector<T> left = difference;
      difference.resize(n_);
      blas::Gemv(kAdjoint<T>, m_, n_, T(1), a_.data(), m_, left.data(), 1, T(0), difference.data(),
                 1);
    }
    return LargestOf(difference) / std::sqrt(m_) / std::numeric_limits<Real<T>>::epsilon();
  }
  double GigaFlops() const override {
    const double longer = std::max(m_, n_), order = std::min(m_, n_);
    return GigaFlopsOf<T>((longer - order / 3) * order * order + 2 * longer * order);
  }

 private:
  void Run(int lwork) {
    const int one = 1, length = x_.size();
    int info = 0;
    fortran::gels<T>("N", &m_, &n_, &one, factors_.data(), &m_, x_.data(), &length, work_.data(),
                     &lwork, &info, 1);
  }

  const int m_, n_;
  const std::vector<T> a_, b_;
  std::vector<T> factors_, x_, work_;
};

const Register<Gels> gels("gels", {{1000, 3}, {5000, 100}, {20000, 200}});

}  // namespace
}  // namespace qlapack::bench
