/*
 * Checks scaled, transposed and conjugated matrix copies, out of place and in place, against an
 * element by element model. A Copy holds the arguments of a call, makes the call and also computes
 * what each element should become. The check functions build the expected matrix from it and
 * compare bits, while the other tests spell out their own results where sharing, special values,
 * memory or bad arguments matter. Probes set the thread count and policy, make allocations fail
 * and collect messages and reports. What they collect is taken right after the call under test, so
 * that it is matched to that call.
 */
#include "matcopy/matcopy.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstring>
#include <limits>
#include <string>
#include <utility>
#include <vector>

#include "frame/arguments.h"
#include "support/matrices.h"
#include "support/probes.h"
#include "threads/crew.h"

namespace qlapack {
namespace {

/// Who does the work: threads that the call starts, or a team whose members each make the call.
struct Workers {
  int count;
  bool isTeam;
};

std::ostream& operator<<(std::ostream& out, Workers workers) {
  return out << (workers.isTeam ? "a team of " : "up to ") << workers.count;
}

/// A call with column-major matrices.
template <class T>
struct Copy {
  char trans;
  int rows;
  int cols;
  T alpha;

  bool IsTransposed() const { return trans == 'T' || trans == 'C'; }
  int ResultRows() const { return IsTransposed() ? cols : rows; }
  int ResultCols() const { return IsTransposed() ? rows : cols; }

  void OutOfPlace(const TestMatrix<T>& a, TestMatrix<T>& b, Workers workers) const {
    const probes::Threads threads(workers.count);
    if (!workers.isTeam) {
      return Omatcopy("C", &trans, &rows, &cols, &alpha, a.data.data(), &a.ld, b.data.data(),
                      &b.ld);
    }
    // The members run one after another on the calling thread. The result is complete only once
    // every member has had its turn, and a member that waited for another would hang here.
    for (int member = 0; member < workers.count; ++member) {
      OmatcopyTeam("C", &trans, &rows, &cols, &alpha, a.data.data(), &a.ld, b.data.data(), &b.ld,
                   &workers.count, &member);
    }
  }
  void InPlace(std::vector<T>& ab, int lda, int ldb, Workers workers) const {
    const probes::Threads threads(workers.count);
    if (!workers.isTeam) {
      return Imatcopy("C", &trans, &rows, &cols, &alpha, ab.data(), &lda, &ldb);
    }
    for (int member = 0; member < workers.count; ++member) {
      ImatcopyTeam("C", &trans, &rows, &cols, &alpha, ab.data(), &lda, &ldb, &workers.count,
                   &member);
    }
  }

