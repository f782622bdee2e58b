/*
 * Checks products, triangular products and triangular solves on views, with operands stored either
 * directly or as adjoints. Each test counts through a bit mask, cuts fresh operands from a random
 * matrix for each mask, and works through seen indices, so one check covers every storage form.
 * General products are compared with a plain triple loop, triangular ones bit for bit with a full
 * product, and solves by multiplying the solution back. The operations overwrite their output, so
 * whatever the check needs from it is saved first.
 */
#include "tiles/view.h"

#include <gtest/gtest.h>

#include "support/matrices.h"

namespace qlapack {
namespace {

template <class T>
class ViewTest : public testing::Test {};
TYPED_TEST_SUITE(ViewTest, Precisions);

/// The element that is seen in row i and column j.
template <class T>
T& At(const View<T>& a, int i, int j) {
  // This refers to the stored element, which for an adjoint view is the conjugate of the seen one.
  // Writes and raw comparisons go through here; arithmetic needs Seen.
  return *a.Block(i, j, 1, 1).data;
}
template <class T>
T Seen(const View<T>& a, int i, int j) {
  return a.isAdjoint ? Conj(At(a, i, j)) : At(a, i, j);
}

/// Random blocks of a larger matrix, stored as they are seen or as their adjoints.
template <class T>
class Blocks {
 public:
  View<T> Make(int rows, int columns, bool isAdjoint) {
    // Each call takes the next 130 columns, starting at 0, 130 and 260, so one object serves at
    // most three calls and their blocks never overlap.
    const View<T> whole = {matrix_.data.data() + used_ * matrix_.ld, kLd, kLd, kLd};
    used_ += kLd;
    // An adjoint is cut with its dimensions swapped, so that the returned view is rows by columns
    // either way. Starting at (3, 2) leaves 127 rows and 128 columns, which limits the sizes a
    // test can request.
    const View<T> block = whole.Block(3, 2, isAdjoint ? columns : rows, isAdjoint ? rows : columns);
    return isAdjoint ? block.Adjoint() : block;
  }

