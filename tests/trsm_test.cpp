#include "tiles/trsm.h"

#include <gtest/gtest.h>

#include <limits>

#include "frame/blas.h"
#include "support/matrices.h"

namespace qlapack {
namespace {

template <class T>
class TileTrsmTest : public testing::Test {};
TYPED_TEST_SUITE(TileTrsmTest, Precisions);

struct Form {
  Side side;
  Triangle triangle;
  Op op;
  Diagonal diagonal;
};

std::vector<Form> AllForms() {
  std::vector<Form> forms;
  for (const Side side : {Side::Left, Side::Right}) {
    for (const Triangle triangle : {Triangle::Upper, Triangle::Lower}) {
      for (const Op op : {Op::None, Op::Transpose, Op::ConjTranspose}) {
        for (const Diagonal diagonal : {Diagonal::Unit, Diagonal::NonUnit}) {
          forms.push_back({side, triangle, op, diagonal});
        }
      }
    }
  }
  return forms;
}

/// A matrix whose triangles are well conditioned, with a unit diagonal or without. What the form
/// doesn't use is NaN.
template <class T>
TestMatrix<T> Factor(const Form& form, int n) {
  TestMatrix<T> a = RandomMatrix<T>(n, n, n + 1);
  for (int j = 0; j < n; ++j) {
    for (int i = 0; i < n; ++i) {
      const bool isUsed = form.triangle == Triangle::Upper ? i < j : i > j;
      a(i, j) = isUsed ? a(i, j) / T(n) : T(std::numeric_limits<Real<T>>::quiet_NaN());
    }
    if (form.diagonal == Diagonal::NonUnit) a(j, j) = T(1 + j % 3);
  }
  return a;
}

constexpr std::pair<int, int> kShapes[] = {{1, 1}, {5, 19}, {16, 16}, {35, 8}, {50, 67}, {0, 3}};

TYPED_TEST(TileTrsmTest, SolvesWhatItsProductGave) {
  using T = TypeParam;
  for (const Form& form : AllForms()) {
    for (const auto& [m, n] : kShapes) {
      SCOPED_TRACE(testing::Message() << char(form.side) << char(form.triangle) << char(form.op)
                                      << char(form.diagonal) << " " << m << " x " << n);
      const TestMatrix<T> a = Factor<T>(form, form.side == Side::Left ? m : n);
      const TestMatrix<T> x = RandomMatrix<T>(m, n, m + 2);
      TestMatrix<T> b = x;
      blas::Trmm(form.side, form.triangle, form.op, form.diagonal, m, n, T(1), a.data.data(), a.ld,
                 b.data.data(), b.ld);
      TileTrsm(form.side, form.triangle, form.op, form.diagonal, m, n, a.data.data(), a.ld,
               b.data.data(), b.ld);
      for (std::size_t i = 0; i < x.data.size(); ++i) {
        ASSERT_LE(std::abs(b.data[i] - x.data[i]), 50 * std::numeric_limits<Real<T>>::epsilon());
      }
    }
  }
}

}  // namespace
}  // namespace qlapack
