// The order of work of an update of a triangle, whose tiles don't depend on each other.
#pragma once

#include "frame/options.h"
#include "threads/task_graph.h"

namespace qlapack {

/// A tile of the upper triangle, column >= level, or its mirror image in the lower one.
struct TilePair {
  int column;
  int level;

  bool operator==(const TilePair&) const = default;
};

/// Hands out each tile once, when its block row is ready: level by level, and within a level from
/// the diagonal on.
class TileTaskQueue {
 public:
  /// For tiles x tiles. Check IsAllocated() before use.
  TileTaskQueue(int tiles, Triangle triangle)
      : tiles_(tiles),
        triangle_(triangle),
        words_(AllocateZeroed<int>((std::int64_t{tiles} + 1) * tiles)) {}
  bool IsAllocated() const { return words_ != nullptr; }

  /// Whoever gets a tile of this block row sees all that the calling thread has written.
  void SetReady(int row) { AtomicStore(&Ready(row), 1); }

  /// A tile for the calling thread; waits for one to become ready. None when all are handed out.
  std::optional<TilePair> Next() {
    return WaitForTask<TilePair>([this] { return Look(); });
  }
  void Done(const TilePair& tile) { step::Finish(State(tile), 0); }

 private:
  Found<TilePair> Look() {
    const int level = level_.Load();
    if (level == tiles_) return Found<TilePair>::Over();
    bool isAnyFree = false;
    for (TilePair tile = {level, level}; tile.column < tiles_; ++tile.column) {
      if (step::Value(State(tile)) != 0) continue;
      isAnyFree = true;
      const int row = triangle_ == Triangle::Lower ? tile.column : level;
      if (AtomicLoad(&Ready(row)) == 1 && step::Claim(State(tile), 0)) return tile;
    }
    if (!isAnyFree) level_.Exchange(level, level + 1);
    return Found<TilePair>::Nothing();
  }

  int& State(const TilePair& tile) const {
    return words_[std::int64_t{tile.level} * tiles_ + tile.column];
  }
  int& Ready(int row) const { return words_[std::int64_t{tiles_} * tiles_ + row]; }

  const int tiles_;
  const Triangle triangle_;
  const StepWords words_;  // the states of the tiles, then whether each block row is ready
  SharedCounter level_;    // all tiles of the levels before it are handed out
};

}  // namespace qlapack