 private:
  static constexpr int kLd = 130;
  TestMatrix<T> matrix_ = RandomMatrix<T>(kLd, 3 * kLd, kLd);
  std::int64_t used_ = 0;
};

constexpr int kRows = 13;
constexpr int kColumns = 9;
constexpr int kDepth = 11;

template <class T>
constexpr double kTolerance = 100 * std::numeric_limits<Real<T>>::epsilon();

/// A complex number for complex types.
template <class T>
T Number(double re, double im) {
  if constexpr (kIsComplex<T>) {
    return T(re, im);
  } else {
    return T(re);
  }
}

TYPED_TEST(ViewTest, MultipliesBlocksAndAdjoints) {
  using T = TypeParam;
  const T alpha = Number<T>(2, 0.5);
  const T beta = Number<T>(-0.5, 1);
  // Bits 1, 2 and 4 make a, b and c adjoints, and 8 packs the left factor. Form 5, for example,
  // has a and c as adjoints, b direct and nothing packed.
  for (int form = 0; form < 16; ++form) {
    SCOPED_TRACE(form);
    Blocks<T> blocks;
    const View<T> a = blocks.Make(kRows, kDepth, form & 1);
    const View<T> b = blocks.Make(kDepth, kColumns, form & 2);
    const View<T> c = blocks.Make(kRows, kColumns, form & 4);
    TestMatrix<T> expected(kRows, kColumns, kRows);
    for (int i = 0; i < kRows; ++i) {
      for (int j = 0; j < kColumns; ++j) {
        T sum = 0;
        for (int k = 0; k < kDepth; ++k) sum += Seen(a, i, k) * Seen(b, k, j);
        expected(i, j) = alpha * sum + beta * Seen(c, i, j);
      }
    }

    std::vector<T> room(kRows * kDepth);
    Multiply(alpha, form & 8 ? PackLeftFactor(a, c, room.data()) : a, b, beta, c);
    for (int i = 0; i < kRows; ++i) {
      for (int j = 0; j < kColumns; ++j) {
        ASSERT_LE(std::abs(Seen(c, i, j) - expected(i, j)), kTolerance<T>) << i << ' ' << j;
      }
    }
  }
}

TYPED_TEST(ViewTest, ComputesOneTriangleOfAProduct) {
  using T = TypeParam;
  const T unused = std::numeric_limits<Real<T>>::quiet_NaN();
  constexpr int n = 85;       // more than one square on the diagonal,
  constexpr int depth = 120;  // and more than one block of a factor
  for (int form = 0; form < 32; ++form) {
    SCOPED_TRACE(form);
    const Triangle triangle = form & 8 ? Triangle::Upper : Triangle::Lower;
    Blocks<T> blocks;
    const View<T> a = blocks.Make(n, depth, form & 1);
    const View<T> b = blocks.Make(depth, n, form & 2);
    const View<T> c = blocks.Make(n, n, form & 4);
    std::vector<T> whole(n * n);
    const View<T> expected = {whole.data(), n, n, n, c.isAdjoint};
    for (int j = 0; j < n; ++j) {
      for (int i = 0; i < n; ++i) {
        const bool isUsed = triangle == Triangle::Upper ? i <= j : i >= j;
        // NaN marks the other triangle: reading it would spoil a result, and writing it would show
        // in the final comparison.
        if (!isUsed) At(c, i, j) = unused;
        At(expected, i, j) = At(c, i, j);
      }
    }
    SubtractProduct(a, b, expected);

    std::vector<T> left(n * depth), right(n * depth);
    const bool isPacked = form & 16;
    MultiplyToTriangle(triangle, T(-1), isPacked ? PackLeftFactor(a, c, left.data()) : a,
                       isPacked ? PackRightFactor(b, c, right.data()) : b, T(1), c);
    for (int j = 0; j < n; ++j) {
      for (int i = 0; i < n; ++i) {
        const bool isUsed = triangle == Triangle::Upper ? i <= j : i >= j;
        const T& value = isUsed ? At(expected, i, j) : unused;
        // Bytes are compared because NaN never equals itself. This also demands the same rounding
        // as the full product. Stored elements can be compared directly since expected shares c's
        // adjoint flag.
        ASSERT_EQ(std::memcmp(&At(c, i, j), &value, sizeof(T)), 0) << i << ' ' << j;
      }
    }
  }
}

TYPED_TEST(ViewTest, SolvesWithTheTriangleThatIsSeen) {
  using T = TypeParam;
  for (int form = 0; form < 16; ++form) {
    SCOPED_TRACE(form);
    const bool isLower = form & 4;
    const Diagonal diagonal = form & 8 ? Diagonal::Unit : Diagonal::NonUnit;
    Blocks<T> blocks;
    const View<T> a = blocks.Make(kRows, kRows, form & 1);
    const View<T> b = blocks.Make(kRows, kColumns, form & 2);
    for (int i = 0; i < kRows; ++i) {
      for (int j = 0; j < kRows; ++j) At(a, i, j) /= T(kRows);
      // Small off-diagonal elements against a diagonal of about 2 keep the solve well conditioned.
      // Under Diagonal::Unit this value must be ignored, so reading it would make the check fail.
      At(a, i, i) = Number<T>(2, 1);
    }
    TestMatrix<T> expected(kRows, kColumns, kRows);
    for (int i = 0; i < kRows; ++i) {
      for (int j = 0; j < kColumns; ++j) expected(i, j) = Seen(b, i, j);
    }

    Solve(isLower ? Triangle::Lower : Triangle::Upper, a, b, diagonal);
    for (int i = 0; i < kRows; ++i) {
      for (int j = 0; j < kColumns; ++j) {
        T sum = (diagonal == Diagonal::Unit ? T(1) : Seen(a, i, i)) * Seen(b, i, j);
        // Only the chosen triangle, as seen, takes part. For row 3, k runs over 0 to 2 when lower
        // and 4 to 12 when upper.
        for (int k = isLower ? 0 : i + 1; k < (isLower ? i : kRows); ++k) {
          sum += Seen(a, i, k) * Seen(b, k, j);
        }
        ASSERT_LE(std::abs(sum - expected(i, j)), kTolerance<T>) << i << ' ' << j;
      }
    }
  }
}

}  // namespace
}  // namespace qlapack
