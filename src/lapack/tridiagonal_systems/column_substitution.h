// Substitution in the columns of B, shared by threads: whole columns each while there are enough,
// and chunks of the rows of those that are left over.
#pragma once

#include <algorithm>
#include <limits>
#include <type_traits>

#include "frame/buffer.h"
#include "lapack/tridiagonal_systems/planning.h"
#include "lapack/tridiagonal_systems/sweep.h"
#include "threads/shared_steps.h"

namespace qlapack {

/// Calls solve(width, j) for blocks of 8, 4, 2 and 1 columns, with the width as a type: columns
/// side by side hide how long each waits for its last unknown.
template <int widest = 8, class Solve>
void InBlocks(const Range& columns, const Solve& solve) {
  std::int64_t j = columns.begin;
  for (; columns.end - j >= widest; j += widest) solve(std::integral_constant<int, widest>(), j);
  if constexpr (widest > 1) InBlocks<widest / 2>({j, columns.end}, solve);
}

/// The numbers that belong to the last step in one column, and to the step before it.
template <class T>
struct LastTwo {
  T x1 = 0, x2 = 0;
};

/// The unknowns before step k; 0 before the first step.
template <class Sweep, class T>
LastTwo<T> UnknownsBefore(const Sweep& sweep, std::int64_t k, const T* column) {
  return {k > 0 ? column[sweep.Row(k - 1)] : T(0), k > 1 ? column[sweep.Row(k - 2)] : T(0)};
}

/// What the unknowns before some steps are taken for.
enum class Before { Zero, Solved };

/// Solves some steps in neighbouring columns.
template <int width, class Sweep, class T>
void Substitute(const Sweep& sweep, Range steps, Before before, T* b, std::int64_t ldb) {
  T x1[width] = {}, x2[width] = {};
  for (int j = 0; j < width && before == Before::Solved; ++j) {
    const LastTwo<T> solved = UnknownsBefore(sweep, steps.begin, b + j * ldb);
    x1[j] = solved.x1;
    x2[j] = solved.x2;
  }
  const auto solve = [&](std::int64_t k) __attribute__((always_inline)) {
    const auto step = sweep.At(k);
    T* const row = b + sweep.Row(k);
    for (int j = 0; j < width; ++j) {
      const T x = step.Solve(row[j * ldb], x1[j], x2[j]);
      row[j * ldb] = x;
      x2[j] = x1[j];
      x1[j] = x;
    }
  };
  // The first two are apart, so that the others needn't ask whether there are steps before.
  Unroll<2>([&](auto k) {
    if (steps.begin <= k && k < steps.end) solve(k);
  });
  for (std::int64_t k = std::max<std::int64_t>(steps.begin, 2); k < steps.end; ++k) solve(k);
}

/// The same in a range of columns.
template <class Sweep, class T>
void SubstituteColumns(const Sweep& sweep, Range steps, Before before, const Range& columns, T* b,
                       std::int64_t ldb) {
  InBlocks(columns, [&](auto width, std::int64_t j) {
    Substitute<width>(sweep, steps, before, b + j * ldb, ldb);
  });
}

// ---- by rows ---------------------------------------------------------------------------------
//
// A chunk of the steps can be solved before the unknowns x1 and x2 ahead of it are known, as if
// they were zero. What they add to its unknowns is found afterwards: the equations are linear, so
// it is the solution for a right-hand side of zeros that begins with x1 and x2. In most systems it
// fades within a few hundred steps.

/// What the two unknowns before a chunk add to those in it, for each unit of them.
template <class T>
class Influence {
 public:
  template <class Step>
  void Pass(const Step& step) {
    for (LastTwo<T>* added : {&ofX1_, &ofX2_}) {
      *added = {step.Solve(0, added->x1, added->x2), added->x1};
    }
  }

  /// What they add to the unknown of the last step passed, and to the one before.
  T OnLast(const LastTwo<T>& before) const { return ofX1_.x1 * before.x1 + ofX2_.x1 * before.x2; }
  T OnLastButOne(const LastTwo<T>& before) const {
    return ofX1_.x2 * before.x1 + ofX2_.x2 * before.x2;
  }

