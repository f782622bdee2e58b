// The order of work when a matrix is inverted from its factors.
#pragma once

#include "threads/task_graph.h"

namespace qlapack {

/// What a phase does to the tiles. They are numbered in the order of the work, in which every
/// triangle is an upper one.
///
///     phase      tiles    steps k         step k on tile (i, j) reads
///     Invert     i <= j   i, ..., j       the copy of column j; for k < j tile (i, k), finished
///     Solve      all      0, ..., j       the same
///     Multiply   i <= j   j, j + 1, ...   the copy of column k
///
/// So the copy of a column is made before any of its tiles is changed.
enum class InverseWork { Invert, Solve, Multiply };

/// Steps k, ..., k + steps - 1 on tile (i, j), which all read the same copy. Without steps: the
/// copy of column j is to be made.
struct InverseTask {
  InverseWork work;
  int i;
  int j;
  int k;
  int steps;

  bool IsCopy() const { return steps == 0; }
};

/// Hands out the tasks of a phase, those with the oldest copy first. The copy of column j + window
/// takes the place of that of column j, when that has served all of its tiles.
class InversePhase {
 public:
  InversePhase(InverseWork work, int blocks, int window);
  bool IsAllocated() const { return words_ != nullptr; }

  /// Leaves all but so many columns alone. The phase is over when all of its tasks are done.
  Found<InverseTask> Look(int columns);
  void Done(const InverseTask& task);

  bool IsProduct() const { return work_ == InverseWork::Multiply; }
  /// How many rows are finished, from the last one on. Not for products.
  int FinishedLastRows() const;

 private:
  std::optional<InverseTask> ClaimWithCopy(int copy);
  std::optional<InverseTask> Claim(int i, int j, int copy);
  int ReadySteps(int i, int j, int k, int copy) const;
  bool IsFinished(int i, int j) const { return FirstStep(i, j) + step::Value(State(i, j)) > j; }

  int RowsOf(int j) const { return work_ == InverseWork::Solve ? blocks_ : j + 1; }
  int FirstStep(int i, int j) const {
    return IsProduct() ? j : work_ == InverseWork::Invert ? i : 0;
  }
  int TilesWithCopy(int j) const { return IsProduct() ? (j + 1) * (j + 2) / 2 : RowsOf(j); }

  /// That of a tile counts from its first step on.
  int& State(int i, int j) const { return words_[std::int64_t{j} * blocks_ + i]; }
  int& StateOfCopy(int j) const { return State(j, blocks_); }
  int& TilesServed(int j) const { return State(j, blocks_ + 1); }

  const InverseWork work_;
  const int blocks_;
  const int window_;
  const StepWords words_;

  SharedCounter servedCopies_;  // nobody needs these any more
};

/// Hands out the tasks of both phases, those of Invert first.
class InverseTaskDag {
 public:
  bool IsAllocated() const { return first_.IsAllocated() && second_.IsAllocated(); }

  /// A task for the calling thread; waits for one to become ready. None when all are done.
  std::optional<InverseTask> Next();
  void Done(const InverseTask& task);

 protected:
  InverseTaskDag(InverseWork second, int blocks, int window);

 private:
  Found<InverseTask> Look();

  const int blocks_;
  InversePhase first_;
  InversePhase second_;
};

/// Solve begins when Invert is done: so their copies can have the same room.
struct GetriTaskDag : InverseTaskDag {
  GetriTaskDag(int blocks, int window) : InverseTaskDag(InverseWork::Solve, blocks, window) {}
};

/// Column j of Multiply is row blocks - 1 - j of Invert. It is copied as soon as it is finished: no
/// other row reads it.
struct PotriTaskDag : InverseTaskDag {
  PotriTaskDag(int blocks, int window) : InverseTaskDag(InverseWork::Multiply, blocks, window) {}
};

}  // namespace qlapack
