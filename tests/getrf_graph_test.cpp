/*
 * Runs the task graph on real threads over a small array of mixed numbers and compares the outcome
 * with the same work done in plain sequential order. Because the mixing depends on order, a task
 * that runs too early, runs twice or reads an overwritten copy almost surely changes the final
 * numbers. Each run builds a fresh graph, meeting place and matrix, which the threads share, while
 * each thread takes tasks through a worker of its own. One test varies shapes, teams and arriving
 * threads; the other passes in a delay between reads.
 */
#include "lapack/lu/getrf_graph.h"

#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "support/threads.h"

namespace qlapack {
namespace {

using Number = std::uint64_t;

/// Depends on the order of what is mixed in.
void Mix(Number& into, Number x) { into = (into ^ x) * 0x9e3779b97f4a7c15u + 1; }

/// Does with one number for each part of the matrix what the factorization does with blocks: what
/// a task reads and writes, and which of it several threads share.
///
/// Each may be held up before it reads what others have left, and between copying a panel and its
/// other work. It goes on with what is in the copy then.
class TinyFactorization {
 public:
  TinyFactorization(int panels, int blockColumns)
      : panels_(panels), columns_(blockColumns), ring_(LuTaskDag::kWindow) {}

  // Handles three kinds of task. With k == j it factors panel k; with k < j it updates column j by
  // panels k to last in ascending order, so {2, 5, 4} applies panels 2, 3 and 4 to column 5; with
  // k > j it passes the interchanges of those panels to column j on their left.
  void Run(const LuTask& task) {
    const auto& [k, j, last, next] = task;
    if (k == j) return Factor(k, next);
    for (int panel = k; panel <= last; ++panel) {
      hold();
      if (k < j) {
        Update(panel, j);
      } else {
        Mix(columns_[j].interchanged, columns_[panel].head);
      }
    }
  }

  std::vector<Number> Values() const {
    std::vector<Number> values;
    for (const Column& column : columns_) {
      values.insert(values.end(), {column.head, column.interchanged});
      values.insert(values.end(), column.rows, column.rows + kRows);
    }
    return values;
  }

  // Works on this object itself, so it needs a fresh one. All updates come before any interchange
  // to the left.
  std::vector<Number> ValuesInOrder() {
    const int blockColumns = columns_.size();
    for (int k = 0; k < panels_; ++k) {
      for (int j = k; j < blockColumns; ++j) Run({k, j, k, {}});
    }
    for (int k = 1; k < panels_; ++k) {
      for (int j = 0; j < k; ++j) Run({k, j, k, {}});
    }
    return Values();
  }

  std::function<void()> hold = [] {};

 private:
  static constexpr int kRows = 4;
  struct Column {
    Number head = 0;
    Number interchanged = 0;
    Number rows[kRows] = {};
  };

  // Panels k and k + kWindow share a slot, so the later one must not be factored before the last
  // reader of the earlier copy is done.
  Column& Copy(int k) { return ring_[k % LuTaskDag::kWindow]; }

  void Factor(int k, const Steps& next) {
    Column& panel = columns_[k];
    next([&](int share) {
      if (share == 0) Mix(panel.head, k);
    });
    // Every share reads the head that share 0 wrote in the step before, so that step must be over
    // first.
    next([&](int share) {
      if (share == 0) Copy(k).head = panel.head;
      // Shares take rows in strides and never write the same one: of 3 shares, share 0 has rows 0
      // and 3. Shares from 4 on have none.
      for (int i = share; i < kRows; i += next.Shares()) {
        Mix(panel.rows[i], panel.head);
        Copy(k).rows[i] = panel.rows[i];
      }
      hold();
      for (int i = share; i < kRows; i += next.Shares()) panel.rows[i] = Copy(k).rows[i];
    });
  }

  void Update(int k, int j) {
    Column& column = columns_[j];
    Mix(column.head, Copy(k).head);
    // In sequential order this is still 0 here, so an interchange that reaches column k before its
    // last update is read shows as a difference.
    Mix(column.head, columns_[k].interchanged);
    hold();
    for (int i = 0; i < kRows; ++i) Mix(column.rows[i], column.head + Copy(k).rows[i]);
  }

  int panels_;
  std::vector<Column> columns_;
  std::vector<Column> ring_;
};

std::vector<Number> FactorOnThreads(int panels, int blockColumns, const LuTeamSizes& sizes,
                                    int coming, const std::function<void()>& hold) {
  LuTaskDag graph(panels, blockColumns);
  const LuMeetingPlace place(sizes);
  TinyFactorization matrix(panels, blockColumns);
  // Set before the threads start, since they read it without a lock.
  matrix.hold = hold;
  OnThreads(coming, [&](int) {
    LuWorker worker(graph, place);
    WorkOn(worker, [&](const LuTask& task) { matrix.Run(task); });
  });
  return matrix.Values();
}

TEST(LuTaskDag, OrdersTheTasksForAnyNumberOfThreadsAndTeams) {
  constexpr struct {
    int panels, blockColumns;
  } kShapes[] = {{1, 2}, {1, 9}, {2, 2}, {3, 3}, {3, 12}, {9, 9}, {24, 24}, {20, 21}};
  constexpr LuTeamSizes kSizes[] = {{1},       {2},    {3},    {8},       {2, 2},
                                    {3, 1, 3}, {3, 2}, {4, 2}, {7, 2, 5}, {8, 4, 2}};
  for (const auto& [panels, blockColumns] : kShapes) {
    const auto expected = TinyFactorization(panels, blockColumns).ValuesInOrder();
    for (const LuTeamSizes& sizes : kSizes) {
      // Schedules differ from run to run, hence the repeats. The last run sends one thread, which
      // must finish alone what was planned for a team.
      for (const int coming : {sizes.threads, sizes.threads, sizes.threads, 1}) {
        ASSERT_EQ(FactorOnThreads(panels, blockColumns, sizes, coming, [] {}), expected)
            << panels << " panels, " << blockColumns << " block columns, " << coming << " of "
            << sizes.threads << " threads in teams of " << sizes.panelTeam << " and "
            << sizes.firstTeam;
      }
    }
  }
}

TEST(LuTaskDag, KeepsWhatASlowTaskNeeds) {
  const int panels = 6;
  const int blockColumns = 7;
  const auto expected = TinyFactorization(panels, blockColumns).ValuesInOrder();
  for (const LuTeamSizes& sizes : {LuTeamSizes{2}, {3}, {3, 2}, {4, 2, 3}}) {
    HoldEachTaskOnce([&](const auto& hold) {
      EXPECT_EQ(FactorOnThreads(panels, blockColumns, sizes, sizes.threads, hold), expected)
          << sizes.threads << " threads in teams of " << sizes.panelTeam << " and "
          << sizes.firstTeam;
    });
  }
}

}  // namespace
}  // namespace qlapack