  Real<T> Size() const { return Abs1(ofX1_.x1) + Abs1(ofX2_.x1) + Abs1(ofX1_.x2) + Abs1(ofX2_.x2); }

  /// Whether a part of it underflows when it is multiplied by so small a factor. What is lost then
  /// may be all of an unknown: those before the chunk can be of any size.
  bool UnderflowsWith(Real<T> factor) const {
    const Real<T> least = std::min({SizeUpTo(1, ofX1_.x1), SizeUpTo(1, ofX1_.x2),
                                    SizeUpTo(1, ofX2_.x1), SizeUpTo(1, ofX2_.x2)});
    return factor < std::numeric_limits<Real<T>>::min() / least;
  }

  /// An influence that grows beyond this would magnify rounding errors, or overflow.
  static constexpr Real<T> kLargest = 30;

  /// Whether it can be multiplied by these unknowns: a NaN, an infinity, or what could become one
  /// has to go through the equations themselves.
  static bool IsFor(const LastTwo<T>& before) {
    constexpr Real<T> kMost = std::numeric_limits<Real<T>>::max() / (4 * kLargest);
    return Abs1(before.x1) + Abs1(before.x2) <= kMost;
  }

 private:
  LastTwo<T> ofX1_ = {1, 0};
  LastTwo<T> ofX2_ = {0, 1};
};

/// A chunk that is solved as if all unknowns before it were zero.
template <class T>
struct alignas(128) Chunk {
  Range steps;
  std::int64_t felt;  ///< the first steps, in which the influence of the unknowns before is known
  Influence<T> influence;  ///< after those

  /// Nothing is solved yet: the chunk has to wait for the unknowns before it.
  bool mustWait;

