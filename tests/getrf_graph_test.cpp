#include "lapack/lu/getrf_graph.h"

#include <gtest/gtest.h>

#include <vector>

#include "support/threads.h"

namespace qlapack {
namespace {

using Number = std::uint64_t;

/// Depends on the order of what is mixed in.
void Mix(Number& into, Number x) { into = (into ^ x) * 0x9e3779b97f4a7c15u + 1; }

/// Does with one number for each part of the matrix what the factorization does with blocks: what
/// a task reads and writes, and which of it the members of a team share.
class TinyFactorization {
 public:
  TinyFactorization(int panels, int blockColumns)
      : panels_(panels), columns_(blockColumns), ring_(LuTaskDag::kWindow) {
    for (Number& x : columns_[0].rows) x = 1;
    ring_[0] = columns_[0];
  }

  void Run(const LuTask& task) {
    const auto& [k, j, team] = task;
    Column& column = columns_[j];
    if (k > j) return Mix(column.interchanged, columns_[k].head);
    const Column& panel = k < j ? ring_[k % LuTaskDag::kWindow] : column;
    if (team.IsLeader()) {
      Mix(column.head, panel.head + k);
      if (k < j) Mix(column.head, columns_[k].interchanged);
    }
    team.Wait();
    for (int i = team.rank; i < kRows; i += team.members) {
      Mix(column.rows[i], column.head + panel.rows[i]);
      if (k == j) ring_[k % LuTaskDag::kWindow].rows[i] = column.rows[i];
    }
    if (k == j && team.IsLeader()) ring_[k % LuTaskDag::kWindow].head = column.head;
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

 private:
  static constexpr int kRows = 4;
  struct Column {
    Number head = 0;
    Number interchanged = 0;
    Number rows[kRows] = {};
  };

  int panels_;
  std::vector<Column> columns_;
  std::vector<Column> ring_;
};

std::vector<Number> FactorOnThreads(int panels, int blockColumns, const TeamPartition& partition) {
  LuTaskDag graph(panels, blockColumns);
  TinyFactorization matrix(panels, blockColumns);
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
        ASSERT_EQ(FactorOnThreads(panels, blockColumns, partition), expected)
            << panels << " panels, " << blockColumns << " block columns, " << partition.threads
            << " threads in teams of " << partition.panelTeam << " and " << partition.updateTeam;
      }
    }
  }
}

}  // namespace
}  // namespace qlapack
