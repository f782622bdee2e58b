/*
 * Checks the exported routines that form Q or apply it, for QR, QL, LQ and RQ factorizations,
 * against their Netlib counterparts. A family number from 0 to 3 picks the routine from each
 * table. Reflectors makes the input with an unblocked factorization; FormCase computes the
 * expected matrix once when it is built, ApplyCase anew in each Check, and both compare within
 * kRounding. Later tests run such cases with failing allocations, inside parallel regions and on
 * several thread counts, and then look at workspace queries and reports of bad arguments.
 */
#include <gtest/gtest.h>

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "frame/reference.h"
#include "householder/plain_elements.h"
#include "householder/wide_panels.h"
#include "lapack/orthogonal/orthogonal.h"
#include "qlapack.h"
#include "support/matrices.h"
#include "support/reports.h"
#include "support/settings.h"

namespace qlapack {

namespace fortran {

template <class T>
using QrCall = void(const int*, const int*, T*, const int*, T*, T*, int*);
QLAPACK_FORTRAN_ALIKE(geqr2, QrCall)
QLAPACK_FORTRAN_ALIKE(geql2, QrCall)
QLAPACK_FORTRAN_ALIKE(gelq2, QrCall)
QLAPACK_FORTRAN_ALIKE(gerq2, QrCall)

}  // namespace fortran

namespace {

template <class T>
class Orthogonal : public testing::Test {};
TYPED_TEST_SUITE(Orthogonal, Precisions);

constexpr double kRounding = 100;

// Has no lengths for the two character arguments, as C callers don't pass them; kApplyReference
// takes them as two more arguments at the end.
template <class T>
using ApplyCall = void(const char*, const char*, const int*, const int*, const int*, const T*,
                       const int*, const T*, T*, const int*, T*, const int*, int*);

// The exported routines as a C program sees them: QR, QL, LQ, RQ.
constexpr const char* kNames[] = {"QR", "QL", "LQ", "RQ"};
// This and the tables below must keep the order of kNames, since one family number indexes them
// together.
template <class T>
constexpr fortran::QrCall<T>* kFactor[] = {fortran::geqr2<T>, fortran::geql2<T>, fortran::gelq2<T>,
                                           fortran::gerq2<T>};
template <class T>
constexpr fortran::OrgqrCall<T>* kForm[] = {PerPrecision<T>(sorgqr_, dorgqr_, cungqr_, zungqr_),
                                            PerPrecision<T>(sorgql_, dorgql_, cungql_, zungql_),
                                            PerPrecision<T>(sorglq_, dorglq_, cunglq_, zunglq_),
                                            PerPrecision<T>(sorgrq_, dorgrq_, cungrq_, zungrq_)};
template <class T>
constexpr fortran::OrgqrCall<T>* kFormReference[] = {
    fortran::orgqr_netlib<T>, fortran::orgql_netlib<T>, fortran::orglq_netlib<T>,
    fortran::orgrq_netlib<T>};
template <class T>
constexpr ApplyCall<T>* kApply[] = {PerPrecision<T>(sormqr_, dormqr_, cunmqr_, zunmqr_),
                                    PerPrecision<T>(sormql_, dormql_, cunmql_, zunmql_),
                                    PerPrecision<T>(sormlq_, dormlq_, cunmlq_, zunmlq_),
                                    PerPrecision<T>(sormrq_, dormrq_, cunmrq_, zunmrq_)};
template <class T>
constexpr fortran::OrmqrCall<T>* kApplyReference[] = {
    fortran::ormqr_netlib<T>, fortran::ormql_netlib<T>, fortran::ormlq_netlib<T>,
    fortran::ormrq_netlib<T>};

// 2 and 3 are LQ and RQ. The other split, family % 2 == 1, gives the backward ones, QL and RQ.
bool IsRow(int family) { return family >= 2; }

/// k reflectors of order `length`, as a factorization leaves them. Those of a row factorization lie
/// in rows, without gaps where their order is odd.
template <class T>
struct Reflectors {
  // A row family gets a k x length matrix: k = 40 and length = 50 give a leading dimension of 42,
  // k = 3 and length = 5 one of 3. The element beyond k gives tau memory even when there are no
  // reflectors.
  Reflectors(int family, int length, int k)
      : a(IsRow(family) ? RandomMatrix<T>(k, length, length % 2 == 0 ? k + 2 : k)
                        : RandomMatrix<T>(length, k, length + 3)),
        tau(k + 1) {
    // The installed BLAS reads on after the last element of a strided vector, here of a row.
    a.data.reserve(a.data.size() + a.ld);
    std::vector<T> work(std::max({length, k, 1}));
    int info = 0;
    kFactor<T>[family](&a.rows, &a.columns, a.data.data(), &a.ld, tau.data(), work.data(), &info);
  }