  bool FeelsToItsEnd() const { return felt == steps.Count(); }
};

/// Solves some chunks of one column side by side, like neighbouring columns.
template <int count, class Sweep, class T>
void SubstituteChunks(const Sweep& sweep, const Chunk<T>* chunks, T* b) {
  LastTwo<T> last[count];
  std::int64_t shortest = chunks[0].steps.Count();
  for (int i = 1; i < count; ++i) shortest = std::min(shortest, chunks[i].steps.Count());
  const auto solve = [&](int i, std::int64_t k) {
    T& x = b[sweep.Row(k)];
    x = sweep.At(k).Solve(x, last[i].x1, last[i].x2);
    last[i] = {x, last[i].x1};
  };
  for (std::int64_t done = 0; done < shortest; ++done) {
    Unroll<count>([&](auto i) { solve(i, chunks[i].steps.begin + done); });
  }
  for (int i = 0; i < count; ++i) {
    for (std::int64_t k = chunks[i].steps.begin + shortest; k < chunks[i].steps.end; ++k) {
      solve(i, k);
    }
  }
}

/// Follows the influence of the unknowns before a chunk to the end, or until it is so faint that it
/// seldom changes anything: CompleteEnd sees to the rest. The chunk has to wait for them when that
/// takes more than so many steps, and when their influence grows, or would underflow.
template <class T, class Sweep>
Chunk<T> ExploreChunk(const Sweep& sweep, Range steps, std::int64_t most) {
  constexpr Real<T> kUnit = std::numeric_limits<Real<T>>::epsilon();
  constexpr Real<T> kFaint = kUnit * kUnit;
  Chunk<T> chunk = {steps, 0, {}, false};
  const auto hasFaded = [&] {  // the last two steps are felt both or not at all
    return chunk.influence.Size() <= kFaint && chunk.felt <= steps.Count() - 2;
  };
  while (!chunk.FeelsToItsEnd() && !hasFaded() && !chunk.mustWait) {
    const std::int64_t k = steps.begin + chunk.felt++;
    chunk.mustWait = chunk.influence.UnderflowsWith(sweep.LeastFactor(k));
    if (chunk.mustWait) break;
    chunk.influence.Pass(sweep.At(k));
    const bool isBounded = chunk.influence.Size() <= Influence<T>::kLargest;  // not if NaN
    chunk.mustWait = chunk.felt > most || !isBounded;
  }
  return chunk;
}

/// Whether a number is lost when it is added to x. To leave it out of the steps that follow, too,
/// does no more than to round x.
template <class T>
bool IsLost(T added, T x) {
  constexpr Real<T> kHalfUnit = std::numeric_limits<Real<T>>::epsilon() / 4;
  return added == T(0) || Abs1(added) < kHalfUnit * Abs1(x);  // never for NaN and infinity
}

/// Adds to the unknowns of some steps what follows from that which was added to the two before, as
/// far as it changes anything.
template <class Sweep, class T>
void FollowAdded(const Sweep& sweep, Range steps, LastTwo<T> added, T* column) {
  for (std::int64_t k = steps.begin; k < steps.end; ++k) {
    const LastTwo<T> before = UnknownsBefore(sweep, k, column);
    if (IsLost(added.x1, before.x1) && IsLost(added.x2, before.x2)) return;
    added = {sweep.At(k).Solve(0, added.x1, added.x2), added.x1};
    column[sweep.Row(k)] += added.x1;
  }
}

/// Completes the last two unknowns of a chunk, for the chunks that follow; also all that
/// CompleteFelt leaves out.
template <class Sweep, class T>
void CompleteEnd(const Sweep& sweep, const Chunk<T>& chunk, T* column) {
  const auto [begin, end] = chunk.steps;
  const LastTwo<T> before = UnknownsBefore(sweep, begin, column);
  if (!Influence<T>::IsFor(before)) return FollowAdded(sweep, chunk.steps, before, column);
  const LastTwo<T> added = {chunk.influence.OnLast(before), chunk.influence.OnLastButOne(before)};
  if (!chunk.FeelsToItsEnd()) {
    return FollowAdded(sweep, {begin + chunk.felt, end}, added, column);
  }
  column[sweep.Row(end - 1)] += added.x1;
  column[sweep.Row(end - 2)] += added.x2;
}

/// Completes the unknowns that feel those before the chunk, but for the last two, in neighbouring
/// columns.
template <int width, class Sweep, class T>
void CompleteFelt(const Sweep& sweep, const Chunk<T>& chunk, T* b, std::int64_t ldb) {
  const auto [begin, end] = chunk.steps;
  LastTwo<T> before[width];
  for (int j = 0; j < width; ++j) {
    before[j] = UnknownsBefore(sweep, begin, b + j * ldb);
    if (!Influence<T>::IsFor(before[j])) before[j] = {};  // CompleteEnd has done it
  }
  Influence<T> influence;
  for (std::int64_t k = begin; k < std::min(begin + chunk.felt, end - 2); ++k) {
    influence.Pass(sweep.At(k));
    T* const row = b + sweep.Row(k);
    for (int j = 0; j < width; ++j) row[j * ldb] += influence.OnLast(before[j]);
  }
}

/// Solves those of some chunks that need not wait, as if the unknowns before were zero.
template <int count, class Sweep, class T>
void SolveAhead(const Sweep& sweep, Chunk<T>* chunks, int columns, T* b, std::int64_t ldb) {
  const bool isFree = std::none_of(chunks, chunks + count, [](auto& c) { return c.mustWait; });
  if (columns == 1 && isFree) return SubstituteChunks<count>(sweep, chunks, b);
  for (int i = 0; i < count; ++i) {
    if (chunks[i].mustWait) continue;
    SubstituteColumns(sweep, chunks[i].steps, Before::Zero, {0, columns}, b, ldb);
  }
}

/// Goes from chunk to chunk along their ends, and solves those that had to wait.
template <class Sweep, class T>
void CompleteEnds(const Sweep& sweep, const Chunk<T>* chunks, int count, int columns, T* b,
                  std::int64_t ldb) {
  for (const Chunk<T>* chunk = chunks; chunk < chunks + count; ++chunk) {
    if (chunk->mustWait) {
      SubstituteColumns(sweep, chunk->steps, Before::Solved, {0, columns}, b, ldb);
    } else {
      for (int j = 0; j < columns; ++j) CompleteEnd(sweep, *chunk, b + j * ldb);
    }
  }
}

/// Solves some columns by chunks: all threads solve theirs as far as they can alone, one thread
/// goes from chunk to chunk along their ends, and then all threads complete what is between.
template <class Sweep, class T>
void SubstituteByRows(const Sweep& sweep, RowPlan plan, int columns, T* b, std::int64_t ldb) {
  constexpr int kAtOnce = RowPlan::kChunksAtOnce;
  const int count = plan.threads * kAtOnce;
  const auto chunks = AllocateBuffer<Chunk<T>>(count);
  SharedSteps shared(plan.threads);
  if (!chunks || !shared.IsAllocated()) {
    return SubstituteColumns(sweep, {0, sweep.Steps()}, Before::Zero, {0, columns}, b, ldb);
  }

  // Where unknowns feel all others, chunks take four times the work.
  constexpr int kThreadsToMakeUp = 4;
  constexpr std::int64_t kLongMemory = 2000;
  const std::int64_t most = plan.threads > kThreadsToMakeUp ? sweep.Steps() : kLongMemory;
  const auto solveAhead = [&](int round, int first) {
    for (int i = first; i < first + kAtOnce; ++i) {
      const Range steps = Share(sweep.Steps(), count * plan.rounds, round * count + i);
      chunks[i] = ExploreChunk<T>(sweep, steps, most);
    }
    SolveAhead<kAtOnce>(sweep, &chunks[first], columns, b, ldb);
  };
  const auto completeInside = [&](int first) {
    for (int i = first; i < first + kAtOnce; ++i) {
      InBlocks({0, chunks[i].mustWait ? 0 : columns}, [&](auto width, std::int64_t j) {
        CompleteFelt<width>(sweep, chunks[i], b + j * ldb, ldb);
      });
    }
  };
  OnWorkers(plan.threads, [&](int member, int members) {
    auto next = shared.For(member, members);
    next([&](int share) { solveAhead(0, share * kAtOnce); });
    for (int round = 1; round <= plan.rounds; ++round) {
      next([&](int share) {
        if (share == 0) CompleteEnds(sweep, chunks.get(), count, columns, b, ldb);
      });
      next([&](int share) {
        completeInside(share * kAtOnce);
        if (round < plan.rounds) solveAhead(round, share * kAtOnce);
      });
    }
  });
}

// ---- all columns -----------------------------------------------------------------------------

/// Solves the nrhs columns of B.
template <class Sweep, class T>
[[gnu::noinline]] void SolveColumns(const Sweep& sweep, int nrhs, T* b, std::int64_t ldb) {
  if (IsSmall(sweep.Steps(), nrhs)) {
    return SubstituteColumns(sweep, {0, sweep.Steps()}, Before::Zero, {0, nrhs}, b, ldb);
  }
  const ColumnPlan plan = PlanColumns(sweep.Steps(), nrhs, Sweep::kBytesPerStep, sizeof(T));
  OnWorkers(plan.threads, [&](int member, int members) {
    const Range columns = Share(plan.whole, members, member);
    SubstituteColumns(sweep, {0, sweep.Steps()}, Before::Zero, columns, b, ldb);
  });
  if (plan.whole < nrhs) {
    SubstituteByRows(sweep, plan.rows, nrhs - plan.whole, b + plan.whole * ldb, ldb);
  }
}

/// The same for a single one; if it is short, at once.
template <class Sweep, class T>
void SolveColumn(const Sweep& sweep, T* b) {
  if (!IsSmall(sweep.Steps(), 1)) return SolveColumns(sweep, 1, b, sweep.Steps());
  Substitute<1>(sweep, {0, sweep.Steps()}, Before::Zero, b, 0);
}

}  // namespace qlapack
