// Divide and conquer: a tridiagonal matrix is cut into leaves of at most 25 rows,
//
//     T = diag(T1, T2, ...) + sum |e| v v^T    with the two entries of v that are not 0 at a cut,
//
// and these are solved and merged in pairs until one is left. Most of the work is in the last
// merges, which all threads share step by step; below them there are merges enough for each thread
// to have its own.

#include "lapack/eigen/stedc_tree.h"

#include <algorithm>
#include <cmath>

#include "frame/buffer.h"
#include "lapack/eigen/stedc.h"
#include "lapack/eigen/stedc_graph.h"
#include "lapack/eigen/steqr.h"
#include "threads/shared_steps.h"

namespace qlapack {
namespace {

/// The matrix as a binary tree of blocks: the leaves are level 0, the whole is the last level.
class BlockTree {
 public:
  explicit BlockTree(int n) : n_(n) {
    while (((n - 1) >> levels_) + 1 > kLargestLeaf) ++levels_;
  }
  int Levels() const { return levels_; }
  int Blocks(int level) const { return 1 << (levels_ - level); }
  /// The first row of a block, and so the end of the one before.
  int FirstRow(int level, int block) const { return std::int64_t{n_} * block >> (levels_ - level); }

 private:
  int n_;
  int levels_ = 0;
};

/// The merges that are left to single threads: those of the levels where there are several for each
/// of them, and of blocks too small to share.
int LevelsOfSingleThreads(const BlockTree& tree, int n, int threads) {
  constexpr int kMergesEach = 2;
  constexpr int kSmallestMerged = 150;
  int level = tree.Levels();
  if (threads == 1) return level;
  while (level > 0 && tree.Blocks(level) < kMergesEach * threads &&
         (n >> (tree.Levels() - level)) >= kSmallestMerged) {
    --level;
  }
  return level;
}

template <class R>
class DivideAndConquer {
 public:
  DivideAndConquer(const MergeArrays<R>& arrays, int threads)
      : arrays_(arrays),
        tree_(arrays.n),
        singleLevels_(LevelsOfSingleThreads(tree_, arrays.n, threads)),
        threads_(threads),
        steps_(threads),
        grid_(tree_.Blocks(0), singleLevels_),
        rotations_(AllocateBuffer<VectorRotation<R>>(arrays.n)),
        merges_(AllocateBuffer<Merge<R>>(tree_.Blocks(singleLevels_))) {
    arrays_.rotations = rotations_.get();
  }
  bool IsAllocated() const {
    return steps_.IsAllocated() && grid_.IsAllocated() && rotations_ && merges_;
  }

  bool Run() {
    CutIntoLeaves();
    OnWorkers(threads_, [&](int member, int members) {
      auto next = steps_.For(member, members);
      next([&](int) { grid_.Work([&](const MergeTask& task) { RunAlone(task); }); });
      for (int level = singleLevels_ + 1; level <= tree_.Levels(); ++level) MergeLevel(level, next);
    });
    return hasFailed_ == 0;
  }

 private:
  void CutIntoLeaves() {
    for (int leaf = 1; leaf < tree_.Blocks(0); ++leaf) {
      const int cut = tree_.FirstRow(0, leaf);
      const R coupling = std::abs(arrays_.e[cut - 1]);
      arrays_.d[cut - 1] -= coupling;
      arrays_.d[cut] -= coupling;
    }
  }

  void RunAlone(const MergeTask& task) {
    if (task.level == 0) return SolveLeaf(task.index);
    Merge<R> merge = MergeOf(task);
    merge.Deflate();
    merge.SetAside(kAlone);
    FindRoots(merge, kAlone);
    merge.RefineWeights(kAlone);
    merge.MultiplyVectors(kAlone);
  }

  /// All threads share each step of all merges.
  void MergeLevel(int level, SharedSteps::Member& next) {
    const int count = tree_.Blocks(level);
    next([&](int share) {
      for (int i = share; i < count; i += threads_) {
        merges_[i] = MergeOf({level, i});
        merges_[i].Deflate();
      }
    });
    // Each merge ranks the shares anew, so that small ones, which are for a few, go to others.
    const auto forEachMerge = [&](auto work) {
      next([&](int share) {
        for (int i = 0; i < count; ++i) {
          work(merges_[i], Team{threads_, (share + i * threads_ / count) % threads_});
        }
      });
    };
    forEachMerge([](Merge<R>& merge, const Team& team) { merge.SetAside(team); });
    forEachMerge([this](Merge<R>& merge, const Team& team) { FindRoots(merge, team); });
    forEachMerge([](Merge<R>& merge, const Team& team) { merge.RefineWeights(team); });
    forEachMerge([](Merge<R>& merge, const Team& team) { merge.MultiplyVectors(team); });
  }

  void FindRoots(Merge<R>& merge, const Team& team) {
    if (!merge.FindRoots(team)) AtomicStore(&hasFailed_, 1);
  }

  void SolveLeaf(int leaf) {
    const std::int64_t first = tree_.FirstRow(0, leaf);
    const int order = tree_.FirstRow(0, leaf + 1) - first;
    int info = 0;
    Steqr("I", &order, arrays_.d + first, arrays_.e + first,
          arrays_.q + first + first * arrays_.ldq, &arrays_.ldq, arrays_.spare + first * arrays_.n,
          &info);
    if (info != 0) AtomicStore(&hasFailed_, 1);
  }

  Merge<R> MergeOf(const MergeTask& task) const {
    const int below = task.level - 1;
    const int half = 2 * task.index;
    return {arrays_, tree_.FirstRow(below, half), tree_.FirstRow(below, half + 1),
            tree_.FirstRow(below, half + 2)};
  }

  MergeArrays<R> arrays_;
  const BlockTree tree_;
  const int singleLevels_;
  const int threads_;
  SharedSteps steps_;
  MergeTaskGrid grid_;
  const Buffer<VectorRotation<R>> rotations_;
  const Buffer<Merge<R>> merges_;
  int hasFailed_ = 0;
};

}  // namespace

template <class R>
std::optional<bool> SolveByMerging(const MergeArrays<R>& arrays, int threads) {
  DivideAndConquer<R> solver(arrays, threads);
  if (!solver.IsAllocated()) return std::nullopt;
  return solver.Run();
}

template std::optional<bool> SolveByMerging(const MergeArrays<float>&, int);
template std::optional<bool> SolveByMerging(const MergeArrays<double>&, int);

}  // namespace qlapack
