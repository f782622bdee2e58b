// A product that threads share.
#pragma once

#include <cmath>

#include "gemm/worker.h"
#include "threads/task_graph.h"

namespace qlapack {

/// The rows and columns of parts in which `threads` threads take C: as square as the divisors
/// allow.
struct ThreadGrid {
  int rows;
  int columns;
};

inline ThreadGrid ThreadGridSplit(int threads, std::int64_t m, std::int64_t n) {
  const double ideal = std::sqrt(static_cast<double>(m * threads / n));
  int rows = static_cast<int>(std::clamp(ideal, 1.0, static_cast<double>(threads)));
  while (threads % rows != 0) --rows;
  return {rows, threads / rows};
}

/// Each thread begins with a part of C of its own. Who is done takes blocks of rows over from those
/// who are late: they may have a slower core, or only half of one. Without the memory for that,
/// each does just its own.
template <class T>
class SharedProduct {
 public:
  SharedProduct(const GemmProduct<T>& product, int parts)
      : product_(product),
        parts_(parts),
        grid_(ThreadGridSplit(parts, product.a.lines, product.b.lines)),
        isDirect_(IsFasterDirectly(product, Rows(0), Columns(0))),
        depth_(std::min(product.a.depth, GemmTraits<T>::kKc)),
        blockRows_(isDirect_ ? kRowsAtOnce : RowsOfBlock<T>(Rows(0).Count(), depth_)),
        blockColumns_(std::min(Columns(0).Count(), ColumnsWithin<T>(kLargeBytes, depth_))),
        blocks_((Rows(0).Count() + blockRows_ - 1) / blockRows_),
        words_(AllocateZeroed<int>(parts * blocks_)),
        roomForB_(isDirect_ ? nullptr : AllocateBuffer<T>(parts * blockColumns_ * depth_)) {}

  bool IsAllocated() const { return words_ && (isDirect_ || roomForB_); }

  void Work(int member, int members) const {
    const Range mine = Share(parts_, members, member);
    if (!IsAllocated()) {
      for (std::int64_t part = mine.begin; part < mine.end; ++part) {
        GemmTeamWorker(product_, Rows(part), Columns(part));
      }
      return;
    }
    const bool doesPackA = !isDirect_ && !product_.a.IsPacked();
    OnStack<T>(doesPackA ? blockRows_ * depth_ : 0, [&](T* room) {
      const GemmBlocking<T> blocking = {blockRows_, blockColumns_, room,
                                        roomForB_.get() + member * blockColumns_ * depth_};
      for (std::int64_t part = mine.begin; part < mine.end; ++part) {
        Compute(part, blocking, [&](std::int64_t block, int step, auto work) {
          int& word = Word(part, block);
          if (!step::Claim(word, step)) return;  // someone has taken it over
          work();
          step::Finish(word, step);
        });
      }
      for (std::int64_t other = mine.end; other < mine.begin + parts_; ++other) {
        for (std::int64_t block = blocks_ - 1; block >= 0; --block) {
          TakeOver(other % parts_, block, blocking);
        }
      }
    });
  }

 private:
  static constexpr std::int64_t kRowsAtOnce = 48;  ///< of a part that isn't packed

  Range Rows(std::int64_t part) const {
    return ShareInUnits(product_.a.lines, TileShape<T>::kRows, grid_.rows, part % grid_.rows);
  }
  Range Columns(std::int64_t part) const {
    return ShareInUnits(product_.b.lines, TileShape<T>::kUnitOfColumns, grid_.columns,
                        part / grid_.rows);
  }
  /// Counts the steps that a block of rows has had.
  int& Word(std::int64_t part, std::int64_t block) const { return words_[part * blocks_ + block]; }

  template <class Run>
  void Compute(std::int64_t part, const GemmBlocking<T>& blocking, Run run) const {
    const Range rows = Rows(part), columns = Columns(part);
    if (!isDirect_) return GemmMacroLoop(product_, rows, columns, blocking, run);
    for (std::int64_t p = 0; p < product_.a.depth; p += depth_) {
      const GemmProduct<T> some = product_.Steps({p, std::min(p + depth_, product_.a.depth)});
      for (std::int64_t i = rows.begin, block = 0; i < rows.end; i += blockRows_, ++block) {
        run(block, p / depth_, [&] {
          ComputeDirectly(some, {i, std::min(i + blockRows_, rows.end)}, columns);
        });
      }
    }
  }

  /// Does the steps that are left of a block, unless its thread is at it.
  void TakeOver(std::int64_t part, std::int64_t taken, const GemmBlocking<T>& blocking) const {
    int& word = Word(part, taken);
    const int first = step::Value(word);
    if (first < 0 || !step::Claim(word, first)) return;
    Compute(part, blocking, [=](std::int64_t block, int step, auto work) {
      if (block == taken && step >= first) work();
    });
  }

  const GemmProduct<T>& product_;
  const int parts_;
  const ThreadGrid grid_;
  const bool isDirect_;
  const std::int64_t depth_;
  const std::int64_t blockRows_;
  const std::int64_t blockColumns_;
  const std::int64_t blocks_;  ///< the most that a part has
  const StepWords words_;
  const Buffer<T> roomForB_;
};

}  // namespace qlapack
