/*
 * Tests the engine behind GemmPackWrapper and GemmComputeWrapper from end to end. Most products go
 * through Multiply, which packs the chosen operand if asked, and are compared bit for bit with the
 * definition or with another way through the engine: other threads, other packing, no memory. The
 * remaining tests call the wrappers directly to check the layout of packed operands, the scaling
 * of C and the reports for bad arguments. Regions, messages and reports gather in the probes
 * between calls, so a test takes the old ones before it counts its own.
 */
#include "gemm/gemm.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <limits>
#include <random>

#include "gemm/traits.h"
#include "support/matrices.h"
#include "support/probes.h"

using namespace qlapack;

// The test for the option sets both variables before a call, and the function below reads one and
// counts in the other. The counter is atomic because threads of a team might ask, too.
static int cfmaOption = 0;
static std::atomic<int> questionsForCfma = 0;

/// Takes the place of the service library's answer.
int OrvGetCfmaAccelerationOption() {
  ++questionsForCfma;
  return cfmaOption;
}

namespace {

constexpr int kCodes[] = {kNoTrans, kTrans, kConjTrans, kConjNoTrans};

bool IsTransposed(int code) { return code == kTrans || code == kConjTrans; }
bool IsConjugated(int code) { return code == kConjTrans || code == kConjNoTrans; }

// Fills the whole storage, gaps between columns included. The real part is drawn first, in a
// statement of its own, as the order of evaluating arguments is open.
template <class T, class Next>
void Fill(TestMatrix<T>& matrix, Next next) {
  for (T& x : matrix.data) {
    if constexpr (kIsComplex<T>) {
      const Real<T> re = next();
      x = T(re, next());
    } else {
      x = static_cast<T>(next());
    }
  }
}

// Doesn't conjugate, so for the conjugated forms the expected value must do so. The three extra
// rows make a leading dimension differ from the number of rows.
template <class T>
TestMatrix<T> Transpose(const TestMatrix<T>& matrix) {
  TestMatrix<T> result(matrix.columns, matrix.rows, matrix.columns + 3);
  for (int j = 0; j < matrix.columns; ++j) {
    for (int i = 0; i < matrix.rows; ++i) result(j, i) = matrix(i, j);
  }
  return result;
}

/// C := alpha op(A) op(B) + beta C by the engine; the operand that `packParam` names is packed
/// first.
template <class T>
void Multiply(int packParam, int codeA, int codeB, const TestMatrix<T>& a, const TestMatrix<T>& b,
              TestMatrix<T>& c, T alpha, T beta) {
  const int m = c.rows;
  const int n = c.columns;
  // The steps of the sum are the rows of A as it is stored if it is transposed, and its columns
  // otherwise.
  const int k = IsTransposed(codeA) ? a.rows : a.columns;
  std::vector<T> packed(packParam == kPackedNone ? 0 : gemm_get_buffsize<T>(packParam, m, n, k));
  if (packParam == kPackedA) {
    // The sizes are those of op(A), m x k, and not those of the stored matrix; for B below they
    // are k x n.
    GemmPackWrapper(packParam, codeA, m, k, a.data.data(), a.ld, packed.data());
  } else if (packParam == kPackedB) {
    GemmPackWrapper(packParam, codeB, k, n, b.data.data(), b.ld, packed.data());
  }
  // Codes and leading dimensions are passed on unchanged for a packed operand, too; only the
  // pointer is another.
  GemmComputeWrapper(packParam, codeA, codeB, m, n, k,
                     packParam == kPackedA ? packed.data() : a.data.data(), a.ld,
                     packParam == kPackedB ? packed.data() : b.data.data(), b.ld, c.data.data(),
                     c.ld, alpha, beta);
}

/// A real number, or a complex one where there are such.
template <class T>
T Scalar(float re, float im) {
  if constexpr (kIsComplex<T>) {
    return T(re, im);
  } else {
    return static_cast<T>(re);
  }
}

// g++ 12 has no type information for half precision, so the tests are typed over a wrapper.
template <class T>
class Gemm : public testing::Test {};
using Elements = testing::Types<std::type_identity<Half>, std::type_identity<float>,
                                std::type_identity<double>, std::type_identity<std::complex<float>>,
                                std::type_identity<std::complex<double>>>;
TYPED_TEST_SUITE(Gemm, Elements);

// Small whole numbers make every sum exact, so the definition gives the expected bits.
TYPED_TEST(Gemm, IsTheProductOfTheOperandsInEveryForm) {
  using T = typename TypeParam::type;
  std::mt19937 random(1);
  const auto next = [&] { return random() % 2 == 0 ? 1.0f : -1.0f; };
  // Each size leaves a remainder: some rows and columns beyond whole tiles, and two steps beyond
  // the depth kKc.
  const int m = 2 * GemmTraits<T>::kMr + 5;
  const int n = 3 * GemmTraits<T>::kNr + 3;
  const int k = GemmTraits<T>::kKc + 2;
  TestMatrix<T> a(m, k, m + 2), b(k, n, k), before(m, n, m + 4);
  Fill(a, next);
  Fill(b, next);
  Fill(before, next);
  const TestMatrix<T> aTransposed = Transpose(a), bTransposed = Transpose(b);
  const T alpha = Scalar<T>(2, 1);
  const T beta = Scalar<T>(-3, 1);

  for (const int codeA : kCodes) {
    for (const int codeB : kCodes) {
      TestMatrix<T> expected = before;
      for (int j = 0; j < n; ++j) {
        for (int i = 0; i < m; ++i) {
          T sum(0);
          for (int p = 0; p < k; ++p) {
            // The untransposed matrices serve all forms, since aTransposed(p, i) is the same
            // number as a(i, p).
            sum += (IsConjugated(codeA) ? Conj(a(i, p)) : a(i, p)) *
                   (IsConjugated(codeB) ? Conj(b(p, j)) : b(p, j));
          }
          expected(i, j) = alpha * sum + beta * before(i, j);
        }
      }
      for (const int packParam : {kPackedNone, kPackedA, kPackedB}) {
        TestMatrix<T> c = before;
        Multiply(packParam, codeA, codeB, IsTransposed(codeA) ? aTransposed : a,
                 IsTransposed(codeB) ? bTransposed : b, c, alpha, beta);
        EXPECT_TRUE(HasSameBits(c, expected)) << codeA << ' ' << codeB << ' ' << packParam;
      }
    }
  }
}

TYPED_TEST(Gemm, GivesTheSameBitsWhateverTheThreadsThePackingAndTheMemory) {
  using T = typename TypeParam::type;
  std::mt19937 random(2);
  std::uniform_real_distribution<float> next(-1, 1);
  // Several blocks each way. Few processors calculate in half precision, which takes long
  // otherwise.
  constexpr bool isHalf = std::is_same_v<T, Half>;
  const int m = isHalf ? 251 : 491, n = isHalf ? 125 : 485, k = GemmTraits<T>::kKc + 3;
  TestMatrix<T> a(m, k, m), b(k, n, k), before(m, n, m);
  for (TestMatrix<T>* matrix : {&a, &b, &before}) Fill(*matrix, [&] { return next(random); });
  const TestMatrix<T> aTransposed = Transpose(a), bTransposed = Transpose(b);
  const T alpha = Scalar<T>(0.7f, -0.2f);
  const T beta = Scalar<T>(0.3f, 0.9f);

  TestMatrix<T> expected = before;
  {
    // Lives in a block of its own, so that this setting ends before the other numbers of threads
    // are tried.
    const probes::Threads one(1);
    Multiply(kPackedNone, kNoTrans, kNoTrans, a, b, expected, alpha, beta);

    // With every allocation refused, the product must come out the same, with a single message
    // about it.
    TestMatrix<T> c = before;
    probes::FailAllocationsFrom(1);
    Multiply(kPackedNone, kNoTrans, kNoTrans, a, b, c, alpha, beta);
    EXPECT_EQ(probes::StopFailing(), 1);
    EXPECT_TRUE(HasSameBits(c, expected));
    EXPECT_EQ(probes::TakeMessages(),
              std::vector<std::string>{"QLAPACK: Insufficient memory, stack will be used instead"});
  }
  for (const int threads : {1, 2, 7, 8}) {
    const probes::Threads scope(threads);
    for (const int packParam : {kPackedNone, kPackedA, kPackedB}) {
      TestMatrix<T> c = before;
      // Transposed matrices under kTrans make the same product as the plain ones above, so one
      // expected result covers that path as well.
      Multiply(packParam, kTrans, kTrans, aTransposed, bTransposed, c, alpha, beta);
      EXPECT_TRUE(HasSameBits(c, expected)) << threads << ' ' << packParam;
    }
  }
  const probes::Threads team(3);
  for (const int packParam : {kPackedNone, kPackedA, kPackedB}) {
    TestMatrix<T> c = before;
    // Drops the regions counted for the products above.
    probes::TakeRegions();
    probes::FailAllocationsFrom(1);
    Multiply(packParam, kNoTrans, kNoTrans, a, b, c, alpha, beta);
    EXPECT_GE(probes::StopFailing(), 1);
    EXPECT_EQ(probes::TakeRegions(), 1) << "the team works without memory, too";
    EXPECT_TRUE(HasSameBits(c, expected)) << packParam;
  }
  // Drops the messages about refused memory, which would otherwise reach the next test that looks
  // at them.
  probes::TakeMessages();
  EXPECT_EQ(probes::LiveBlocks(), 0);
}

TEST(GemmThreads, BeginAtThirtyTwoRowsAndColumns) {
  const probes::Threads scope(4);
  for (const auto& [m, n] : {std::pair{32, 32}, {31, 500}, {500, 31}}) {
    const TestMatrix<double> a = RandomMatrix<double>(m, 9, m), b = RandomMatrix<double>(9, n, 9);
    TestMatrix<double> c(m, n, m);
    probes::TakeRegions();
    Multiply(kPackedNone, kNoTrans, kNoTrans, a, b, c, 1.0, 0.0);
    // The comparison gives 1 for the first pair and 0 for the others. 31 x 500 is far larger than
    // 32 x 32 and still opens no region, so both sizes count, not their product.
    EXPECT_EQ(probes::TakeRegions(), m == n) << m << " x " << n;
  }
}

TYPED_TEST(Gemm, AsksOnceForTheSetOfComplexKernels) {
  using T = typename TypeParam::type;
  std::mt19937 random(3);
  std::uniform_real_distribution<float> next(-1, 1);
  // Large enough for a team, so that a question from each thread would show as more than one.
  const int n = 40;
  TestMatrix<T> a(n, n, n), expected(n, n, n);
  Fill(a, [&] { return next(random); });
  const probes::Threads scope(3);
  for (const int code : {kNoTrans, kConjTrans}) {
    Multiply(kPackedA, code, kConjTrans, a, a, expected, T(1), T(0));
    // Whatever the answer, the bits are the same. The 0 comes last, so the variable ends with its
    // initial value.
    for (const int option : {1, 7, 0}) {
      TestMatrix<T> c(n, n, n);
      cfmaOption = option;
      // Set back after the expected product, which has asked as well. The count then covers the
      // packing and the product together.
      questionsForCfma = 0;
      Multiply(kPackedA, code, kConjTrans, a, a, c, T(1), T(0));
      EXPECT_EQ(questionsForCfma, kIsComplex<T> ? 1 : 0);
      EXPECT_TRUE(HasSameBits(c, expected)) << option;
    }
  }
}

// A caller may pack B in parts of whole panels. A team packs it if it has more than 127 blocks.
TYPED_TEST(Gemm, PacksTheSameInPartsAndByATeam) {
  using T = typename TypeParam::type;
  std::mt19937 random(4);
  // Two panels, of nr and 3 columns, and 128 blocks: 127 of depth kc and one of 5 steps.
  const int nr = GemmRegisterBlockN<T>(), n = nr + 3, kc = GemmTraits<T>::kKc, k = 127 * kc + 5;
  TestMatrix<T> b(k, n, k), packed = b, parts = b;
  Fill(b, [&] { return static_cast<float>(random() % 1000); });
  const probes::Threads scope(3);
  probes::TakeRegions();
  GemmPackWrapper(kPackedB, kNoTrans, k, n, b.data.data(), k, packed.data.data());
  EXPECT_EQ(probes::TakeRegions(), 1);
  for (int p = 0; p < k; p += kc) {
    const int depth = std::min(kc, k - p);
    // The blocks before this one hold p steps of n elements each. Within the block, the second
    // panel follows the nr * depth elements of the first.
    T* const block = &parts.data[p * n];
    GemmPackWrapper(kPackedB, kNoTrans, depth, nr, &b(p, 0), k, block);
    GemmPackWrapper(kPackedB, kNoTrans, depth, n - nr, &b(p, nr), k, block + nr * depth);
  }
  EXPECT_TRUE(HasSameBits(packed, parts));
}

// Small products copy a transposed A to a place of fixed size.
TYPED_TEST(Gemm, GivesTheSameBitsForSmallProductsOfEverySize) {
  using T = typename TypeParam::type;
  std::mt19937 random(2);
  std::uniform_real_distribution<float> next(-1, 1);
  for (int m = 50; m < 160; m += 3) {
    TestMatrix<T> a(m, m, m), b(m, 9, m);
    Fill(a, [&] { return next(random); });
    Fill(b, [&] { return next(random); });
    // C starts at zero and beta is 1, so both ways add to the same values.
    TestMatrix<T> direct(m, 9, m, T(0)), packed = direct;
    Multiply(kPackedNone, kTrans, kNoTrans, a, b, direct, T(1), T(1));
    Multiply(kPackedA, kTrans, kNoTrans, a, b, packed, T(1), T(1));
    EXPECT_TRUE(HasSameBits(direct, packed)) << m;
  }
}

// Half a rounding unit is lost when it is added to 1, but not two of them that were added up
// before.
TYPED_TEST(Gemm, AddsUpBlocksOfFixedDepthByThemselves) {
  using T = typename TypeParam::type;
  using R = Real<T>;
  // Half the distance from 1 to the next number. 1 + half lies in the middle between the two and
  // is rounded to the even one, which is 1.
  const R half = static_cast<R>(std::is_same_v<R, double>  ? std::ldexp(1, -53)
                                : std::is_same_v<R, float> ? std::ldexp(1, -24)
                                                           : std::ldexp(1, -11));
  // Written out, not taken from the traits, because the depth decides the bits of a result.
  const int depth = std::is_same_v<T, Half>                                               ? 1024
                    : std::is_same_v<T, float> || std::is_same_v<T, std::complex<double>> ? 512
                                                                                          : 240;
  const auto sum = [&](int first) {
    const int k = depth + 2;
    std::vector<T> a(k), ones(k, T(1));
    a[0] = T(1);
    a[first] = a[first + 1] = T(half);
    T c(0);
    GemmComputeWrapper<T>(kPackedNone, kNoTrans, kNoTrans, 1, 1, k, a.data(), 1, ones.data(), k, &c,
                          1, T(1), T(0));
    return c;
  };
  // With first = depth - 1, the first block adds 1 + half = 1, the second holds the other half
  // alone, and that is lost as well. With first = depth, the second block adds up half + half by
  // itself, which is just enough to change the 1.
  EXPECT_EQ(sum(depth - 1), T(1));
  EXPECT_EQ(sum(depth), T(R(1) + 2 * half));
}

TYPED_TEST(Gemm, OnlyScalesCWhenThereIsNothingToAdd) {
  using T = typename TypeParam::type;
  const T nan = Scalar<T>(NAN, 1);
  const auto scaled = [](T c, int k, T alpha, T beta) {
    GemmComputeWrapper<T>(kPackedNone, kNoTrans, kNoTrans, 1, 1, k, nullptr, 1, nullptr, k, &c, 1,
                          alpha, beta);
    return c;
  };
  // A and B are NULL, so neither may be read, be it for k = 0 or for a zero alpha. A negative zero
  // counts as zero, too.
  for (const auto& [k, alpha] : {std::pair{0, T(1)}, std::pair{5, -T(0)}}) {
    EXPECT_EQ(scaled(T(3), k, alpha, T(2)), T(6));
    // NaN times zero would be NaN, so a zero beta has to overwrite C instead of multiplying it.
    EXPECT_EQ(scaled(nan, k, alpha, -T(0)), T(0));
    const T untouched = scaled(nan, k, alpha, T(1));
    EXPECT_TRUE(untouched != untouched);
  }
}

TEST(GemmBeta, IsRoundedInEveryProductAndKeepsInfinities) {
  using T = std::complex<double>;
  const auto scaled = [](T c, T beta) {
    GemmComputeWrapper<T>(kPackedNone, kNoTrans, kNoTrans, 1, 1, 0, nullptr, 1, nullptr, 0, &c, 1,
                          T(1), beta);
    return c;
  };
  const double t = 1 + std::ldexp(1, -27);
  // The real part is t t - t t. With both products rounded it is 0; a fused operation would keep
  // the 2^-54 that rounding t t to 1 + 2^-26 takes away.
  EXPECT_EQ(scaled({t, t}, {t, t}).real(), 0);
  // By the plain formula, 0 times infinity makes both parts NaN. The infinity has to survive in at
  // least one part.
  EXPECT_TRUE(std::isinf(std::abs(scaled({1, 0}, {INFINITY, INFINITY}))));
}

// Callers pack parts of an operand side by side, and keep packed operands in places of their own.
TEST(GemmPack, PutsEveryElementInItsPlace) {
  const auto packed = [](int packParam, const TestMatrix<double>& x) {
    std::vector<double> result(x.data.size());
    GemmPackWrapper(packParam, kNoTrans, x.rows, x.columns, x.data.data(), x.ld, result.data());
    return result;
  };
  // Each element is its own index in memory, so a wrong place shows as a wrong number.
  const auto numbered = [](int rows, int cols) {
    TestMatrix<double> x(rows, cols, rows);
    for (std::size_t i = 0; i < x.data.size(); ++i) x.data[i] = i;
    return x;
  };
  const TestMatrix<double> a = numbered(500, 300);
  // The first 240 columns of all 500 rows take 120000 elements. In the next block of 60 columns,
  // the 232 rows before this one take 13920 more.
  EXPECT_EQ(packed(kPackedA, a)[133920], a(232, 240));
  const TestMatrix<double> b = numbered(10, 6145);
  // 6144 columns of 10 elements lie before it.
  EXPECT_EQ(packed(kPackedB, b)[61440], b(0, 6144));

  const TestMatrix<double> x = numbered(21, 100);
  std::vector<double> parts(x.data.size());
  GemmPackWrapper(kPackedA, kNoTrans, 16, 100, x.data.data(), 21, parts.data());
  // The first part has 16 rows of 100 elements, so the second begins at 1600.
  GemmPackWrapper(kPackedA, kNoTrans, 5, 100, x.data.data() + 16, 21, parts.data() + 1600);
  EXPECT_EQ(parts, packed(kPackedA, x));
}

// A packed B is cut at column 6144, here in the middle of the last thread's part.
TEST(GemmPack, ServesThreadsWhosePartsCrossItsPieces) {
  // 33 rows are enough for a team, and k goes two steps beyond one block.
  const int m = 33, n = 7000, k = GemmTraits<double>::kKc + 2;
  const TestMatrix<double> a = RandomMatrix<double>(m, k, m), b = RandomMatrix<double>(k, n, k);
  TestMatrix<double> expected(m, n, m), c = expected;
  const probes::Threads scope(3);
  Multiply(kPackedNone, kNoTrans, kNoTrans, a, b, expected, 1.0, 0.0);
  Multiply(kPackedB, kNoTrans, kNoTrans, a, b, c, 1.0, 0.0);
  EXPECT_TRUE(HasSameBits(c, expected));
}

TEST(GemmArguments, ReportTheFirstFault) {
  // The matrices are NULL, so a call that goes on is noticed.
  struct {
    // The last column is the place of the reported argument, 0 for none. Where a row has several
    // faults, the first in the order of the arguments counts: k = -1 with lda = 0 gives 5. An
    // unknown pack parameter, as the 9, doesn't hide a wrong m. In the last row, leading
    // dimensions of 0 pass because the matrices have no rows.
    int packParam, transA, transB, m, n, k, lda, ldb, ldc, position;
  } const computations[] = {
      {2, 110, 115, -1, 1, 1, 1, 1, 1, 1},    {2, 111, 115, -1, 1, 1, 1, 1, 1, 2},
      {9, 111, 111, -1, -1, 1, 1, 1, 1, 3},   {2, 111, 111, 1, -1, -1, 1, 1, 1, 4},
      {2, 111, 111, 1, 1, -1, 0, 1, 1, 5},    {2, 111, 111, 20, 1, 10, 19, 9, 20, 8},
      {0, 113, 111, 10, 1, 20, 19, 20, 9, 8}, {2, 111, 111, 1, 1, 7, 1, 6, 0, 10},
      {1, 114, 112, 1, 7, 3, 1, 6, 1, 10},    {2, 111, 111, 5, 0, 1, 5, 1, 4, 13},
      {2, 111, 111, 0, 5, 0, 0, 0, 0, 0},
  };
  for (const auto& call : computations) {
    GemmComputeWrapper<double>(call.packParam, call.transA, call.transB, call.m, call.n, call.k,
                               nullptr, call.lda, nullptr, call.ldb, nullptr, call.ldc, 1, 0);
    // Taken after each call, so that a report can't be counted for the next one.
    const auto reports = probes::TakeReports();
    EXPECT_EQ(reports.empty() ? 0 : reports[0].code, call.position);
  }

  struct {
    // Rows are checked before columns. They are m and k for A, which gives 3 and 5, but k and n
    // for B, which gives 5 and 4. The leading dimension is reported as 8 for both operands and
    // must be at least 1 even without rows; for a transposed matrix it is held against cols, as in
    // 6 < 7.
    int packParam, transCode, rows, cols, ld, position;
  } const packings[] = {
      {1, 115, -1, 1, 1, 1},  {0, 111, -1, -1, 1, 3}, {0, 111, 1, -1, 1, 5}, {1, 111, -1, -1, 1, 5},
      {1, 111, 1, -1, 1, 4},  {0, 111, 0, 5, 0, 8},   {1, 111, 7, 3, 6, 8},  {0, 112, 3, 7, 6, 8},
      {7, 111, -5, -5, 0, 8}, {0, 111, 0, 5, 1, 0},   {1, 111, 5, 0, 5, 0},
  };
  for (const auto& call : packings) {
    GemmPackWrapper<double>(call.packParam, call.transCode, call.rows, call.cols, nullptr, call.ld,
                            nullptr);
    const auto reports = probes::TakeReports();
    EXPECT_EQ(reports.empty() ? 0 : reports[0].code, call.position);
  }
  EXPECT_TRUE(probes::TakeMessages().empty());
}

TEST(GemmArguments, TellOfAnUnknownPackParameter) {
  // The matrices are NULL here as well, so the calls must end with the message and without a look
  // at them.
  GemmComputeWrapper<double>(3, kNoTrans, kNoTrans, 1, 1, 1, nullptr, 1, nullptr, 1, nullptr, 1, 1,
                             0);
  GemmPackWrapper<double>(2, kNoTrans, 1, 1, nullptr, 1, nullptr);
  EXPECT_EQ(gemm_get_buffsize<double>(2, 9, 3, 5), 0);
  EXPECT_EQ(
      probes::TakeMessages(),
      (std::vector<std::string>{"BLAS: Invalid OrvGemmPackParam", "BLAS: Invalid OrvGemmPackParam",
                                "BLAS: Invalid pack param in gemm_get_buffsize"}));
  EXPECT_TRUE(probes::TakeReports().empty());
}

TYPED_TEST(Gemm, ReportsUnderTheNameOfItsBlasRoutine) {
  using T = typename TypeParam::type;
  GemmPackWrapper<T>(kPackedA, 0, 1, 1, nullptr, 1, nullptr);
  // Six characters, with a blank at the end.
  const std::string name = {ElementTraits<T>::kLetter, 'G', 'E', 'M', 'M', ' '};
  EXPECT_EQ(probes::TakeReports(), (std::vector<probes::Report>{{name, 1}}));
}

TEST(GemmSizes, CountInSixtyFourBits) {
  // 50000 * 50000 is beyond the largest int of 32 bits, 2147483647. The size for A is m k,
  // whatever n is; that for B is n k = 3 * 5, without padding.
  EXPECT_EQ(gemm_get_buffsize<double>(kPackedA, 50000, 7, 50000), 2500000000);
  EXPECT_EQ(gemm_get_buffsize<double>(kPackedB, 9, 3, 5), 15);
}

}  // namespace
