// Substitution in the columns of B, shared by threads: whole columns each while there are enough,
// and chunks of the rows of those that are left over.
#pragma once

#include <type_traits>

#include "frame/buffer.h"
#include "lapack/tridiagonal_systems/planning.h"
#include "lapack/tridiagonal_systems/sweep.h"
#include "threads/threads.h"
#include "threads/waiting_team.h"

namespace qlapack {

/// Calls solve(width, j) for blocks of 8, 4, 2 and 1 columns, with the width as a type: columns
/// side by side hide how long each waits for its last unknown.
template <int widest = 8, class Solve>
void InBlocks(const Range& columns, const Solve& solve) {
  std::int64_t j = columns.begin;
  for (; columns.end - j >= widest; j += widest) solve(std::integral_constant<int, widest>(), j);
  if constexpr (widest > 1) InBlocks<widest / 2>({j, columns.end}, solve);
}

/// The unknown of step k in one column, which is solved that far; 0 before the first step.
template <class Sweep, class T>
T UnknownOf(const Sweep& sweep, std::int64_t k, const T* column) {
  return k < 0 ? T(0) : column[sweep.Row(k)];
}

/// What the unknowns before some steps are taken for.
enum class Before { Zero, Solved };

/// Solves some steps in neighbouring columns.
template <int width, class Sweep, class T>
void Substitute(const Sweep& sweep, Range steps, Before before, T* b, std::int64_t ldb) {
  T x1[width], x2[width];
  for (int j = 0; j < width; ++j) {
    const bool isSolved = before == Before::Solved;
    x1[j] = isSolved ? UnknownOf(sweep, steps.begin - 1, b + j * ldb) : T(0);
    x2[j] = isSolved ? UnknownOf(sweep, steps.begin - 2, b + j * ldb) : T(0);
  }
  for (std::int64_t k = steps.begin; k < steps.end; ++k) {
    const auto step = sweep.At(k);
    T* const row = b + sweep.Row(k);
    for (int j = 0; j < width; ++j) {
      const T x = step.Solve(row[j * ldb], x1[j], x2[j]);
      row[j * ldb] = x;
      x2[j] = x1[j];
      x1[j] = x;
    }
  }
}

// ---- by rows ---------------------------------------------------------------------------------

/// What the two unknowns before a chunk add to those in it. Most systems forget: a few hundred
/// steps on, they add nothing.
template <class T>
class Influence {
 public:
  template <class Step>
  void Pass(const Step& step) {
    for (int i = 0; i < 2; ++i) {
      const T next = step.Solve(0, last_[i], lastButOne_[i]);
      lastButOne_[i] = last_[i];
      last_[i] = next;
    }
  }

  /// On the unknown of the last step passed, and of the one before.
  T OnLast(T x1, T x2) const { return last_[0] * x1 + last_[1] * x2; }
  T OnLastButOne(T x1, T x2) const { return lastButOne_[0] * x1 + lastButOne_[1] * x2; }

  Real<T> Size() const {
    return Abs1(last_[0]) + Abs1(last_[1]) + Abs1(lastButOne_[0]) + Abs1(lastButOne_[1]);
  }

 private:
  T last_[2] = {1, 0};
  T lastButOne_[2] = {0, 1};
};

/// A chunk that is solved as if all unknowns before it were zero.
template <class T>
struct alignas(128) Chunk {
  Range steps;
  std::int64_t felt;  ///< the first steps that feel the unknowns before
  Influence<T> atEnd;