  TestMatrix<T> a;
  std::vector<T> tau;
};

// ---- forming ---------------------------------------------------------------------------------

struct Shape {
  // Q has `length` rows and `columns` columns, the other way round for a row family; reflectors <=
  // columns <= length must hold.
  int length, columns, reflectors;
};

/// The reflectors where ?ORGxx expects them, in a matrix with room for all of Q.
template <class T>
struct FormCase {
  FormCase(int family, const Shape& shape)
      : family(family), k(shape.reflectors), reflectors(family, shape.length, k) {
    const auto& [length, columns, count] = shape;
    const bool isRow = IsRow(family);
    // A single row lies without gaps, like a column.
    start = isRow ? RandomMatrix<T>(columns, length, columns == 1 ? 1 : columns + 1)
                  : RandomMatrix<T>(length, columns, length + 1);
    // With 80 columns and 70 reflectors, those of QL and RQ go into columns or rows 10 to 79. What
    // they don't cover stays random, and the routine has to overwrite it.
    const int skipped = family % 2 == 0 ? 0 : columns - k;  // the backward ones stand last
    for (int j = 0; j < reflectors.a.columns; ++j) {
      for (int i = 0; i < reflectors.a.rows; ++i) {
        start(i + (isRow ? skipped : 0), j + (isRow ? 0 : skipped)) = reflectors.a(i, j);
      }
    }
    expected = start;
    // Done here once, so that Check doesn't call the reference when it runs with failing
    // allocations or on several threads at a time.
    Run(kFormReference<T>[family], expected, 32 * columns);
  }

  /// Returns WORK(1).
  T Run(fortran::OrgqrCall<T>* form, TestMatrix<T>& q, int lwork) const {
    // An lwork of -1 is a query, which still needs one element for its answer.
    std::vector<T> work(std::max(1, lwork));
    int info = 99;
    form(&q.rows, &q.columns, &k, q.data.data(), &q.ld, reflectors.tau.data(), work.data(), &lwork,
         &info);
    EXPECT_EQ(info, 0);
    return work[0];
  }

  void Check() const {
    TestMatrix<T> q = start;
    // The least LWORK that LAPACK allows, one element for each column or, in a row family, each
    // row.
    Run(kForm<T>[family], q, std::max(1, IsRow(family) ? q.rows : q.columns));
    EXPECT_LE(Difference(q.data, expected.data), kRounding)
        << kNames[family] << ' ' << q.rows << " x " << q.columns << ", " << k << " reflectors";
  }

