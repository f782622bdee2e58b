// Panels with T, and products of reflectors, against the reference routines.
#include <gtest/gtest.h>

#include <limits>

#include "frame/lapack.h"
#include "householder/block_reflector.h"
#include "householder/panel.h"
#include "householder/reflector_panels.h"
#include "support/blas.h"
#include "support/matrices.h"
#include "support/settings.h"
#include "support/threads.h"
#include "teams/geqrt_team.h"
#include "threads/one_region.h"

namespace qlapack {
namespace fortran {

// clang-format off
template <class T> using Geqr2Call = void(const int*, const int*, T*, const int*, T*, T*, int*);
// The two Length arguments at the end are the hidden lengths that Fortran calls append for
// character arguments, here DIRECT and STOREV. geqr2 takes no characters and so has none.
template <class T> using LarftCall = void(const char*, const char*, const int*, const int*, const T*, const int*, const T*, T*, const int*, Length, Length);
// clang-format on
QLAPACK_FORTRAN_ALIKE(geqr2, Geqr2Call)
QLAPACK_FORTRAN_ALIKE(larft, LarftCall)

}  // namespace fortran

namespace {

template <class T>
class Householder : public testing::Test {};
TYPED_TEST_SUITE(Householder, Precisions);

// The most that Difference may give where two results come from different orders of operations.
// Runs that repeat the same operations are held to the same bits instead.
constexpr double kRounding = 200;

/// V and R where LAPACK leaves them, TAU, and T.
template <class T>
struct Factored {
  TestMatrix<T> a;
  std::vector<T> tau;
  // Left empty by ByShares, which gets TAU but no T from SharedPanel.
  TestMatrix<T> t;
};

template <class T>
Factored<T> ByReference(TestMatrix<T> a) {
  // A wide matrix has only as many reflectors as rows: 5 x 12 gives k = 5, which is also the order
  // of T.
  const int n = a.columns, k = std::min(a.rows, n);
  std::vector<T> tau(k), work(n);
  int info = 0;
  fortran::geqr2<T>(&a.rows, &n, a.data.data(), &a.ld, tau.data(), work.data(), &info);
  TestMatrix<T> t(k, k, k);
  // Forward and by columns: H(1) H(2) ... H(k) = I - V T V^H with an upper triangular T. The ones
  // and zeros of V on and above its diagonal are implied, so R may stay there.
  fortran::larft<T>("F", "C", &a.rows, &k, a.data.data(), &a.ld, tau.data(), t.data.data(), &k, 1,
                    1);
  return {a, tau, t};
}

template <class T>
Factored<T> WithT(TestMatrix<T> a) {
  const int n = a.columns;
  TestMatrix<T> r(n, n, n, 7), t(n, n, n, 7);
  // A NaN from the scratch memory spreads into the results if an element is read before it is
  // written, and the comparisons then fail.
  std::vector<T> room(QrPanelRoom<T>(a.rows, n), std::numeric_limits<Real<T>>::quiet_NaN());
  FactorWithT<T>({a.data.data(), a.rows, n, a.ld}, r.data.data(), t.data.data(), room.data());
  std::vector<T> tau(n);
  for (int j = 0; j < n; ++j) {
    // The diagonal of T holds the factors of the single reflectors, so TAU needs no output of its
    // own.
    tau[j] = t(j, j);
    // FactorWithT leaves V written out, with ones on the diagonal and zeros above it, and keeps R
    // apart. Once an element of V is checked, R can go over it to give the layout of geqr2.
    for (int i = 0; i <= j; ++i) EXPECT_EQ(a(i, j), T(i == j)) << "V(" << i << ", " << j << ")";
    for (int i = 0; i <= j; ++i) a(i, j) = r(i, j);
    for (int i = j + 1; i < n; ++i) EXPECT_EQ(r(i, j), T(0));
  }
  return {a, tau, t};
}

/// By a team, of which a member may be late: then the others do its share.
template <class T>
Factored<T> ByShares(TestMatrix<T> a, int members, int late = -1) {
  const int n = a.columns, shares = SharesOfRows<T>(a.rows, n, members);
  std::vector<T> tau(n), marks(n), room(SharedPanel<T>::Room(a.rows, n, shares));
  SharedSteps steps(members);
  OnThreads(members, [&](int member) {
    // The delay lets the others take the shares that this member would have had. With late = -1 it
    // applies to no member.
    if (member == late) std::this_thread::sleep_for(std::chrono::milliseconds(2));
    auto next = steps.For(member, members);
    // Each member has a SharedPanel of its own, but all of them work on the same tau, marks and
    // room, which outlive the threads.
    SharedPanel<T> panel(shares, a.rows, n, n, tau.data(), marks.data(), room.data());
    next([&](int share) {
      const Range rows = ShareOfRows<T>(a.rows, shares, share);
      const View<T> whole = {a.data.data(), a.rows, n, a.ld};
      // A number from `shares` on stands for no rows, so there is nothing to begin with.
      if (share < shares) {
        panel.Begin(share, whole.Block(rows.begin, 0, rows.Count(), n), rows.begin);
      }
    });
    panel.Factor(next);
  });
  return {a, tau, TestMatrix<T>(0, 0, 1)};
}

TYPED_TEST(Householder, PanelsAreFactoredAsByTheReference) {
  struct Shape {
    int rows, columns;
  };
  // No shape is wide, because WithT reads n diagonal elements of T and n rows of V.
  for (const auto [rows, columns] :
       {Shape{1, 1}, {5, 1}, {8, 8}, {9, 9}, {40, 33}, {500, 17}, {2000, 50}}) {
    const auto a = RandomMatrix<TypeParam>(rows, columns, rows + 3);
    const auto expected = ByReference(a);
    const auto withT = WithT(a);
    EXPECT_LE(Difference(withT.a.data, expected.a.data), kRounding);
    EXPECT_LE(Difference(withT.t.data, expected.t.data), kRounding);
    for (const int members : {2, 3, 5}) {
      SCOPED_TRACE(testing::Message() << rows << " x " << columns << ", " << members << " members");
      const auto actual = ByShares(a, members);
      EXPECT_LE(Difference(actual.a.data, expected.a.data), kRounding);
      EXPECT_LE(Difference(actual.tau, expected.tau), kRounding);
      // Which member takes which share may differ between two runs, but that must not reach even
      // the last bit.
      EXPECT_TRUE(HasSameBits(actual.a, ByShares(a, members).a));
    }
  }
}

/// Sums of squares tell nothing about columns that are very large or very small.
TYPED_TEST(Householder, ColumnsMayHaveAnySize) {
  using R = Real<TypeParam>;
  // Squares of elements near `large` reach the largest finite number. In column 1 they are a
  // millionth of it, so that 200 of them still add up; in column 2 they are a million times too
  // large.
  const R large = std::sqrt(std::numeric_limits<R>::max()), small = 1 / large;
  auto a = RandomMatrix<TypeParam>(200, 20, 200);
  for (int i = 0; i < a.rows; ++i) {
    a(i, 1) *= large / 1000;
    a(i, 2) *= large * 1000;
    a(i, 3) = 0;
    // The factor is 1 / max, which is subnormal, and its square is zero.
    a(i, 4) *= small * small;
    a(i, 9) = i > 9 ? small : 1;
  }
  const auto expected = ByReference(a);
  for (const int members : {1, 3}) {
    const auto actual = ByShares(a, members);
    EXPECT_LE(Difference(actual.tau, expected.tau), kRounding);
    // Each column is measured by itself, since an error in column 4 would be lost beside the
    // elements of column 2.
    for (int j = 0; j < a.columns; ++j) {
      const auto column = [&](const TestMatrix<TypeParam>& x) {
        return std::vector<TypeParam>(&x.data[j * a.ld], &x.data[(j + 1) * a.ld]);
      };
      EXPECT_LE(Difference(column(actual.a), column(expected.a)), kRounding) << "column " << j;
    }
  }
}

/// A column that is graded from row to row gets smaller with each reflector, until squares of what
/// is left of it vanish.
TYPED_TEST(Householder, GradedColumnsKeepTheirReflectors) {
  using T = TypeParam;
  constexpr int kRows = 60, kColumns = 6;
  // The rows are scaled by powers 0 to 4 of this. For float the last is 1e-28, which is still a
  // number, while its square of 1e-56 is zero; for double they are 1e-240 and 1e-480.
  const double step = std::is_same_v<Real<T>, float> ? 1e-7 : 1e-60;
  auto a = RandomMatrix<T>(kRows, kColumns, kRows);
  for (int j = 0; j < kColumns; ++j) {
    for (int i = 0; i < kRows; ++i) a(i, j) *= std::pow(step, std::min(i, 4));
  }
  const auto expected = ByReference(a);
  for (const int members : {1, 3}) {
    const auto actual = ByShares(a, members);
    EXPECT_LE(Difference(actual.tau, expected.tau), kRounding);
  }
}

/// Columns that depend on those before them, but for very little, take a second pass.
TYPED_TEST(Householder, PanelsDontWaitForLateMembers) {
  constexpr int kMembers = 3;
  const auto random = RandomMatrix<TypeParam>(700, 20, 700);
  auto nearlyDependent = random;
  // With all rows but the first four made this small, the 20 columns nearly lie in a space of four
  // dimensions. From the fifth on, each is a combination of those before it but for a tiny rest.
  const Real<TypeParam> little = std::is_same_v<Real<TypeParam>, float> ? 1e-14 : 1e-150;
  for (int j = 0; j < 20; ++j) {
    for (int i = 4; i < 700; ++i) nearlyDependent(i, j) *= little;
  }
  for (const auto& a : {random, nearlyDependent}) {
    const auto expected = ByShares(a, kMembers);
    for (int late = 0; late < kMembers; ++late) {
      // A late member changes who does a share, not what is added up in it, so the bits have to
      // stay.
      EXPECT_TRUE(HasSameBits(ByShares(a, kMembers, late).a, expected.a));
    }
  }
}

/// Expects that GeqrtTeam gives these factors, and T if that is asked for, and writes nothing else.
template <class T>
void ExpectOfGeqrtTeam(const Factored<T>& expected, const char* flag, TestMatrix<T> a, int lwork) {
  const int k = expected.t.rows;
  // Two spare rows follow each column of T. Both copies start alike, so whatever is not expected
  // to be written is compared with its first value.
  TestMatrix<T> t(k, k, k + 2, 1), expectedT = t;
  // Without 'R' nothing is copied, and T has to come back as it went in.
  for (int j = 0; *flag == 'R' && j < k; ++j) std::copy_n(&expected.t(0, j), k, &expectedT(0, j));
  std::vector<T> tau(k), work(lwork, std::numeric_limits<Real<T>>::quiet_NaN());
  // This element lies just behind the lwork elements that the routine is told of, and shows
  // whether it writes past them.
  work.push_back(7);
  EXPECT_EQ(GeqrtTeam(flag, a.rows, a.columns, a.data.data(), a.ld, tau.data(), t.data.data(), t.ld,
                      work.data(), lwork, AskThreadBudget()),
            0);
  EXPECT_LE(Difference(a.data, expected.a.data), kRounding);
  EXPECT_LE(Difference(tau, expected.tau), kRounding);
  EXPECT_LE(Difference(t.data, expectedT.data), kRounding);
  EXPECT_EQ(work.back(), T(7));
}

TYPED_TEST(Householder, GeqrtTeamFactorsWithAnyThreadsAndMemory) {
  using T = TypeParam;
  struct Shape {
    int rows, columns;
  };
  for (const Shape shape : {Shape{1, 1}, {5, 12}, {9, 9}, {300, 1}, {70, 19}, {603, 59}}) {
    const int m = shape.rows, n = shape.columns;
    auto a = RandomMatrix<T>(m, n, m + 3);
    // A column of zeros needs no reflection, so its TAU is zero and T has to cope with that.
    if (n > 10) std::fill_n(&a(0, 2), m, T(0));
    const auto expected = ByReference(a);
    for (const char* flag : {"R", "L"}) {
      SCOPED_TRACE(testing::Message() << m << " x " << n << ", " << flag);
      for (const int threads : {1, 3, 8}) {
        SCOPED_TRACE(testing::Message() << threads << " threads");
        const probes::Threads scope(threads, ThreadPolicyAll);
        // Drops what was counted before, so that the count below is that of one call.
        probes::TakeRegions();
        ExpectOfGeqrtTeam(expected, flag, a, n * n * threads);
        // One region is opened from 70 rows on if there is more than one thread: 70 x 19 with 3
        // threads gives 1, while 9 x 9 gives 0.
        EXPECT_EQ(probes::TakeRegions(), threads > 1 && m >= 70);
      }
      const probes::Threads scope(3);
      const auto check = [&] { ExpectOfGeqrtTeam(expected, flag, a, n * n * 3); };
#pragma omp teams num_teams(1) thread_limit(2)
      check();
      InOneRegion(3, check);
      WithEachAllocationFailing(check);
      // Too little workspace is no error here. For 59 columns the full size is 59 * 59 * 3 =
      // 10443, and 10442, 59 and 0 have to give the same factors.
      for (const int lwork : {0, n, n * n * 3 - 1}) ExpectOfGeqrtTeam(expected, flag, a, lwork);
    }
  }
  EXPECT_TRUE(probes::TakeReports().empty());
}

TEST(GeqrtTeam, TellsItsWorkspace) {
  const auto ask = [](int n, int threads) {
    float answer = 0;
    const int info = GeqrtTeam<float>("R", n, n, nullptr, n, nullptr, nullptr, n, &answer, -1,
                                      {threads, ThreadPolicyTuned});
    return std::pair<int, std::int64_t>(info, answer);
  };
  using Answer = decltype(ask(0, 0));
  // n * n for each thread: 32 * 32 * 8.
  EXPECT_EQ(ask(32, 8), Answer(0, 8192));
  EXPECT_EQ(ask(4097, 1), Answer(0, 4097 * 4097 + 1));  // the next number that a float has
  // 20000 * 20000 * 8 = 3.2e9 doesn't fit into an int, so the query gives -1, with n as its
  // answer.
  EXPECT_EQ(ask(20000, 8), Answer(-1, 20000));
}

/// The reflectors lie in three panels, of which two are ready at a time.
template <class T, class Panels>
void ExpectProductsOfTheReference() {
  constexpr int kOrder = 37, k = 19, kOthers = 23, kWidth = 8;
  for (const auto& [isRow, isBackward] : {kQr, kQl, kLq, kRq}) {
    const char* const direct = isBackward ? "B" : "F";
    const char* const storev = isRow ? "R" : "C";
    // Any numbers serve as reflectors, since T and the products are defined for every V and TAU.
    // With a random TAU the product isn't unitary, so taking H for its adjoint or inverse would
    // show.
    const auto a = isRow ? RandomMatrix<T>(k, kOrder, k + 2) : RandomMatrix<T>(kOrder, k, 39);
    const auto tau = RandomMatrix<T>(k, 1, k).data;
    TestMatrix<T> expectedT(k, k, k), t(k, k, k, 7);
    fortran::larft<T>(direct, storev, &kOrder, &k, a.data.data(), &a.ld, tau.data(),
                      expectedT.data.data(), &k, 1, 1);

    std::vector<T> v(kOrder * k);
    const View<const T> stored = {a.data.data(), a.rows, a.columns, a.ld};
    // Reflectors stored in rows become columns by taking the adjoint, so that FormT and the panels
    // deal with columns only.
    WriteOutReflectors(isRow ? stored.Adjoint() : stored, isBackward, v.data());
    FormT(kOrder, k, v.data(), tau.data(), isBackward, t.data.data());
    // T is compared as a whole, with the triangle that larft leaves alone, so FormT has to replace
    // the 7s there too.
    EXPECT_LE(Difference(t.data, expectedT.data), kRounding);

    for (const char side : {'L', 'R'}) {
      const bool isLeft = side == 'L';
      for (const Op op : {Op::None, kAdjoint<T>}) {
        SCOPED_TRACE(testing::Message()
                     << direct << storev << ", side " << side << ", " << char(op));
        TestMatrix<T> c =
            isLeft ? RandomMatrix<T>(kOrder, kOthers, 41) : RandomMatrix<T>(kOthers, kOrder, 41);
        TestMatrix<T> expected = c;
        std::vector<T> work(k * kOthers);
        fortran::larfb<T>(&side, fortran::Letter(op), direct, storev, &c.rows, &c.columns, &k,
                          a.data.data(), &a.ld, expectedT.data.data(), &k, expected.data.data(),
                          &c.ld, work.data(), &kOthers, 1, 1, 1, 1);

        // C H = (H^H C^H)^H
        const View<T> block = {c.data.data(), c.rows, c.columns, c.ld};
        const View<T> lines = isLeft ? block : block.Adjoint();
        // From the left, H is applied as asked for; from the right, its opposite is applied to the
        // adjoint of C. So C H takes H^H here, and C H^H takes H.
        const bool isAdjoint = (op == Op::None) != isLeft;
        std::vector<T> room(Panels::Room(kOrder, kWidth, 2, 1) + 64);
        const Panels h(isAdjoint ? Op::ConjTranspose : Op::None, isRow ? stored.Adjoint() : stored,
                       isBackward, tau.data(), !isLeft, kWidth, 2, 1, room.data());
        // A panel has to be made ready before it is applied, and there is room for two, so the
        // third is made ready only after the first two were used.
        const auto apply = [&](const Range& panels) {
          for (int p = panels.begin; p < panels.end; ++p) h.MakeReady(p);
          h.Apply(panels, lines, 0);
        };
        // In H C the last panel acts first, and in H^H C the first one does. The same order holds
        // for backward reflectors, whose panels are counted from their last columns.
        apply(isAdjoint ? Range{0, 2} : Range{2, 3});
        apply(isAdjoint ? Range{2, 3} : Range{0, 2});
        EXPECT_LE(Difference(c.data, expected.data), kRounding);
      }
    }
  }
}
TYPED_TEST(Householder, ProductsOfReflectorsAreThoseOfTheReference) {
  ExpectProductsOfTheReference<TypeParam, ReflectorPanels<TypeParam>>();
}
TYPED_TEST(Householder, SoAreThoseOfWidePanels) {
  ExpectProductsOfTheReference<TypeParam, WidePanels<TypeParam>>();
}

/// Columns of Q are formed from those of the identity, which need fewer products where a panel has
/// its own.
TYPED_TEST(Householder, WidePanelsFormColumnsOfQ) {
  using T = TypeParam;
  constexpr int kOrder = 60, kWidth = 16;
  const auto a = RandomMatrix<T>(kOrder, 2 * kWidth, kOrder);
  const auto tau = RandomMatrix<T>(2 * kWidth, 1, 2 * kWidth).data;
  for (const bool isBackward : {false, true}) {
    std::vector<T> room(WidePanels<T>::Room(kOrder, kWidth, 2, 1) + 64);
    const WidePanels<T> h(Op::None, {a.data.data(), kOrder, 2 * kWidth, kOrder}, isBackward,
                          tau.data(), false, kWidth, 2, 1, room.data());
    h.MakeReady(1);
    // The row of the panel's first unit element. Forward, panel 1 has columns 16 to 31 with their
    // units in the same rows; backward, it has columns 0 to 15 with units from row 60 - 32 = 28
    // on.
    const int own = isBackward ? kOrder - 2 * kWidth : kWidth;
    // The second start lies three rows off the panel's own, so the identity's ones no longer match
    // its unit elements.
    for (const int unit : {own, own + 3}) {
      TestMatrix<T> q(kOrder, kWidth, kOrder, 7), expected(kOrder, kWidth, kOrder);
      for (int j = 0; j < kWidth; ++j) expected(unit + j, j) = 1;
      h.Apply({1, 2}, {expected.data.data(), kOrder, kWidth, kOrder}, 0);
      // Form has to write all of q, which starts with 7s, while Apply works on columns of the
      // identity that are already there.
      h.Form(1, unit, {q.data.data(), kOrder, kWidth, kOrder}, 0);
      EXPECT_LE(Difference(q.data, expected.data), kRounding) << isBackward << ", " << unit;
    }
  }
}

}  // namespace
}  // namespace qlapack
