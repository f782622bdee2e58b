/*
 * Compares threaded matrix routines with a reference: the Fortran BLAS and LAPACK, an unthreaded
 * counterpart or a plain loop. Most tests wrap both routines in lambdas that fix all arguments but
 * the output, and pass them to ExpectTheSame, which repeats the call under different thread
 * counts, inside a region and with failing allocations. Kernels that expect to be called by every
 * member of a team run through OnTeam, on plain threads that share one barrier. Memory that a
 * routine must not read, or must write before it reads, is filled with NaN, which would spread
 * into the result.
 */
#include <gtest/gtest.h>

#include <limits>
#include <vector>

#include "matcopy/matcopy.h"
#include "support/blas.h"
#include "support/matrices.h"
#include "support/probes.h"
#include "support/settings.h"
#include "support/threads.h"
#include "teams/apply_reflectors.h"
#include "teams/gemm_team.h"
#include "teams/member_vectors.h"
#include "teams/slices.h"
#include "teams/symv_team.h"
#include "teams/syr2k_team.h"
#include "teams/tile_task_queue.h"
#include "threads/one_region.h"

namespace qlapack {
namespace {

template <class T>
class Teams : public testing::Test {};
TYPED_TEST_SUITE(Teams, Precisions);

constexpr double kTolerance = 30;  // in units of rounding
constexpr int kTeams[] = {1, 3, 8};

// For complex types only the real part is NaN and the imaginary part is zero. That is enough to
// make the value unequal to itself and to spoil sums it enters.
template <class T>
constexpr T kNan = std::numeric_limits<Real<T>>::quiet_NaN();

// For real types the imaginary part is dropped, so Number<T>(2, -1) is 2 there and 2 - i for
// complex ones.
template <class T>
T Number(Real<T> real, Real<T> imaginary) {
  if constexpr (kIsComplex<T>) return {real, imaginary};
  return real;
}

/// Expects that call(x) makes the same of the input as reference(x): with teams of several sizes,
/// with fewer threads than it asks for, inside a region that is joined, and without memory.
template <class T, class Reference, class Call>
void ExpectTheSame(const TestMatrix<T>& input, const Reference& reference, const Call& call) {
  // The reference runs once, and each check starts from a fresh copy of the input, so one
  // circumstance can't hide or cause a difference in the next.
  TestMatrix<T> expected = input;
  OnOneThread([&] { reference(expected.data.data()); });
  const auto check = [&](const char* circumstance) {
    TestMatrix<T> x = input;
    call(x.data.data());
    // The whole buffers are compared, gaps between columns included. NaN that was left alone has
    // the same bits on both sides and passes; a number written over it gives an infinite
    // difference.
    EXPECT_LE(Difference(expected.data, x.data), kTolerance)
        << OrvGetMaxThreads() << " threads " << circumstance;
  };
  for (const int threads : kTeams) {
    const probes::Threads scope(threads);
    check("");
  }
  // Holds to the end of the function. In the teams construct the thread limit is below the 3 asked
  // for, so a routine has to split its work by the members that come, not by those it wanted.
  const probes::Threads scope(3);
#pragma omp teams num_teams(1) thread_limit(2)
  check("of which two come");
  InOneRegion(3, [&] { check("in one region"); });
  // Ends with the first round in which no allocation was left to fail. For a call with two
  // allocations, rounds 1 and 2 fail one each; round 3 counts only two, and 2 < 3 stops the loop.
  // The result has to be right in every round, so a routine needs a way that does without the
  // memory.
  for (int failing = 1;; ++failing) {
    probes::FailAllocation(failing);
    check("and a failing allocation");
    if (probes::StopFailing() < failing) break;
  }
  EXPECT_EQ(probes::LiveBlocks(), 0);
  EXPECT_TRUE(probes::TakeReports().empty());
}

/// Runs kernel(barrier, team) for all members at once.
template <class Kernel>
void OnTeam(int members, const Kernel& kernel) {
  // The barrier lives on this stack frame. It has to be set up for the number of members before
  // any of them starts, and it outlives them because OnThreads joins all threads before it
  // returns.
  TeamBarrierArea barrier;
  BarrierInit(&barrier, members);
  OnThreads(members, [&](int rank) {
    WorkAlone();
    kernel(&barrier, Team{members, rank});
  });
}

TEST(TeamSliceRule, SharesWholeUnitsAndLeavesTheRestToTheLastSlice) {
  // One end for each member. For 100 in units of 16, the six whole units go out as 2, 2, 1 and 1,
  // and the last member also takes the 4 left over: 32, 64, 80, 100. With fewer units than members
  // the later slices are empty: 25 in units of 12 gives lengths 12, 12, 1, 0, 0.
  const struct {
    int length, unit;
    std::vector<int> ends;
  } cases[] = {
      {1000, 12, {252, 504, 756, 1000}}, {100, 16, {32, 64, 80, 100}}, {100, 12, {24, 48, 72, 100}},
      {25, 12, {12, 24, 25, 25, 25}},    {5, 16, {5, 5, 5, 5}},        {0, 4, {0, 0}}};
  for (const auto& [length, unit, ends] : cases) {
    const int members = ends.size();
    for (int rank = 0; rank < members; ++rank) {
      const Range slice = TeamSliceRule(length, unit, {members, rank});
      // Each slice has to begin where the one before it ended, so nothing is left out or done
      // twice.
      EXPECT_EQ(slice.begin, rank == 0 ? 0 : ends[rank - 1]) << length << ", member " << rank;
      EXPECT_EQ(slice.end, ends[rank]) << length << ", member " << rank;
    }
  }
}

TYPED_TEST(Teams, Multiply) {
  using T = TypeParam;
  const int ld = 150;
  const T alpha = Number<T>(2, -1);
  // RandomMatrix takes its seed from rows and columns. One row less gives b other numbers than a,
  // while the equal ld still fills all 150 rows.
  const TestMatrix<T> a = RandomMatrix<T>(ld, ld, ld), b = RandomMatrix<T>(ld - 1, ld, ld);
  const struct {
    const char *transA, *transB;
    int m, n, k;
    T beta;
  } cases[] = {{"n", "N", 101, 6, 20, -1}, {"T", "N", 37, 35, 149, Number<T>(1, 2)},
               {"N", "c", 13, 9, 100, 0},  {"C", "T", 25, 70, 53, 1},
               {"N", "N", 1, 1, 5, 1},     {"N", "T", 20, 20, 0, 2},
               {"N", "N", 0, 7, 40, 1},    {"N", "N", 7, 0, 40, 1}};
  for (const auto& p : cases) {
    SCOPED_TRACE(testing::Message() << p.m << " x " << p.n << " x " << p.k);
    // Turns a routine into a function of C alone. The lengths are the hidden ones that Fortran
    // expects for its character arguments; the C++ routines get none. They and gemm are captured
    // by value, since they are parameters of this lambda and gone when the result is called.
    const auto by = [&](auto gemm, auto... lengths) {
      return [&, gemm, lengths...](T* c) {
        gemm(p.transA, p.transB, &p.m, &p.n, &p.k, &alpha, a.data.data(), &ld, b.data.data(), &ld,
             &p.beta, c, &ld, lengths...);
      };
    };
    // With beta = 0, C may only be written. NaN in it shows a routine that multiplies by zero
    // instead, as 0 times NaN is NaN.
    const TestMatrix<T> c =
        p.beta == T(0) ? TestMatrix<T>(p.m, p.n, ld, kNan<T>) : RandomMatrix<T>(p.m, p.n, ld);
    ExpectTheSame(c, by(fortran::gemm<T>, 1, 1), by(GemmSliceThreaded<T>));
    ExpectTheSame(c, by(fortran::gemm<T>, 1, 1), by(GemmSplitKThreaded<T>));
  }
}

TYPED_TEST(Teams, MultiplyByATriangle) {
  using T = TypeParam;
  const int lda = 80, ldb = 75;
  const T alpha = Number<T>(2, -1);
  const TestMatrix<T> a = RandomMatrix<T>(lda, lda, lda);
  // Side, triangle, operation and diagonal in one string. Each is passed as a pointer to its
  // letter with no end after it, so a routine may read just one character.
  for (const char* form : {"LUNN", "llcu", "RLTN", "rUCU"}) {
    for (const auto& size : {std::pair{70, 45}, {8, 9}, {9, 8}, {0, 20}}) {
      const int m = size.first, n = size.second;
      SCOPED_TRACE(testing::Message() << form << ", " << m << " x " << n);
      const auto by = [&](auto trmm, auto... lengths) {
        return [&, trmm, lengths...](T* b) {
          trmm(form, form + 1, form + 2, form + 3, &m, &n, &alpha, a.data.data(), &lda, b, &ldb,
               lengths...);
        };
      };
      ExpectTheSame(RandomMatrix<T>(m, n, ldb), by(fortran::trmm<T>, 1, 1, 1, 1),
                    by(TrmmSliceThreaded<T>));
    }
  }
}

TYPED_TEST(Teams, CopyAndTranspose) {
  using T = TypeParam;
  const int lda = 103, ldb = 101;
  const T alpha = Number<T>(2, -1);
  const TestMatrix<T> a = RandomMatrix<T>(lda, lda, lda);
  for (const char* form : {"CN", "Cr", "cT", "CC", "RN", "rC"}) {
    for (const auto& size : {std::pair{100, 5}, {8, 45}, {37, 50}}) {
      const int rows = size.first, cols = size.second;
      SCOPED_TRACE(testing::Message() << form << ", " << rows << " x " << cols);
      const auto by = [&](auto copy) {
        return [&, copy](T* b) {
          copy(form, form + 1, &rows, &cols, &alpha, a.data.data(), &lda, b, &ldb);
        };
      };
      // The target is a full square of order 101, so it has room for each shape, by rows or
      // columns, transposed or not. What lies outside the copied block has to stay as it was.
      ExpectTheSame(RandomMatrix<T>(ldb, ldb, ldb), by(Omatcopy<T>), by(OmatcopySliceThreaded<T>));
    }
  }
}

TYPED_TEST(Teams, TransposeInPlace) {
  using T = TypeParam;
  for (const int n : {0, 1, 5, 70}) {
    SCOPED_TRACE(n);
    const TestMatrix<T> a = RandomMatrix<T>(n, n, n + 2);
    // Reads from a and not from x, which it overwrites. The expected result is conjugated too,
    // which matters for complex types only.
    const auto adjoint = [&](T* x) {
      for (int j = 0; j < n; ++j) {
        for (int i = 0; i < n; ++i) x[i + j * a.ld] = Conj(a(j, i));
      }
    };
    ExpectTheSame(a, adjoint, [&](T* x) {
      TransposeInPlaceThreaded<T>(n, x, a.ld, nullptr, 0, OrvGetMaxThreads());
    });
    ExpectTheSame(a, adjoint, [&](T* x) {
      // A workspace length of -1 is a query: it puts the needed size, n elements for each of the 3
      // threads, into the first element.
      T length;
      TransposeInPlaceThreaded(n, x, a.ld, &length, -1, 3);
      ASSERT_EQ(length, T(3 * n));
      std::vector<T> work(3 * n, kNan<T>);
      TransposeInPlaceThreaded(n, x, a.ld, work.data(), 3 * n, 3);
      // NaN is unequal to itself, so this holds only if the first element was overwritten. At n =
      // 0 there is no element to look at.
      EXPECT_TRUE(n == 0 || work[0] == work[0]) << "it has not used the workspace";
    });
  }
}

TYPED_TEST(Teams, UpdateAndMultiplyVectors) {
  using T = TypeParam;
  const int n = 9;
  const T alpha = Number<T>(2, -1);
  const std::vector<T> x = RandomMatrix<T>(n, 2, n).data;
  // With an increment of 0 all updates hit the same element of y, one after the other. The
  // expected values come from the same sequence, so the order of the updates counts.
  for (const auto& [incx, incy] : {std::pair{1, 1}, {-2, 3}, {2, -1}, {1, 0}}) {
    for (const T beta : {T(0), Number<T>(-1, 3)}) {
      SCOPED_TRACE(testing::Message()
                   << "increments " << incx << ", " << incy << ", beta " << beta);
      // The BLAS rule for negative steps: the vector starts at the far end. With n = 9 and step
      // -2, element 0 lies at 16 and element 8 at 0.
      const auto place = [](int i, int step) { return step < 0 ? (n - 1 - i) * -step : i * step; };
      std::vector<T> y = beta == T(0) ? std::vector(3 * n, kNan<T>) : RandomMatrix<T>(n, 3, n).data;
      std::vector<T> withConj = y, expected = y, expectedWithConj = y;
      for (int i = 0; i < n; ++i) {
        const auto update = [&](T from, T& to) {
          to = alpha * from + (beta == T(0) ? beta : beta * to);
        };
        update(x[place(i, incx)], expected[place(i, incy)]);
        update(Conj(x[place(i, incx)]), expectedWithConj[place(i, incy)]);
      }
      Axpby(&n, &alpha, x.data(), &incx, &beta, y.data(), &incy);
      AxpbyConj(&n, &alpha, x.data(), &incx, &beta, withConj.data(), &incy);
      EXPECT_LE(Difference(expected, y), kTolerance);
      EXPECT_LE(Difference(expectedWithConj, withConj), kTolerance);

      T dot, expectedDot = 0;
      // Uses y as Axpby left it. The elements between the increments may still be NaN, so a wrong
      // step shows here as well.
      for (int i = 0; i < n; ++i) expectedDot += Conj(x[place(i, incx)]) * y[place(i, incy)];
      DotSub(&dot, &n, x.data(), &incx, y.data(), &incy);
      EXPECT_LE(Difference<T>({expectedDot}, {dot}), kTolerance);
    }
  }
}

// Sums of such small integers are exact.
TYPED_TEST(Teams, UpdateAndMultiplyInOnePass) {
  using T = TypeParam;
  const T alpha = Number<T>(2, -1);
  // Long enough for the largest case: 601 elements at increment 2, from element 1 on, end at 1 +
  // 600 * 2 = 1201.
  std::vector<T> a(1300), b(1300);
  for (int i = 0; i < 1300; ++i) a[i] = Number<T>(i % 7 - 2, i % 5), b[i] = Number<T>(i % 11, -3);
  for (const int n : {-1, 0, 1, 16, 37, 601}) {
    for (const auto& [inca, incb, incy] : {std::tuple{1, 1, 1}, {2, 1, 1}, {1, 2, 1}, {1, 1, 2}}) {
      SCOPED_TRACE(testing::Message() << n << ", increments " << inca << incb << incy);
      std::vector<T> y = b, expected = b;
      T dot = 0;
      for (int i = 0; i < n; ++i) {
        expected[i * incy] += alpha * a[1 + i * inca];
        // The product takes b, not the updated y. Neither part of a term exceeds 52 in size, so
        // 601 of them stay below 2^24, up to which float holds every integer. That is why the test
        // can ask for equality.
        dot += Conj(a[1 + i * inca]) * b[i * incb];
      }
      EXPECT_EQ(AxpyDotFused(n, alpha, &a[1], inca, &b[0], incb, &y[0], incy, &a[2]), dot);
      // Compares all 1300 elements, so writing past n or between the increments fails, as does any
      // write for n = -1 or 0.
      EXPECT_EQ(y, expected);
    }
  }
}

/// A triangle with NaN beside it, and with imaginary parts on its diagonal that don't count.
template <class T>
TestMatrix<T> HermitianAsStored(const char* uplo, int n) {
  return Stored(TriangleOf(uplo), RandomMatrix<T>(n, n, n + 3));
}

TYPED_TEST(Teams, MultiplyByAHermitianMatrix) {
  using T = TypeParam;
  const T alpha = Number<T>(2, -1);
  for (const char* uplo : {"u", "L"}) {
    for (const int n : {0, 1, 5, 34, 301}) {
      SCOPED_TRACE(testing::Message() << uplo << ", order " << n);
      // Order 34 is the one with gaps in both vectors. Its last elements, 33 * 2 = 66 and 33 * 3 =
      // 99, still fit the 70 and 105 that x and y hold.
      const int incx = n == 34 ? 2 : 1, incy = n == 34 ? 3 : 1;
      const T beta = n == 301 ? 0 : Number<T>(-1, 3);
      const TestMatrix<T> a = HermitianAsStored<T>(uplo, n), x = RandomMatrix<T>(n, 2, n + 1);
      const TestMatrix<T> y =
          beta == T(0) ? TestMatrix<T>(n, 3, n + 1, kNan<T>) : RandomMatrix<T>(n, 3, n + 1);
      const auto by = [&](auto symv, auto... lengths) {
        return [&, symv, lengths...](T* to) {
          symv(uplo, &n, &alpha, a.data.data(), &a.ld, x.data.data(), &incx, &beta, to, &incy,
               lengths...);
        };
      };
      ExpectTheSame(y, by(fortran::symv<T>, 1), by(SymvThreaded<T>));
      ExpectTheSame(y, by(fortran::symv<T>, 1), [&](T* to) {  // also with more members than columns
        // One column of n elements for each member. It starts as NaN, so a member that adds to its
        // column before clearing or setting it spoils the sum.
        std::vector<T> room(n * OrvGetMaxThreads(), kNan<T>);
        OnTeam(OrvGetMaxThreads(), [&](TeamBarrierArea* barrier, const Team& team) {
          SymvTeam(barrier, team, TriangleOf(uplo), n, alpha, a.data.data(), a.ld, x.data.data(),
                   incx, beta, to, incy, room.data(), n);
        });
      });
    }
  }
}

TEST(TileTaskQueue, HandsOutReadyTilesLevelByLevel) {
  TileTaskQueue lower(3, Triangle::Lower);
  lower.SetReady(2);
  // Row 2 alone makes just column 2 of level 0 ready. Once the others are ready too, the rest
  // comes by level: columns 0 and 1 of level 0, then 1 and 2 of level 1, then 2 of level 2.
  EXPECT_EQ(lower.Next(), (TilePair{2, 0}));
  lower.SetReady(1);
  lower.SetReady(0);
  for (const TilePair tile : {TilePair{0, 0}, {1, 0}, {1, 1}, {2, 1}, {2, 2}}) {
    EXPECT_EQ(lower.Next(), tile);  // though none is done
  }
  // Asked twice, because an empty queue has to stay empty: several threads may each come to its
  // end.
  EXPECT_FALSE(lower.Next());
  EXPECT_FALSE(lower.Next());
}

TEST(TileTaskQueue, HandsOutEachTileOnceAndNoneBeforeItsRowIsReady) {
  constexpr int kTiles = 5;
  for (const Triangle triangle : {Triangle::Upper, Triangle::Lower}) {
    HoldEachTaskOnce([&](const auto& hold) {
      TileTaskQueue queue(kTiles, triangle);
      bool isReady[kTiles] = {};
      int visits[kTiles][kTiles] = {};
      OnThreads(kTiles, [&](int row) {
        // Each of the five threads calls this once, so the body runs five times, each time with
        // another thread held back before it reports its row.
        hold();
        // A plain bool on purpose of order: it is written before SetReady and read by whoever gets
        // a tile, so the queue itself has to order the two. The same goes for visits, where two
        // threads meet only if a tile is handed out twice.
        isReady[row] = true;
        queue.SetReady(row);
        WorkOn(queue, [&](const TilePair& tile) {
          // Which row a tile waits for depends on the triangle: in the lower one that of its
          // column, in the upper one that of its level.
          EXPECT_TRUE(isReady[triangle == Triangle::Lower ? tile.column : tile.level]);
          ++visits[tile.level][tile.column];
        });
      });
      for (int level = 0; level < kTiles; ++level) {
        // Tiles exist from the diagonal on: 5 + 4 + 3 + 2 + 1 = 15 are visited once, the others
        // not at all.
        for (int j = 0; j < kTiles; ++j) EXPECT_EQ(visits[level][j], j >= level);
      }
    });
  }
}

TYPED_TEST(Teams, UpdateAHermitianMatrix) {
  using T = TypeParam;
  const int lda = 251, ldb = 253;
  const T alpha = Number<T>(2, -1), beta = Number<T>(-3, 1);
  // The reference takes a real factor for C, Syr2kThreaded a pointer to a T. Both results agree
  // only if the imaginary part of beta is ignored.
  const Real<T> realBeta = -3;
  const TestMatrix<T> a = RandomMatrix<T>(lda, lda, lda), b = RandomMatrix<T>(ldb, ldb, ldb);
  const struct {
    const char *uplo, *trans;
    int n, k;
  } cases[] = {{"L", "N", 200, 7}, {"u", "n", 200, 7}, {"l", "N", 97, 1}, {"U", "N", 97, 250},
               {"L", "N", 97, 0},  {"U", "N", 96, 3},  {"L", "C", 100, 3}};
  for (const auto& p : cases) {
    SCOPED_TRACE(testing::Message() << p.uplo << p.trans << ", " << p.n << " x " << p.k);
    const TestMatrix<T> c = HermitianAsStored<T>(p.uplo, p.n);
    const auto by = [&](auto syr2k, auto* scale, auto... lengths) {
      return [&, syr2k, scale, lengths...](T* to) {
        syr2k(p.uplo, p.trans, &p.n, &p.k, &alpha, a.data.data(), &lda, b.data.data(), &ldb, scale,
              to, &c.ld, lengths...);
      };
    };
    ExpectTheSame(c, by(fortran::syr2k<T>, &realBeta, 1, 1), by(Syr2kThreaded<T>, &beta));
  }
}

/// A product with a block reflector. Any V and T will do; what isn't to be read of them is NaN.
template <class T>
struct Reflection {
  Reflection(Side side, Direction direction, Op op, int order, int k, int lines)
      : m(side == Side::Left ? order : lines),
        n(side == Side::Left ? lines : order),
        v(RandomMatrix<T>(order, order, order + 1)),
        t(Stored(direction.isBackward ? Triangle::Lower : Triangle::Upper,
                 RandomMatrix<T>(k, k, k + 2))),
        c(RandomMatrix<T>(m, n, m + 3)),
        expected(c) {
    for (int j = 0; j < k; ++j) {
      for (int i = 0; i <= j; ++i) {
        const int line = direction.isBackward ? k - 1 - j : j;
        const int place = direction.isBackward ? order - 1 - i : i;
        (direction.isRow ? v(line, place) : v(place, line)) = kNan<T>;
      }
    }
    TestMatrix<T> work(lines, k, lines);
    OnOneThread([&] {
      fortran::larfb<T>(fortran::Letter(side), fortran::Letter(op),
                        direction.isBackward ? "B" : "F", direction.isRow ? "R" : "C", &m, &n, &k,
                        v.data.data(), &v.ld, t.data.data(), &t.ld, expected.data.data(), &c.ld,
                        work.data.data(), &work.ld, 1, 1, 1, 1);
    });
  }