  int family, k;
  Reflectors<T> reflectors;
  TestMatrix<T> start{0, 0, 1}, expected{0, 0, 1};
};

TYPED_TEST(Orthogonal, FormsTheReferenceMatrix) {
  for (int family = 0; family < 4; ++family) {
    const FormCase<TypeParam> small(family, {90, 80, 70});
    ForEachSetting([&] { small.Check(); });

    // Sizes run from a single element to tall and square matrices. Without reflectors, as in {80,
    // 70, 0}, Q consists of columns or rows of the identity matrix.
    for (const Shape& shape : {Shape{1, 1, 1},
                               {3, 3, 3},
                               {4, 3, 2},
                               {9, 4, 2},
                               {40, 30, 30},
                               {50, 1, 1},
                               {60, 7, 3},
                               {80, 70, 0},
                               {100, 2, 1},
                               {131, 131, 131},
                               {170, 120, 1},
                               {200, 150, 150},
                               {260, 260, 260},
                               {340, 40, 25},
                               {340, 40, 40},
                               {3000, 9, 9}}) {
      const FormCase<TypeParam> example(family, shape);
      for (const int threads : {1, 4}) {
        const probes::Threads scope(threads, ThreadPolicyAll);
        example.Check();
      }
    }
  }
}

/// How far some columns of a square Q are from orthonormal, in units of rounding.
template <class T>
double DistanceFromOrthonormal(const TestMatrix<T>& q) {
  // Sums of double numbers are exact enough in long ones, and those of single ones in double ones.
  using Long = std::conditional_t<sizeof(Real<T>) == 4, double, long double>;
  constexpr int kStep = 37;
  double sum = 0;
  for (int j = kStep / 2; j < q.columns; j += kStep) {
    for (int i = 0; i < q.columns; ++i) {
      // The -1 takes away the identity matrix; the loop adds the product of column i, conjugated,
      // with column j: (a - bi)(c + di) = ac + bd + (ad - bc)i.
      Long real = i == j ? -1 : 0, imaginary = 0;
      for (int l = 0; l < q.rows; ++l) {
        const Long a = std::real(q(l, i)), b = std::imag(q(l, i));
        const Long c = std::real(q(l, j)), d = std::imag(q(l, j));
        real += a * c + b * d;
        imaginary += a * d - b * c;
      }
      sum += real * real + imaginary * imaginary;
    }
  }
  return std::sqrt(sum * kStep) / std::numeric_limits<Real<T>>::epsilon();
}

/// Each of many reflectors rounds what it changes: that must not add up. The reference has 94
/// to 99.
TYPED_TEST(Orthogonal, StaysOrthogonalAfterManyReflectors) {
  using T = TypeParam;
  constexpr int n = 400;
  TestMatrix<T> q = RandomMatrix<T>(n, n, n);
  std::vector<T> tau(n), work(n);
  int info = 99;
  PerPrecision<T>(sgeqrf_, dgeqrf_, cgeqrf_, zgeqrf_)(&n, &n, q.data.data(), &n, tau.data(),
                                                      work.data(), &n, &info);
  kForm<T>[0](&n, &n, &n, q.data.data(), &n, tau.data(), work.data(), &n, &info);
  // Over 400 x 400 elements, a norm of 105 is about 105 / 400 = 0.26 epsilon for each.
  EXPECT_LE(DistanceFromOrthonormal(q), 105);
}

TYPED_TEST(Orthogonal, FormsTheSameBitsInEveryRun) {
  const probes::Threads scope(4, ThreadPolicyAll);
  for (const Shape& shape : {Shape{260, 230, 200}, {900, 100, 80}, {900, 7, 5}}) {
    const FormCase<TypeParam> example(0, shape);
    TestMatrix<TypeParam> first = example.start;
    example.Run(kForm<TypeParam>[0], first, shape.columns);
    for (int run = 0; run < 5; ++run) {
      TestMatrix<TypeParam> q = example.start;
      example.Run(kForm<TypeParam>[0], q, shape.columns);
      // Bits are compared, without a tolerance: neither which thread takes a part nor when it
      // finishes may change how sums are rounded.
      EXPECT_TRUE(HasSameBits(q, first)) << shape.length << " x " << shape.columns;
    }
  }
}

/// Column j is made of the reflectors up to j, as counted from where the longest one is.
TYPED_TEST(Orthogonal, KeepsColumnsCleanBeforeAReflectorOfNaN) {
  const TypeParam nan = std::numeric_limits<Real<TypeParam>>::quiet_NaN();
  for (int family = 0; family < 4; ++family) {
    // Shows any family as forward columns: the rows of LQ and RQ through the adjoint, the backward
    // order of QL and RQ reversed. The checks below then need one set of indices.
    const auto columnsOf = [family](TestMatrix<TypeParam>& q) {
      const View<TypeParam> stored = {q.data.data(), q.rows, q.columns, q.ld};
      return PlainElements<TypeParam>(IsRow(family) ? stored.Adjoint() : stored, family % 2 == 1);
    };
    struct Shape {
      int length, k, threads;
    };
    for (const auto& [length, k, threads] :
         {Shape{5, 4, 4}, {60, 50, 1}, {60, 50, 4}, {500, 40, 4}, {900, 4, 4}, {900, 230, 4}}) {
      const probes::Threads scope(threads, ThreadPolicyAll);
      for (const bool isInTau : {false, true}) {
        SCOPED_TRACE(testing::Message() << kNames[family] << ' ' << length << " x " << k
                                        << (isInTau ? ", NaN in TAU" : ", NaN in V"));
        // The constructor computes the expected matrix before the NaN is put in, so that one stays
        // free of it.
        FormCase<TypeParam> example(family, {length, k, k});
        const int bad = k / 2;
        // TAU isn't seen through columnsOf, so a backward family needs its index turned round: for
        // k = 50, bad is 25 and the element is tau[24]. In V the NaN goes to the end of the same
        // reflector.
        TypeParam& tau = example.reflectors.tau[family % 2 == 0 ? bad : k - 1 - bad];
        (isInTau ? tau : columnsOf(example.start)(length - 1, bad)) = nan;
        TestMatrix<TypeParam> q = example.start;
        example.Run(kForm<TypeParam>[family], q, k);
        const auto found = columnsOf(q), expected = columnsOf(example.expected);
        std::vector<TypeParam> clean, right;
        // Columns before the bad one don't contain it. Working on them together with others, in a
        // panel, must not let the NaN in, not even as 0 * NaN.
        for (int j = 0; j < bad; ++j) {
          for (int i = 0; i < length; ++i) {
            clean.push_back(found(i, j)), right.push_back(expected(i, j));
          }
        }
        EXPECT_LE(Difference(clean, right), kRounding);
        for (int j = bad; j < k; ++j) EXPECT_TRUE(std::isnan(std::abs(found(length - 1, j)))) << j;
      }
    }
  }
}

/// The same piece of memory stands for all of a column that no machine here has room for.
TEST(OrthogonalMatrices, FormsTheLongestColumn) {
  constexpr int kLength = std::numeric_limits<int>::max();
  // The length is 2^31 - 1; one element more makes 2^33 bytes, a whole number of pieces, 8192.
  constexpr std::int64_t kPiece = 1 << 20, kBytes = (std::int64_t{kLength} + 1) * sizeof(float);
  const int file = memfd_create("column", 0);
  ASSERT_EQ(ftruncate(file, kPiece), 0);
  // Reserves the addresses first, so that MAP_FIXED below replaces nothing but this range.
  void* const place = mmap(nullptr, kBytes, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  ASSERT_NE(place, MAP_FAILED);
  auto* const column = static_cast<char*>(place);
  for (std::int64_t i = 0; i < kBytes; i += kPiece) {
    // MAP_SHARED makes each piece show the same pages of the file; private ones would be copied
    // when written and need the 8 GiB after all.
    ASSERT_NE(mmap(column + i, kPiece, PROT_READ | PROT_WRITE,
                   MAP_SHARED | MAP_FIXED | MAP_POPULATE, file, 0),
              MAP_FAILED);
  }
  const int one = 1, none = 0;
  int info = 99;
  float work = 0, tau = 0;
  auto* const q = static_cast<float*>(place);
  // Without reflectors Q is the first column of the identity matrix. Element 1 shares its memory
  // with 262145 and others that have to be 0 as well, while element 0, the 1, shares its own with
  // zeros and so isn't checked.
  q[1] = 7;
  sorgqr_(&kLength, &one, &none, q, &kLength, &tau, &work, &one, &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(q[1], 0);
  munmap(place, kBytes);
  close(file);
}

// ---- applying --------------------------------------------------------------------------------

template <class T>
struct ApplyCase {
  // `lines` is the number of columns of C when Q stands on the left and of rows when it stands on
  // the right; `order` is the other dimension.
  ApplyCase(int family, int order, int k, int lines)
      : family(family), k(k), lines(lines), reflectors(family, order, k) {}

  // Called by Apply and again by Expected, so RandomMatrix must return equal values for equal
  // sizes.
  TestMatrix<T> Start(char side) const {
    const int order = IsRow(family) ? reflectors.a.columns : reflectors.a.rows;
    return side == 'L' ? RandomMatrix<T>(order, lines, order + 2)
                       : RandomMatrix<T>(lines, order, lines + 2);
  }

  TestMatrix<T> Apply(char side, char trans) const {
    TestMatrix<T> c = Start(side);
    const int lwork = lines;
    std::vector<T> work(lwork);
    int info = 99;
    kApply<T>[family](&side, &trans, &c.rows, &c.columns, &k, reflectors.a.data.data(),
                      &reflectors.a.ld, reflectors.tau.data(), c.data.data(), &c.ld, work.data(),
                      &lwork, &info);
    EXPECT_EQ(info, 0);
    return c;
  }

  TestMatrix<T> Expected(char side, char trans) const {
    TestMatrix<T> c = Start(side);
    // Room for blocks of 64 reflectors: 64 * 65 for their triangular factors and 64 for each line,
    // so 4160 + 2560 = 6720 for 40 lines.
    const int lwork = 64 * 65 + 64 * lines;
    std::vector<T> work(lwork);
    int info = 99;
#pragma omp critical(reference)
    // One thread at a time, as Check also runs inside parallel regions. The two 1s at the end are
    // the lengths of side and trans.
    kApplyReference<T>[family](&side, &trans, &c.rows, &c.columns, &k, reflectors.a.data.data(),
                               &reflectors.a.ld, reflectors.tau.data(), c.data.data(), &c.ld,
                               work.data(), &lwork, &info, 1, 1);
    return c;
  }

  void Check() const {
    for (const char side : {'L', 'R'}) {
      for (const char trans : {'N', kIsComplex<T> ? 'C' : 'T'}) {
        EXPECT_LE(Difference(Apply(side, trans).data, Expected(side, trans).data), kRounding)
            << kNames[family] << ", side " << side << ", trans " << trans << ", " << lines
            << " lines";
      }
    }
  }

  int family, k, lines;
  Reflectors<T> reflectors;
};

TYPED_TEST(Orthogonal, AppliesAsTheReference) {
  struct Shape {
    int order, reflectors, lines;
  };
  for (int family = 0; family < 4; ++family) {
    for (const auto& [order, reflectors, lines] : {Shape{1, 1, 1},
                                                   {5, 3, 4},
                                                   {5, 3, 7},
                                                   {3, 2, 3000},
                                                   {60, 3, 40},
                                                   {301, 2, 1},
                                                   {301, 3, 2},
                                                   {2501, 1, 2},
                                                   {120, 100, 1},
                                                   {120, 100, 33},
                                                   {120, 100, 300},
                                                   {340, 70, 40},
                                                   {5000, 20, 9}}) {
      const ApplyCase<TypeParam> example(family, order, reflectors, lines);
      for (const int threads : {1, 4}) {
        const probes::Threads scope(threads, ThreadPolicyAll);
        example.Check();
      }
    }
  }
}

/// Panels are wide for lines that outgrow the caches. Others have to give the same.
TEST(OrthogonalMatrices, AppliesWidePanelsToLongLines) {
  constexpr int kWide = WidePanels<double>::kWidth, k = kWide + 8, length = 8000;
  ASSERT_TRUE(WidePanels<double>::AreFor(length));
  const TestMatrix<double> v = RandomMatrix<double>(length, k, length);
  // I - tau v v^T is a reflection where tau = 2 / |v|^2, and 6 / length fits elements whose
  // squares average 1/3. Near that, applying them hardly changes the size of the lines, and
  // rounding errors don't grow.
  const std::vector<double> tau(k, 6.0 / length);  // nearly reflections
  const auto applied = [&](int width) {
    TestMatrix<double> c = RandomMatrix<double>(length, 20, length);
    const View<double> lines = {c.data.data(), c.rows, c.columns, c.ld};
    EXPECT_TRUE(
        ApplyQ<double>({v.data.data(), length, k, length}, tau.data(), lines, {2, width, 2}));
    return c.data;
  };
  EXPECT_LE(Difference(applied(kWide), applied(32)), kRounding);
}

// ---- circumstances ---------------------------------------------------------------------------

TYPED_TEST(Orthogonal, WorksWhenMemoryIsShortAndInsideParallelRegions) {
  const FormCase<TypeParam> forming(2, {130, 100, 100});
  const ApplyCase<TypeParam> applying(1, 90, 70, 40);
  const probes::Threads scope(3, ThreadPolicyAll);
  TestMatrix<TypeParam> q = forming.start;
  const auto form = kForm<TypeParam>[forming.family];
  const TypeParam told = forming.Run(form, q, -1);
  // The query's answer must come back in WORK(1) even from a call that got only the least
  // workspace and lacks memory. q is set back first, since each run overwrites the reflectors in
  // it.
  WithEachAllocationFailing([&] { EXPECT_EQ(forming.Run(form, q = forming.start, 100), told); });
  WithEachAllocationFailing([&] { forming.Check(); });
  WithEachAllocationFailing([&] { applying.Check(); });
  InsideParallelRegions([&] {
    forming.Check();
    applying.Check();
  });
}

// Threads share long lines by rows. A single one takes short lines as one panel: at one of these
// orders it is too large for the stack.
TYPED_TEST(Orthogonal, WorksByRowsAndByOnePanelWhenMemoryIsShort) {
  const FormCase<TypeParam> tall(0, {3000, 9, 9});
  const probes::Threads team(3, ThreadPolicyAll);
  WithEachAllocationFailing([&] { tall.Check(); });

  const probes::Threads one(1);
  for (const int n : {100, 140, 200}) {
    const FormCase<TypeParam> forming(0, {n, n, n});
    const ApplyCase<TypeParam> applying(0, n, n, 70);
    probes::FailAllocationsFrom(1);
    forming.Check();
    applying.Check();
    probes::StopFailing();
  }
}

TYPED_TEST(Orthogonal, SmallCallsStayOnTheirThreadAndAllocateNothing) {
  for (int family = 0; family < 4; ++family) {
    const FormCase<TypeParam> forming(family, {50, 40, 40});
    const ApplyCase<TypeParam> applying(family, 50, 40, 30);
    // Four threads are on offer, so staying on one is the routine's choice.
    const probes::Threads scope(4);
    TestMatrix<TypeParam> q = forming.start;
    probes::TakeRegions();
    probes::FailAllocationsFrom(1);
    forming.Run(kForm<TypeParam>[family], q, 50);
    for (const char side : {'L', 'R'}) applying.Apply(side, 'N');
    EXPECT_EQ(probes::StopFailing(), 0) << kNames[family];
    EXPECT_EQ(probes::TakeRegions(), 0) << kNames[family];
  }
}

// ---- workspace -------------------------------------------------------------------------------

TEST(OrthogonalMatrices, TellsTheWorkspace) {
  const probes::Threads scope(4, ThreadPolicyAll);
  const int n = 1000, query = -1;
  double work = 0;
  int info = 99;
  // Null stands for the matrix and TAU: a query has to answer from the sizes and settings alone.
  // Its numbers may depend on the thread count, so that is fixed above.
  dorgqr_(&n, &n, &n, nullptr, &n, nullptr, &work, &query, &info);
  EXPECT_EQ(work, 187392);
  dormqr_("L", "N", &n, &n, &n, nullptr, &n, nullptr, nullptr, &n, &work, &query, &info);
  EXPECT_EQ(work, 2129152);
  EXPECT_EQ(info, 0);
}

TYPED_TEST(Orthogonal, AsksForWhatSuffices) {
  using T = TypeParam;
  const probes::Threads scope(4);
  struct Shape {
    int order, lines, k;
  };
  constexpr int kMost = 70, query = -1;
  // With TAU = 0 a reflector is the identity whatever its vector holds, so it doesn't matter that
  // forming overwrites `a` between the calls.
  std::vector<T> a(kMost * kMost), tau(kMost), c(kMost * kMost, T(7));
  for (int family = 0; family < 4; ++family) {
    for (const auto& [order, lines, k] :
         {Shape{0, 0, 0}, {5, 0, 0}, {0, 5, 0}, {5, 0, 3}, {70, 4, 0}, {4, 70, 0}, {9, 9, 9}}) {
      SCOPED_TRACE(testing::Message() << kNames[family] << ", order " << order << ", " << lines
                                      << " lines, " << k << " reflectors");
      // The query, then the call with what it told.
      const auto check = [&](const auto& call) {
        T answer = 0;
        int info = 99;
        call(&answer, &query, &info);
        EXPECT_EQ(info, 0);
        const int told = std::real(answer);
        // At least 1 even when nothing is to be done, as in {0, 0, 0}, because the answer itself
        // needs an element.
        ASSERT_GE(told, 1);
        std::vector<T> work(told);
        // Gets exactly the number told and has to put the same answer into WORK(1).
        call(work.data(), &told, &info);
        EXPECT_EQ(info, 0);
        EXPECT_EQ(work[0], answer);
      };
      for (const char side : {'L', 'R'}) {
        const int m = side == 'L' ? order : lines, n = side == 'L' ? lines : order;
        check([&](T* work, const int* lwork, int* info) {
          kApply<T>[family](&side, "N", &m, &n, &k, a.data(), &kMost, tau.data(), c.data(), &kMost,
                            work, lwork, info);
        });
      }
      // Q can't have more columns than its length or fewer than reflectors: {4, 70, 0} and {5, 0,
      // 3} are for applying alone.
      if (lines > order || k > lines) continue;
      const int m = IsRow(family) ? lines : order, n = IsRow(family) ? order : lines;
      check([&](T* work, const int* lwork, int* info) {
        kForm<T>[family](&m, &n, &k, a.data(), &kMost, tau.data(), work, lwork, info);
      });
    }
  }
  // With TAU = 0 and without reflectors, nothing has changed.
  EXPECT_EQ(c, std::vector<T>(c.size(), T(7)));
}

TYPED_TEST(Orthogonal, ReportsBadArguments) {
  using T = TypeParam;
  const std::string prefix = kIsComplex<T> ? "UN" : "OR";
  T a[64] = {}, tau[8] = {}, c[64] = {}, work[64] = {};
  for (int family = 0; family < 4; ++family) {
    // `bad` is the position of the argument to be reported, counted from 1: K is 3, LDA 5, TAU 6
    // and LWORK 8.
    const auto form = [&](int m, int n, int k, int lda, const T* taus, int lwork, int bad) {
      ExpectReport<T>(
          (prefix + "G" + kNames[family]).c_str(), bad, taus == nullptr,
          [&](int* info) { kForm<T>[family](&m, &n, &k, a, &lda, taus, work, &lwork, info); });
    };
    const int m = IsRow(family) ? 4 : 8, n = IsRow(family) ? 8 : 4;
    form(-1, n, 2, 8, tau, 8, 1);
    form(n, m, 2, 8, tau, 8, 2);
    form(m, n, 5, 8, tau, 8, 3);
    form(m, n, 5, m - 1, tau, 8, 5);  // the later fault counts
    form(m, n, 4, 8, tau, 3, 8);
    form(m, n, 4, 8, nullptr, 8, 6);

    const auto apply = [&](const char* side, const char* trans, int k, int lda, int ldc, int lwork,
                           int bad) {
      ExpectReport<T>((prefix + "M" + kNames[family]).c_str(), bad, false, [&](int* info) {
        const int rows = 8, columns = 5;
        kApply<T>[family](side, trans, &rows, &columns, &k, a, &lda, tau, c, &ldc, work, &lwork,
                          info);
      });
    };
    apply("X", "N", 2, 8, 8, 8, 1);
    apply("L", kIsComplex<T> ? "T" : "C", 2, 8, 8, 8, 2);
    // From the right, the order of Q is the 5 columns of C, so 6 reflectors are too many.
    apply("R", "N", 6, 8, 8, 8, 5);
    // Below what either kind needs: 8 for reflectors in columns, 4 for those in rows.
    apply("L", "N", 4, 3, 8, 8, 7);
    apply("L", "N", 2, 8, 7, 8, 10);
    // From the right, LWORK has to be at least the 8 rows; 7 would do from the left, where the 5
    // columns count.
    apply("R", "N", 2, 8, 8, 7, 12);
  }
}

}  // namespace
}  // namespace qlapack