  /// What becomes of an element.
  T operator()(T x) const {
    // Conjugation comes before scaling, so alpha itself is not conjugated: C with alpha i and x =
    // 3 + 4i gives i * (3 - 4i) = 4 + 3i.
    if (trans == 'R' || trans == 'C') x = Conj(x);
    // A zero alpha gives a positive zero even for NaN or infinity, where a product would give NaN.
    // The comparison is by value, so an alpha with negative zeros counts as zero too.
    if (alpha == T(0)) return 0;
    // One returns the element itself, because the formula below can change it: for x = (-0,
    // infinity) the real part would be 1 * -0 - 0 * infinity, which is NaN.
    if (alpha == T(1)) return x;
    if constexpr (kIsComplex<T>) {
      // The product is written out because the operator of std::complex may turn NaN results back
      // into infinities, and then the bits could differ.
      return {alpha.real() * x.real() - alpha.imag() * x.imag(),
              alpha.real() * x.imag() + alpha.imag() * x.real()};
    } else {
      return alpha * x;
    }
  }
};

template <class T>
std::ostream& operator<<(std::ostream& out, const Copy<T>& copy) {
  return out << copy.trans << " " << copy.rows << " x " << copy.cols << " times " << copy.alpha;
}

/// Copies a part of `numbers`, which has more columns and longer ones.
template <class T>
void CheckOutOfPlace(const Copy<T>& copy, const TestMatrix<T>& numbers, Workers workers) {
  // The leading dimension is two more than the rows, so code that took the columns to be adjacent
  // would put elements in wrong places. The sevens show where nothing may be written.
  TestMatrix<T> b(copy.ResultRows(), copy.ResultCols(), copy.ResultRows() + 2, T(7));
  TestMatrix<T> expected = b;
  for (int j = 0; j < copy.cols; ++j) {
    for (int i = 0; i < copy.rows; ++i) {
      (copy.IsTransposed() ? expected(j, i) : expected(i, j)) = copy(numbers(i, j));
    }
  }
  copy.OutOfPlace(numbers, b, workers);
  ASSERT_TRUE(HasSameBits(b, expected)) << copy << " by " << workers;
}

/// A transposition also leaves the mirror image of what was beside the matrix.
template <class T>
void CheckInPlace(const Copy<T>& copy, const TestMatrix<T>& numbers, Workers workers) {
  // A zero alpha only clears the result, so there is no mirror image to expect.
  const bool isSwap = copy.IsTransposed() && copy.alpha != T(0);
  // For a swap, `numbers` needs at least this many rows and columns, since elements beyond the
  // matrix are read and expected as well.
  const int longer = std::max(copy.rows, copy.cols);
  const int shorter = std::min(copy.rows, copy.cols);
  TestMatrix<T> expected = numbers;
  for (int j = 0; j < (isSwap ? longer : copy.ResultCols()); ++j) {
    for (int i = 0; i < (isSwap ? longer : copy.ResultRows()); ++i) {
      // Without a swap the indices need no exchange: either nothing is transposed, or alpha is
      // zero and the element read does not matter.
      if (!isSwap) expected(i, j) = copy(numbers(i, j));
      // For 2 x 3 this covers the whole 3 x 3 square but (2, 2). Row 2 lies outside the source,
      // yet its first two numbers end up, scaled and conjugated like the rest, in column 2.
      if (isSwap && std::min(i, j) < shorter) expected(i, j) = copy(numbers(j, i));
    }
  }
  TestMatrix<T> ab = numbers;
  copy.InPlace(ab.data, ab.ld, ab.ld, workers);
  ASSERT_TRUE(HasSameBits(ab, expected)) << copy << " in place by " << workers;
}

template <class T>
class MatcopyTest : public testing::Test {};
TYPED_TEST_SUITE(MatcopyTest, Precisions);

// Real types drop the imaginary part, so one test can serve all precisions.
template <class T>
T Number(double real, double imag) {
  if constexpr (kIsComplex<T>) {
    return {static_cast<Real<T>>(real), static_cast<Real<T>>(imag)};
  } else {
    return static_cast<T>(real);
  }
}

/// All modes and kinds of alpha in turn. Fewer calls start threads, which takes long.
template <class T>
void CheckInTurn(int number, int rows, int cols, int threads, const TestMatrix<T>& numbers) {
  const T alphas[] = {1, Number<T>(-2.5, 1.25), 1, 0, 1};
  // 4, 5 and 7 have no common factor, so any 140 numbers in a row meet every combination of mode,
  // alpha and kind of workers. Number 23, for example, is mode C with alpha 0 by a team.
  const Copy<T> copy = {"NRTC"[number % 4], rows, cols, alphas[number % 5]};
  const Workers workers = {threads, number % 7 != 0};
  CheckOutOfPlace(copy, numbers, workers);
  CheckInPlace(copy, numbers, workers);
}

TYPED_TEST(MatcopyTest, ServesEverySize) {
  // One more row and column than the largest size, so that there is always something beside the
  // matrix that must come out right.
  const TestMatrix<TypeParam> numbers = RandomMatrix<TypeParam>(101, 101, 101);
  int number = 0;
  for (int rows = 1; rows <= 100; ++rows) {
    for (int cols = 1; cols <= 100; ++cols) {
      CheckInTurn(number++, rows, cols, rows % 9 + 1, numbers);
      // A failed ASSERT only leaves the function it stands in, so the loops have to stop
      // themselves.
      if (this->HasFatalFailure()) return;
    }
  }
}

TYPED_TEST(MatcopyTest, SharesSeveralTiles) {
  const TestMatrix<TypeParam> numbers = RandomMatrix<TypeParam>(201, 201, 201);
  constexpr std::pair<int, int> kShapes[] = {{128, 128}, {130, 130}, {163, 163}, {130, 129},
                                             {70, 200},  {200, 133}, {133, 200}};
  for (const int threads : {1, 2, 5, 9}) {
    for (const auto& [rows, cols] : kShapes) {
      // The seven numbers 0, 23, ..., 138 have different remainders by 7, so just one of them
      // starts threads for each shape. They still meet all four modes and all five alphas.
      for (int number = 0; number < 4 * 5 * 7; number += 23) {
        CheckInTurn(number, rows, cols, threads, numbers);
        if (this->HasFatalFailure()) return;
      }
    }
  }
}

// Four rows behind the last whole tile make one of their own; three columns go with it.
TYPED_TEST(MatcopyTest, GivesEachMemberWholeTilesToTranspose) {
  using T = TypeParam;
  const int height = PerPrecision<T>(64, 32, 32, 16), width = PerPrecision<T>(128, 64, 64, 64);
  const int rows = 2 * height + 4, cols = 2 * width + 3, members = 8;  // 3 x 2 tiles
  const T one = 1;
  const TestMatrix<T> a(rows, cols, rows, one);
  // There are more members than the six tiles, so members 6 and 7 must leave their matrix as it
  // was.
  for (int member = 0; member < members; ++member) {
    TestMatrix<T> b(cols, rows, cols), expected = b;
    for (int j = 0; j < cols; ++j) {
      for (int i = 0; i < rows; ++i) {
        // Tiles are numbered down the rows first. With tiles of 64 x 128, element (130, 257)
        // belongs to 130 / 64 + 3 * 1 = 5. Comparing j with the width, instead of dividing, keeps
        // the three leftover columns in the second column of tiles.
        if (i / height + 3 * (j >= width) == member) expected(j, i) = one;
      }
    }
    OmatcopyTeam("C", "T", &rows, &cols, &one, a.data.data(), &rows, b.data.data(), &cols, &members,
                 &member);
    EXPECT_TRUE(HasSameBits(b, expected)) << member;
  }
}

// In place, three rows and columns behind the last whole tile go with it.
TYPED_TEST(MatcopyTest, GivesLeftoversInPlaceToTheLastTile) {
  using T = TypeParam;
  const int edge = PerPrecision<T>(64, 32, 32, 40), n = 2 * edge + 3;
  const int members = 3, last = 2;  // two tiles on the diagonal, and a pair beside it
  const T one = 1;
  TestMatrix<T> ab = RandomMatrix<T>(n, n, n), expected = ab;
  for (int j = 0; j < n; ++j) {
    for (int i = 0; i < n; ++i) {
      // With an edge of 32, n is 67 and the last member transposes just rows and columns 32 to 66.
      // The pair beside the diagonal is therefore work for an earlier member.
      if (std::min(i, j) >= edge) expected(i, j) = ab(j, i);
    }
  }
  ImatcopyTeam("C", "T", &n, &n, &one, ab.data.data(), &n, &n, &members, &last);
  EXPECT_TRUE(HasSameBits(ab, expected));
}

TYPED_TEST(MatcopyTest, SharesASquareInPlaceFromTwoTilesOn) {
  using T = TypeParam;
  const int twoTiles = PerPrecision<T>(128, 64, 64, 80), members = 3, member = 1;
  const T one = 1;
  // One below two tiles, the square is not shared and member 1 has nothing to do, so its call must
  // change nothing. From two tiles on it must change its part.
  for (const int n : {twoTiles - 1, twoTiles}) {
    const TestMatrix<T> a = RandomMatrix<T>(n, n, n);
    TestMatrix<T> ab = a;
    ImatcopyTeam("C", "T", &n, &n, &one, ab.data.data(), &n, &n, &members, &member);
    EXPECT_EQ(HasSameBits(ab, a), n < twoTiles) << n;
  }
}

TEST(Matcopy, StartsThreadsForASingleTileOnlyWhenAllAreAskedForAndItIsLarge) {
  const int rows = 64;
  const float one = 1;
  // 64 x 64 is 4096 elements and must not start threads under any policy; one more column makes
  // 4160, which is enough under ThreadPolicyAll.
  for (const int cols : {64, 65}) {
    std::vector<float> a(rows * cols), b = a;
    for (const int policy : {ThreadPolicyAll, ThreadPolicyAuto, ThreadPolicyTuned}) {
      const probes::Threads threads(4, policy);
      // Drops what earlier calls have left, so that the next count is of this call alone.
      probes::TakeRegions();
      Omatcopy("C", "T", &rows, &cols, &one, a.data(), &rows, b.data(), &cols);
      EXPECT_EQ(probes::TakeRegions(), policy == ThreadPolicyAll && cols == 65);
    }
  }
}

TYPED_TEST(MatcopyTest, SharesFewColumns) {
  // Four workers meet a matrix with only three columns, before or after transposition, so there is
  // not a whole column for each of them.
  const TestMatrix<TypeParam> wide = RandomMatrix<TypeParam>(3, 1500, 4);
  const TestMatrix<TypeParam> tall = RandomMatrix<TypeParam>(1500, 3, 1501);
  for (const bool isTeam : {false, true}) {
    for (const char trans : {'N', 'C'}) {
      CheckOutOfPlace(Copy<TypeParam>{trans, 3, 1500, 1}, wide, {4, isTeam});
      CheckOutOfPlace(Copy<TypeParam>{trans, 1500, 3, 1}, tall, {4, isTeam});
    }
  }
}

TYPED_TEST(MatcopyTest, ChangesTheLeadingDimensionInPlace) {
  using T = TypeParam;
  for (const char trans : {'N', 'R', 'T', 'C'}) {
    for (const int threads : {1, 4}) {
      for (const T alpha : {T(1), Number<T>(2, -1)}) {
        // Both values are at least 83, the longer side, so they are valid for the matrix and for
        // its transpose.
        for (const auto& [lda, ldb] : {std::pair{90, 110}, {110, 90}}) {
          const Copy<T> copy = {trans, 70, 83, alpha};
          // The extra columns make room for the wider spacing: 110 columns of 90 span 9900
          // numbers, and 83 columns of 110 need at most 9130.
          const TestMatrix<T> a = RandomMatrix<T>(copy.rows, 110, lda);
          TestMatrix<T> expected = a;
          // The same storage is now read with the new spacing. Places that the result does not
          // cover keep their old numbers in `expected`.
          expected.ld = ldb;
          for (int j = 0; j < copy.cols; ++j) {
            for (int i = 0; i < copy.rows; ++i) {
              (copy.IsTransposed() ? expected(j, i) : expected(i, j)) = copy(a(i, j));
            }
          }
          TestMatrix<T> ab = a;
          copy.InPlace(ab.data, lda, ldb, {threads, false});
          EXPECT_TRUE(HasSameBits(ab, expected)) << copy << " from " << lda;
        }
      }
    }
  }
  // Whatever memory the calls took for the change must have been given back.
  EXPECT_EQ(probes::LiveBlocks(), 0);
}

TYPED_TEST(MatcopyTest, LeavesTheMatrixWhenItCannotChangeTheLeadingDimension) {
  using T = TypeParam;
  for (const char trans : {'N', 'C'}) {
    const std::vector<T> original = RandomMatrix<T>(50, 50, 50).data;
    std::vector<T> ab = original;
    const Copy<T> copy = {trans, 40, 40, T(1)};
    probes::FailAllocationsFrom(1);
    copy.InPlace(ab, 40, 50, {4, false});
    EXPECT_EQ(
        probes::TakeMessages(),
        (std::vector<std::string>{
            "QLAPACK: Insufficient memory, unable to perform IMATCOPY with ldSrc != ldDst."}));
    // Each member refuses on its own, hence three equal messages.
    copy.InPlace(ab, 40, 50, {3, true});
    EXPECT_EQ(ab, original);
    EXPECT_EQ(probes::TakeMessages(),
              std::vector<std::string>(3,
                                       "IMATCOPY: TEAM interface cannot be provided for the case "
                                       "<< lda != ldb >>. Try to use OMATCOPY_TEAM manually."));

    const Copy<T> clearing = {trans, 40, 40, T(0)};  // needs no memory
    clearing.InPlace(ab, 40, 50, {4, false});
    // Only the first call may have tried to allocate; the team and the clearing must manage
    // without.
    EXPECT_EQ(probes::StopFailing(), 1);
    // The zeros are 40 columns of 40. The other 900 of the 2500 numbers stay random, and the exact
    // count relies on none of them being zero.
    EXPECT_EQ(std::count(ab.begin(), ab.end(), T(0)), 40 * 40);
    EXPECT_TRUE(probes::TakeMessages().empty());
  }
}

/// Equal bits, where any NaN is as good as another.
bool IsSame(double x, double y) {
  // Comparing bytes tells 0 from -0, which == does not.
  return std::isnan(x) ? std::isnan(y) : std::memcmp(&x, &y, sizeof x) == 0;
}

TEST(Matcopy, FollowsTheRulesOfComplexProducts) {
  using Complex = std::complex<double>;
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  constexpr double kNan = std::numeric_limits<double>::quiet_NaN();
  constexpr double kT = 1 + 0x1p-27;  // its square needs more bits than a double has
  // In the first two cases both products must be rounded before the subtraction: a fused operation
  // would leave the rounding error of 2^-54 instead of 0. For alpha 2 and an x with two infinite
  // parts, the plain formula gives NaN twice, but the transposing modes must give infinities.
  const struct {
    char trans;
    Complex alpha, x, expected;
  } cases[] = {
      {'N', {kT, kT}, {kT, kT}, {0, 2 * (kT * kT)}},
      {'T', {kT, kT}, {kT, kT}, {0, 2 * (kT * kT)}},
      {'N', {-0., 0}, {kNan, kInfinity}, {0, 0}},
      {'T', {0, -0.}, {kNan, kInfinity}, {0, 0}},
      {'T', {1, -0.}, {-0., kInfinity}, {-0., kInfinity}},
      {'C', {1, 0}, {-0., 0}, {-0., -0.}},
      {'N', {0, 1}, {3, 4}, {-4, 3}},
      {'C', {0, 1}, {3, 4}, {4, 3}},
      {'C', {1, 1}, {1, 1}, {2, 0}},
      {'T', {2, 0}, {kInfinity, kInfinity}, {kInfinity, kInfinity}},
      {'C', {2, 0}, {kInfinity, kInfinity}, {kInfinity, -kInfinity}},
      {'R', {2, 0}, {kInfinity, 0}, {kInfinity, kNan}},
      {'N', {0, kNan}, {1, 1}, {kNan, kNan}},
      {'C', {1, kNan}, {1, 1}, {kNan, kNan}},
  };
  for (const auto& [trans, alpha, x, expected] : cases) {
    SCOPED_TRACE(testing::Message() << trans << " of " << x << " times " << alpha);
    const Copy<Complex> copy = {trans, 5, 5, alpha};
    // All elements are equal, so transposing moves nothing visible and the mode only selects the
    // rule of multiplication. First and last element must both follow it.
    const TestMatrix<Complex> a(5, 5, 5, x);
    TestMatrix<Complex> b(5, 5, 5);
    std::vector<Complex> ab = a.data;
    copy.OutOfPlace(a, b, {1, false});
    copy.InPlace(ab, 5, 5, {1, false});
    for (const Complex result : {b.data.front(), b.data.back(), ab.front(), ab.back()}) {
      EXPECT_TRUE(IsSame(result.real(), expected.real())) << result;
      EXPECT_TRUE(IsSame(result.imag(), expected.imag())) << result;
    }
  }
}

TEST(Matcopy, MultipliesConjugatesInPlaceEvenByOne) {
  // The product gives 1 * -0 - 0 * -3 = +0 as the real part, while mere conjugation would keep -0.
  // The model in Copy does the latter, so this case is spelled out here.
  std::vector<std::complex<float>> x = {{-0.f, 3}};
  const Copy<std::complex<float>> copy = {'R', 1, 1, 1};
  copy.InPlace(x, 1, 1, {1, false});
  EXPECT_EQ(x[0], std::complex<float>(0, -3));
  // The comparison above takes -0 and 0 as equal, so the sign needs its own check.
  EXPECT_FALSE(std::signbit(x[0].real()));
}

TEST(Matcopy, DoesNotTouchRealNumbersThatStayAsTheyAre) {
  const int n = 1;
  const double one = 1;
  // The null pointer makes any access to the matrix fail. With alpha one and equal leading
  // dimensions, neither mode changes a real number.
  for (const char* trans : {"N", "R"}) Imatcopy<double>("C", trans, &n, &n, &one, nullptr, &n, &n);
}

/// How many threads or members take part in work on three columns or tiles.
template <class Share>
int CountWorkers(Share share) {
  // Atomic, because the calls may come from several threads at once. Calls are counted and not
  // columns, so a worker with an empty range counts too, and five can share three.
  std::atomic<int> workers{0};
  share(3, [&](Range) { ++workers; });
  return workers;
}

TEST(Matcopy, StartsThreadsThatAreWorthIt) {
  const struct {
    int policy;
    bool isLarge;
    int forColumns, forTiles;
  } cases[] = {{ThreadPolicyAll, true, 5, 5},
               {ThreadPolicyAuto, true, 5, 3},
               {ThreadPolicyTuned, true, 5, 3},
               {ThreadPolicyAll, false, 1, 1}};
  for (const auto& [policy, isLarge, forColumns, forTiles] : cases) {
    const probes::Threads threads(5, policy);
    const Crew crew;
    EXPECT_EQ(CountWorkers([&](int n, auto work) { crew.ShareColumns(isLarge, n, work); }),
              forColumns);
    EXPECT_EQ(CountWorkers([&](int n, auto work) { crew.ShareTiles(isLarge, n, work); }), forTiles);
  }
  // Member 1 of a team of four gets no part of work that is too small to share.
  const Crew second(4, 1);
  EXPECT_EQ(CountWorkers([&](int n, auto work) { second.ShareTiles(false, n, work); }), 0);
}

TEST(Matcopy, ReportsTheFirstBadArgument) {
  // The rows pin down the order of the checks: a bad team size or member is reported before a
  // leading dimension that is also too small, and an empty matrix returns quietly even if
  // everything else is wrong. By rows, 5 x 3 needs lda of at least 3, and ldb of at least 5 once
  // transposed.
  const struct {
    const char* ordering;
    const char* trans;
    int rows, cols, lda, ldb, nteam, tid, code;
  } cases[] = {
      {"X", "X", -1, -1, 0, 0, 0, 0, 1}, {"C", "X", -1, -1, 0, 0, 0, 0, 2},
      {"C", "N", -1, -1, 0, 0, 0, 0, 3}, {"C", "N", 5, -1, 0, 0, 0, 0, 4},
      {"C", "N", 5, 3, 4, 4, 0, 0, 11},  {"C", "N", 5, 3, 4, 4, 2, 2, 12},
      {"C", "N", 5, 3, 4, 4, 2, -1, 12}, {"C", "N", 5, 3, 4, 4, 2, 0, 7},
      {"C", "R", 5, 3, 5, 4, 2, 0, 9},   {"C", "T", 5, 3, 5, 2, 2, 0, 9},
      {"row", "n", 5, 3, 2, 5, 2, 0, 7}, {"r", "N", 5, 3, 3, 2, 2, 0, 9},
      {"R", "C", 5, 3, 3, 4, 2, 0, 9},   {"X", "X", 0, -1, 0, 0, 0, 0, 0},
      {"X", "X", -1, 0, 0, 0, 0, 0, 0},
  };
  // With alpha zero, a call that went ahead would clear b, so the 6 checked at the end shows that
  // none did.
  const double alpha = 0;
  double a = 5, b = 6;
  for (const auto& [ordering, trans, rows, cols, lda, ldb, nteam, tid, code] : cases) {
    SCOPED_TRACE(testing::Message()
                 << ordering << " " << trans << " " << rows << " x " << cols << ", code " << code);
    // The code is captured by a copy with its own name, since before C++20 a lambda cannot capture
    // a structured binding directly.
    const auto expectReport = [code = code](const char* name) {
      const std::vector<probes::Report> report = {{name, code}};
      EXPECT_EQ(probes::TakeReports(), code == 0 ? std::vector<probes::Report>() : report);
    };
    OmatcopyTeam(ordering, trans, &rows, &cols, &alpha, &a, &lda, &b, &ldb, &nteam, &tid);
    expectReport("DOMATCOPY_TEAM ");
    // A bad ldb is code 9 here too, although it is the eighth argument in place.
    ImatcopyTeam(ordering, trans, &rows, &cols, &alpha, &b, &lda, &ldb, &nteam, &tid);
    expectReport("DIMATCOPY_TEAM ");
    // Codes 11 and 12 concern the team, which the other two routines do not take.
    if (code > 10) continue;
    Omatcopy(ordering, trans, &rows, &cols, &alpha, &a, &lda, &b, &ldb);
    expectReport("DOMATCOPY ");
    Imatcopy(ordering, trans, &rows, &cols, &alpha, &b, &lda, &ldb);
    expectReport("DIMATCOPY ");
  }
  EXPECT_EQ(b, 6);
}

TYPED_TEST(MatcopyTest, ServesMatricesByRowsAndArgumentsByValue) {
  using T = TypeParam;
  const T alpha = Number<T>(3, 1);
  // Complex factors are passed by address and real ones by value. The capture by reference makes
  // the address that of `alpha` above, which outlives the lambda.
  const auto scalar = [&] {
    if constexpr (kIsComplex<T>) {
      return &alpha;
    } else {
      return alpha;
    }
  }();
  constexpr int kRows = 5, kCols = 3, kLd = 6;
  const TestMatrix<T> a = RandomMatrix<T>(kCols, kLd, kLd);  // by rows: element (i, j) is a(j, i)
  const std::pair<int, char> modes[] = {{111, 'N'}, {112, 'T'}, {113, 'C'}, {114, 'R'}};
  for (const auto& [code, trans] : modes) {
    const Copy<T> copy = {trans, kRows, kCols, alpha};
    TestMatrix<T> expected(kLd, kLd, kLd);
    for (int i = 0; i < kRows; ++i) {
      for (int j = 0; j < kCols; ++j) {
        (copy.IsTransposed() ? expected(i, j) : expected(j, i)) = copy(a(j, i));
      }
    }
    // A team of one does all the work in a single call, so it must match the plain routine
    // exactly.
    TestMatrix<T> b(kLd, kLd, kLd), byTeam = b;
    OmatcopyByValue<T>(101, code, kRows, kCols, scalar, a.data.data(), kLd, b.data.data(), kLd);
    OmatcopyTeamByValue<T>(101, code, kRows, kCols, scalar, a.data.data(), kLd, byTeam.data.data(),
                           kLd, 1, 0);
    EXPECT_EQ(b.data, expected.data) << trans;
    EXPECT_EQ(byTeam.data, expected.data) << trans;

    TestMatrix<T> inPlace = a, inPlaceByTeam = a;
    ImatcopyByValue<T>(101, code, kRows, kCols, scalar, inPlace.data.data(), kLd, kLd);
    ImatcopyTeamByValue<T>(101, code, kRows, kCols, scalar, inPlaceByTeam.data.data(), kLd, kLd, 1,
                           0);
    // Only the result is compared with `expected`, since a transposition in place also changes
    // numbers beside it. The two in-place routines must agree on those as well.
    for (int i = 0; i < copy.ResultRows(); ++i) {
      for (int j = 0; j < copy.ResultCols(); ++j) EXPECT_EQ(inPlace(j, i), expected(j, i)) << trans;
    }
    EXPECT_EQ(inPlaceByTeam.data, inPlace.data) << trans;
  }
  // 110 and 115 are the neighbours of the valid codes 111 to 114. The matrix is null because the
  // call must be rejected before it is read.
  for (const auto [ordering, trans, position] :
       {std::array{100, 110, 1}, {102, 110, 2}, {102, 115, 2}}) {
    ImatcopyByValue<T>(ordering, trans, 1, 1, scalar, nullptr, 1, 1);
    EXPECT_EQ(probes::TakeReports(),
              (std::vector<probes::Report>{{RoutineName<T>("IMATCOPY "), position}}));
  }
}

}  // namespace
}  // namespace qlapack