  // These have to stay ahead of the matrices: members are initialized in the order of declaration,
  // and c is built from m and n.
  const int m, n;
  TestMatrix<T> v, t, c, expected;
};

/// The order of H, its reflectors, and the lines of C.
constexpr std::tuple<int, int, int> kReflections[] = {
    {1, 1, 1}, {9, 9, 14}, {20, 0, 3}, {61, 35, 43}, {260, 5, 10}};

TYPED_TEST(Teams, ApplyBlockReflectorsPackedOrNot) {
  using T = TypeParam;
  for (const auto& [order, k, lines] : kReflections) {
    for (const Side side : {Side::Left, Side::Right}) {
      for (const Direction direction : {kQr, kQl, kLq, kRq}) {
        for (const Op op : {Op::None, kAdjoint<T>}) {
          SCOPED_TRACE(testing::Message() << order << " x " << k << ", " << char(side) << char(op)
                                          << direction.isRow << direction.isBackward);
          const Reflection<T> h(side, direction, op, order, k, lines);
          const auto check = [&, k = k](const T* v, const PackedReflector<T>* packed) {
            TestMatrix<T> c = h.c;
            // The constructor reserves ld times columns whatever the rows, so the 0 doesn't
            // matter. From the left this is k + 1 by n, from the right m + 1 by k.
            TestMatrix<T> w(0, side == Side::Left ? h.n : k, 1 + (side == Side::Left ? k : h.m));
            BlockReflectorApply(side, direction, op, h.m, h.n, k, v, h.v.ld, h.t.data.data(),
                                h.t.ld, c.data.data(), c.ld, w.data.data(), w.ld, packed);
            EXPECT_LE(Difference(h.expected.data, c.data), kTolerance) << (packed ? "packed" : "");
          };
          check(h.v.data.data(), nullptr);

          // Each holds the part of V outside its triangle, which is empty when k equals the order.
          std::vector<T> plain((order - k) * k), transposed = plain;
          const PackedReflector<T> packed = {plain.data(), transposed.data()};
          BlockReflectorPack(side, direction, order, k, h.v.data.data(), h.v.ld, packed);
          // The triangle of V lies at the start for forward directions and at the end for backward
          // ones: at 61 - 35 = 26 for order 61. That is an offset in columns if the reflectors are
          // rows, else in rows.
          const int first = direction.isBackward ? order - k : 0;
          TestMatrix<T> triangle(order, order, h.v.ld, kNan<T>);  // and nothing else
          CopyBlock(k, k, h.v.data.data() + first * (direction.isRow ? h.v.ld : 1), h.v.ld,
                    triangle.data.data(), h.v.ld);
          check(triangle.data.data(), &packed);
        }
      }
    }
  }
  EXPECT_TRUE(probes::TakeReports().empty());
}

TYPED_TEST(Teams, ApplyABlockReflectorTogether) {
  using T = TypeParam;
  for (const auto& [order, k, lines] : kReflections) {
    for (const Op op : {Op::None, kAdjoint<T>}) {
      const Reflection<T> h(Side::Left, kQr, op, order, k, lines);
      for (const int members : kTeams) {
        TestMatrix<T> c = h.c, w(h.n, k, h.n + 1, kNan<T>);
        // Blocks of k columns, for no more members than there are rows of V below its triangle.
        // Order 260 with k = 5 and 8 members gives 40 columns; order 9 with k = 9 gives none.
        TestMatrix<T> room(h.n, std::min(members, order - k) * k, h.n + 2, kNan<T>);
        OnTeam(members, [&, k = k](TeamBarrierArea* barrier, const Team& team) {
          BlockReflectorApplyTeam(barrier, team, op, h.m, h.n, k, h.v.data.data(), h.v.ld,
                                  h.t.data.data(), h.t.ld, c.data.data(), c.ld, w.data.data(), w.ld,
                                  room.data.data(), room.ld);
        });
        EXPECT_LE(Difference(h.expected.data, c.data), kTolerance)
            << order << " x " << k << ", " << char(op) << ", " << members << " members";
      }
    }
  }
  EXPECT_TRUE(probes::TakeReports().empty());
}

}  // namespace
}  // namespace qlapack