  /// Nothing is solved yet: the chunk has to wait for the unknowns before it.
  bool mustWait;
};

/// Finds out what a chunk feels of the unknowns before it, in so many steps at most. It has to wait
/// for them when that takes longer, and when their influence grows: that would magnify rounding
/// errors, or overflow.
template <class T, class Sweep>
Chunk<T> ExploreChunk(const Sweep& sweep, Range steps, std::int64_t most) {
  using R = Real<T>;
  constexpr R kNothing = std::numeric_limits<R>::min() / std::numeric_limits<R>::epsilon();
  constexpr R kTooLarge = 1000;
  Chunk<T> chunk = {steps, 0, {}, false};
  while (chunk.felt < steps.Count() && chunk.atEnd.Size() > kNothing && !chunk.mustWait) {
    chunk.atEnd.Pass(sweep.At(steps.begin + chunk.felt++));
    chunk.mustWait = chunk.felt > most || !(chunk.atEnd.Size() <= kTooLarge);  // also for NaN
  }
  return chunk;
}

/// Completes the last two unknowns of a chunk in every column.
template <class Sweep, class T>
void CompleteEnd(const Sweep& sweep, const Chunk<T>& chunk, int columns, T* b, std::int64_t ldb) {
  for (int j = 0; j < columns; ++j) {
    T* const column = b + j * ldb;
    const T x1 = UnknownOf(sweep, chunk.steps.begin - 1, column);
    const T x2 = UnknownOf(sweep, chunk.steps.begin - 2, column);
    column[sweep.Row(chunk.steps.end - 1)] += chunk.atEnd.OnLast(x1, x2);
    column[sweep.Row(chunk.steps.end - 2)] += chunk.atEnd.OnLastButOne(x1, x2);
  }
}

/// Completes the others, in neighbouring columns.
template <int width, class Sweep, class T>
void CompleteInside(const Sweep& sweep, const Chunk<T>& chunk, T* b, std::int64_t ldb) {
  const auto [begin, end] = chunk.steps;
  T x1[width], x2[width];
  for (int j = 0; j < width; ++j) {
    x1[j] = UnknownOf(sweep, begin - 1, b + j * ldb);
    x2[j] = UnknownOf(sweep, begin - 2, b + j * ldb);
  }
  Influence<T> influence;
  for (std::int64_t k = begin; k < std::min(begin + chunk.felt, end - 2); ++k) {
    influence.Pass(sweep.At(k));
    T* const row = b + sweep.Row(k);
    for (int j = 0; j < width; ++j) row[j * ldb] += influence.OnLast(x1[j], x2[j]);
  }
}

/// Solves some columns by chunks: all threads solve theirs as far as they can alone, one thread
/// goes from chunk to chunk along their ends, and then all threads complete what is between.
template <class Sweep, class T>
void SubstituteByRows(const Sweep& sweep, RowPlan plan, int columns, T* b, std::int64_t ldb) {
  const auto substitute = [=](Range steps, Before before) {
    InBlocks({0, columns}, [=](auto width, std::int64_t j) {
      Substitute<width>(sweep, steps, before, b + j * ldb, ldb);
    });
  };
  const auto chunks = AllocateBuffer<Chunk<T>>(plan.threads);
  if (!chunks) return substitute({0, sweep.Steps()}, Before::Solved);

  // Where unknowns feel all others, chunks take four times the work.
  constexpr int kThreadsToMakeUp = 4;
  constexpr std::int64_t kLongMemory = 2000;
  const std::int64_t most = plan.threads > kThreadsToMakeUp ? sweep.Steps() : kLongMemory;
  OnWaitingTeam(plan.threads, [&](const Team& team) {
    const int member = team.rank, members = team.members;
    for (int round = 0; round < plan.rounds; ++round) {
      for (int i = member; i < plan.threads; i += members) {
        const int number = round * plan.threads + i;
        const Range steps = Share(sweep.Steps(), plan.threads * plan.rounds, number);
        chunks[i] = ExploreChunk<T>(sweep, steps, most);
        if (!chunks[i].mustWait) substitute(chunks[i].steps, Before::Zero);
      }
      team.Wait();
      for (int i = 0; member == 0 && i < plan.threads; ++i) {
        if (chunks[i].mustWait) {
          substitute(chunks[i].steps, Before::Solved);
        } else {
          CompleteEnd(sweep, chunks[i], columns, b, ldb);
        }
      }
      team.Wait();
      for (int i = member; i < plan.threads; i += members) {
        if (chunks[i].mustWait) continue;
        InBlocks({0, columns}, [&](auto width, std::int64_t j) {
          CompleteInside<width>(sweep, chunks[i], b + j * ldb, ldb);
        });
      }
    }
  });
}

// ---- all columns -----------------------------------------------------------------------------

/// Solves the nrhs columns of B.
template <class Sweep, class T>
void SolveSweep(const Sweep& sweep, int nrhs, T* b, std::int64_t ldb) {
  const ColumnPlan plan = PlanColumns(sweep.Steps(), nrhs, Sweep::kBytesPerStep, sizeof(T));
  OnTeam(plan.threads, [&](int member, int members) {
    InBlocks(Share(plan.whole, members, member), [&](auto width, std::int64_t j) {
      Substitute<width>(sweep, {0, sweep.Steps()}, Before::Solved, b + j * ldb, ldb);
    });
  });
  if (plan.whole < nrhs) {
    SubstituteByRows(sweep, plan.rows, nrhs - plan.whole, b + plan.whole * ldb, ldb);
  }
}

}  // namespace qlapack
