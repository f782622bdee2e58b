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
/// a task reads and writes, and which of it the members of a team share.
///
/// Each member may be held up before it reads what others have left, and between copying a panel
/// and its other work. It goes on with what is in the copy then.
class TinyFactorization {
 public:
  TinyFactorization(int panels, int blockColumns)
      : panels_(panels), columns_(blockColumns), ring_(LuTaskDag::kWindow) {
    for (Number& x : columns_[0].rows) x = 1;
    ring_[0] = columns_[0];
  }

  void Run(const LuTask& task) {
    const auto& [k, j, team, last] = task;
    if (k == j) return Factor(k, team);
    for (int panel = k; panel <= last; ++panel) {
      hold();
      if (k < j) {
        Update(panel, j, team);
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

  std::vector<Number> ValuesInOrder() {
    const int blockColumns = columns_.size();
    for (int k = 0; k < panels_; ++k) {
      if (k > 0) Run({k, k, kAlone});
      for (int j = k + 1; j < blockColumns; ++j) Run({k, j, kAlone});
    }
    for (int k = 1; k < panels_; ++k) {
      for (int j = 0; j < k; ++j) Run({k, j, kAlone});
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

  Column& Copy(int k) { return ring_[k % LuTaskDag::kWindow]; }

  void Factor(int k, const Team& team) {
    Column& panel = columns_[k];
    if (team.IsLeader()) Mix(panel.head, k);
    team.Wait();
    if (team.IsLeader()) Copy(k).head = panel.head;
    for (int i = team.rank; i < kRows; i += team.members) {
      Mix(panel.rows[i], panel.head);
      Copy(k).rows[i] = panel.rows[i];
    }
    hold();
    for (int i = team.rank; i < kRows; i += team.members) panel.rows[i] = Copy(k).rows[i];
  }

  void Update(int k, int j, const Team& team) {
    Column& column = columns_[j];
    if (team.IsLeader()) {
      Mix(column.head, Copy(k).head);
      Mix(column.head, columns_[k].interchanged);
    }
    team.Wait();
    for (int i = team.rank; i < kRows; i += team.members) {
      Mix(column.rows[i], column.head + Copy(k).rows[i]);
    }
  }

  int panels_;
  std::vector<Column> columns_;
  std::vector<Column> ring_;
};

std::vector<Number> FactorOnThreads(int panels, int blockColumns, const TeamPartition& partition,
                                    const std::function<void()>& hold) {
  LuTaskDag graph(panels, blockColumns);
  graph.BeginWithPanel();
  TinyFactorization matrix(panels, blockColumns);
  matrix.hold = hold;
  std::vector<LuTeam> teams(partition.TeamCount());
  for (LuTeam& team : teams) {
    BarrierInit(&team.barrier, &team == &teams[0] ? partition.panelTeam : partition.updateTeam);
  }
  OnThreads(partition.threads, [&](int thread) {
    LuWorker worker(graph, partition, teams.data(), thread);
    WorkOn(worker, [&](const LuTask& task) { matrix.Run(task); });
  });
  return matrix.Values();
}

TEST(LuTaskDag, OrdersTheTasksForAnyNumberOfThreadsAndTeams) {
  constexpr struct {
    int panels, blockColumns;
  } kShapes[] = {{1, 2}, {1, 9}, {2, 2}, {3, 3}, {3, 12}, {9, 9}, {24, 24}, {20, 21}};
  constexpr TeamPartition kPartitions[] = {{1},       {2},       {3},       {8},
                                           {2, 2, 1}, {3, 1, 2}, {3, 2, 1}, {4, 2, 2},
                                           {6, 1, 2}, {7, 2, 2}, {8, 4, 3}};
  for (const auto& [panels, blockColumns] : kShapes) {
    const auto expected = TinyFactorization(panels, blockColumns).ValuesInOrder();
    for (const TeamPartition& partition : kPartitions) {
      for (int run = 0; run < 5; ++run) {
        ASSERT_EQ(FactorOnThreads(panels, blockColumns, partition, [] {}), expected)
            << panels << " panels, " << blockColumns << " block columns, " << partition.threads
            << " threads in teams of " << partition.panelTeam << " and " << partition.updateTeam;
      }
    }
  }
}

TEST(LuTaskDag, KeepsWhatASlowTaskNeeds) {
  const int panels = 6;
  const int blockColumns = 7;
  const auto expected = TinyFactorization(panels, blockColumns).ValuesInOrder();
  for (const TeamPartition& partition : {TeamPartition{2}, {3}, {3, 1, 2}, {4, 2, 2}}) {
    HoldEachTaskOnce([&](const auto& hold) {
      EXPECT_EQ(FactorOnThreads(panels, blockColumns, partition, hold), expected)
          << partition.threads << " threads in teams of " << partition.panelTeam << " and "
          << partition.updateTeam;
    });
  }
}

}  // namespace
}  // namespace qlapack
