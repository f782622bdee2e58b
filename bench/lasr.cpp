// Plane rotations of neighbouring rows and columns, named lasr-l and lasr-r.

#include <cmath>

#include "experiment.h"
#include "qlapack.h"

namespace qlapack::bench {
namespace {

// Applies a chain of rotations to neighbouring rows (side 'L') or columns (side 'R'), one fewer
// than there are of them. The members are initialized in the order of their declaration, so m_ and
// n_ must precede rotations_, and that the vectors sized by it.
template <class T, char side>
class Lasr : public Experiment {
 public:
  explicit Lasr(const Shape& size)
      : m_(size.rows),
        n_(size.columns),
        rotations_((side == 'L' ? m_ : n_) - 1),
        c_(rotations_),
        s_(rotations_),
        matrix_(RandomNumbers<T>(std::int64_t{m_} * n_)),
        rotated_(matrix_) {
    for (int i = 0; i < rotations_; ++i) {
      // The angle is i radians, so each pair is a true rotation that can be undone; the first is
      // the identity.
      c_[i] = std::cos(Real<T>(i));
      s_[i] = std::sin(Real<T>(i));
    }
  }

  void Prepare() override { rotated_ = matrix_; }
  void Call() override { Rotate("F", s_, rotated_); }

  /// What is left when the rotations are undone, the last one first.
  double Residual() const override {
    std::vector<Real<T>> opposite = s_;
    for (Real<T>& s : opposite) s = -s;
    std::vector<T> difference = rotated_;
    // A negated sine inverts a rotation, and "B" runs through them backwards, so the last one
    // applied is undone first.
    Rotate("B", opposite, difference);
    for (std::size_t i = 0; i < difference.size(); ++i) difference[i] -= matrix_[i];
    return LargestOf(difference) / std::numeric_limits<Real<T>>::epsilon();
  }
  double GigaFlops() const override {
    // A rotation costs four products and two sums per pair of real elements, and twice that for
    // complex ones, since c and s are real.
    return 1e-9 * 6 * rotations_ * (side == 'L' ? n_ : m_) * (kIsComplex<T> ? 2 : 1);
  }

 private:
  void Rotate(const char* direct, const std::vector<Real<T>>& s, std::vector<T>& a) const {
    const char letter = side;
    PerPrecision<T>(slasr_, dlasr_, clasr_, zlasr_)(&letter, "V", direct, &m_, &n_, c_.data(),
                                                    s.data(), a.data(), &m_);
  }

  const int m_, n_, rotations_;
  std::vector<Real<T>> c_, s_;
  std::vector<T> matrix_, rotated_;
};

template <class T>
using LasrLeft = Lasr<T, 'L'>;
template <class T>
using LasrRight = Lasr<T, 'R'>;

const Register<LasrLeft> lasrLeft("lasr-l", {25, 500, 2000});
const Register<LasrRight> lasrRight("lasr-r", {25, 500, 2000});

}  // namespace
}  // namespace qlapack::bench
