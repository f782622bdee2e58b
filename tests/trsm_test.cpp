/*
 * Checks TileTrsm by undoing a product: blas::Trmm multiplies a known x by a triangular factor,
 * and the solve has to bring x back. AllForms supplies the combinations of side, triangle, op and
 * diagonal, and Factor the matrices, whose NaN entries spoil the result of a solve that reads
 * them. Further tests use extreme pivots and a diagonal that must be ignored. The last one takes
 * TileTrsm as its reference for SolveTriangular, with four threads and then with allocations
 * failing.
 */
#include "tiles/trsm.h"

#include <gtest/gtest.h>

#include <cfenv>
#include <limits>

#include "support/blas.h"
#include "support/matrices.h"
#include "support/probes.h"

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

// Gives 2 * 2 * 3 * 2 = 24 forms. ConjTranspose is tried for real types too.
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
      // Strict comparisons leave the diagonal out, so it is NaN at first. Dividing by n keeps the
      // sum of a row's other entries below its largest random one, and the solution from growing.
      const bool isUsed = form.triangle == Triangle::Upper ? i < j : i > j;
      a(i, j) = isUsed ? a(i, j) / T(n) : T(std::numeric_limits<Real<T>>::quiet_NaN());
    }
    // Pivots run 1, 2, 3, 1, ... so that a forgotten division shows. With a unit diagonal the NaN
    // stays.
    if (form.diagonal == Diagonal::NonUnit) a(j, j) = T(1 + j % 3);
  }
  return a;
}

constexpr std::pair<int, int> kShapes[] = {{1, 1},   {5, 19},   {16, 16}, {35, 8}, {50, 67}, {0, 3},
                                           {137, 3}, {20, 137}, {2, 9},   {61, 1}, {150, 70}};

TYPED_TEST(TileTrsmTest, SolvesWhatItsProductGave) {
  using T = TypeParam;
  for (const Form& form : AllForms()) {
    for (const auto& [m, n] : kShapes) {
      SCOPED_TRACE(testing::Message() << char(form.side) << char(form.triangle) << char(form.op)
                                      << char(form.diagonal) << " " << m << " x " << n);
      // The factor stands next to x, so its order is the number of rows on the left and of columns
      // on the right.
      const TestMatrix<T> a = Factor<T>(form, form.side == Side::Left ? m : n);
      // For elements of 16 bytes this is 256, still no less than the 150 rows it serves as leading
      // dimension.
      constexpr int kPage = 4096 / sizeof(T);  // the columns of the large one collide in the caches
      const TestMatrix<T> x = RandomMatrix<T>(m, n, m == 150 ? kPage : m + 2);
      TestMatrix<T> b = x;
      blas::Trmm(form.side, form.triangle, form.op, form.diagonal, m, n, T(1), a.data.data(), a.ld,
                 b.data.data(), b.ld);
      TileTrsm(form.side, form.triangle, form.op, form.diagonal, m, n, a.data.data(), a.ld,
               b.data.data(), b.ld);
      // Goes over the storage, not over m by n, so a write between row m and the leading dimension
      // is found too. A NaN fails the comparison as well.
      for (std::size_t i = 0; i < x.data.size(); ++i) {
        ASSERT_LE(std::abs(b.data[i] - x.data[i]), 50 * std::numeric_limits<Real<T>>::epsilon());
      }
    }
  }
}

TYPED_TEST(TileTrsmTest, DividesByPivotsWithoutAReciprocal) {
  using T = TypeParam;
  // In double precision this is 2^-1068. Its reciprocal, 2^1068, would overflow, yet 4 * tiny /
  // tiny is exactly 4. In complex division, the square of such a pivot would vanish.
  const T tiny = std::numeric_limits<Real<T>>::denorm_min() * 64;
  for (const Form& form : AllForms()) {
    if (form.diagonal == Diagonal::Unit) continue;
    TestMatrix<T> a(3, 3, 3);
    TestMatrix<T> b(3, 3, 3, T(4) * tiny);
    for (int i = 0; i < 3; ++i) a(i, i) = tiny;
    // Exception flags stay set until cleared, so earlier ones would be blamed on the solve.
    std::feclearexcept(FE_ALL_EXCEPT);
    TileTrsm(form.side, form.triangle, form.op, form.diagonal, 3, 3, a.data.data(), a.ld,
             b.data.data(), b.ld);
    EXPECT_EQ(b.data, std::vector<T>(9, T(4)));
    EXPECT_EQ(std::fetestexcept(FE_OVERFLOW | FE_DIVBYZERO), 0);  // programs may forbid them

    // This solve starts from the fours that the last one left in b, and 4 / infinity is 0.
    for (int i = 0; i < 3; ++i) a(i, i) = std::numeric_limits<Real<T>>::infinity();
    TileTrsm(form.side, form.triangle, form.op, form.diagonal, 3, 3, a.data.data(), a.ld,
             b.data.data(), b.ld);
    EXPECT_EQ(b.data, std::vector<T>(9, T(0)));
  }
}

TYPED_TEST(TileTrsmTest, LeavesBAloneWhereTheDiagonalIsOne) {
  using T = TypeParam;
  T infinite = std::numeric_limits<Real<T>>::infinity();
  // Even a complex multiplication by one would show: infinity times the zero imaginary part of 1
  // is NaN.
  if constexpr (kIsComplex<T>) infinite.imag(1);
  for (const Form& form : AllForms()) {
    if (form.diagonal == Diagonal::NonUnit) continue;
    const T a = 5;
    T b = infinite;
    TileTrsm(form.side, form.triangle, form.op, form.diagonal, 1, 1, &a, 1, &b, 1);
    EXPECT_EQ(b, infinite);
  }
}

TYPED_TEST(TileTrsmTest, SharesLargeSystems) {
  using T = TypeParam;
  const probes::Threads scope(4);
  for (const Form& form : AllForms()) {
    // SolveTriangular takes no side; it is compared with solves from the left.
    if (form.side == Side::Right) continue;
    for (const auto& [n, nrhs] : {std::pair(90, 0), {90, 9}, {90, 100}, {605, 8}}) {
      const TestMatrix<T> a = Factor<T>(form, n);
      const TestMatrix<T> b = RandomMatrix<T>(n, nrhs, n + 1);
      TestMatrix<T> alone = b;
      TestMatrix<T> shared = b;
      TileTrsm(form.side, form.triangle, form.op, form.diagonal, n, nrhs, a.data.data(), a.ld,
               alone.data.data(), b.ld);
      SolveTriangular(form.triangle, form.op, form.diagonal, n, nrhs, a.data.data(), a.ld,
                      shared.data.data(), b.ld);
      EXPECT_LE(Difference(alone.data, shared.data), 50) << n << ", " << nrhs << " columns";

      shared = b;
      // Allocations fail during the solve alone. The copy of b comes before, and the comparison
      // after StopFailing, since these may need memory themselves.
      probes::FailAllocationsFrom(1);
      SolveTriangular(form.triangle, form.op, form.diagonal, n, nrhs, a.data.data(), a.ld,
                      shared.data.data(), b.ld);
      probes::StopFailing();
      EXPECT_LE(Difference(alone.data, shared.data), 50) << n << " rows, without memory";
    }
  }
}

}  // namespace
}  // namespace qlapack
