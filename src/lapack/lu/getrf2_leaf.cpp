#include "lapack/lu/getrf2_leaf.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "vectors/row_group.h"
#include "vectors/vector.h"

namespace qlapack {
namespace {

/// Left-looking: a column is brought up to date when its turn comes, in one pass that also scales
/// the column before it and looks for the pivot. Each member does so for rows of its own.
///
/// The rows of U stand in `top_` of every member, and at their places in the matrix only in the
/// end. So one barrier a column is enough: it lets everyone know the next row.
template <class T>
class Leaf {
  using R = Real<T>;

 public:
  Leaf(const LuPanel<T>& panel, int first, int end, const Team& team, const PivotSlots<T>* slots)
      : first_(first),
        a_(panel.a + first * (std::int64_t{panel.lda} + 1)),
        lda_(panel.lda),
        width_(end - first),
        mine_(TeamSliceRule(panel.rows - first, 64 / sizeof(T), team.members, team.rank)),
        team_(team),
        slots_(slots) {}

  int Factor(int* ipiv) {
    int info = 0;
    team_.Wait();  // others may still be busy with rows that are mine from now on
    for (int j = 0; j < width_; ++j) {
      SolveForFactors(j);
      const int pivot = FetchPivotRow(j, UpdateAndSearch(j));
      if (team_.IsLeader()) ipiv[first_ + j] = first_ + pivot + 1;
      if (!ChooseScale(j) && info == 0) info = first_ + j + 1;
    }
    const std::int64_t below = FirstRow(width_);
    const int rowsBelow = mine_.end - below, unit = 1;
    VectorScale(&rowsBelow, &scale_, At(below, width_ - 1), &unit);
    for (std::int64_t i = mine_.begin; i < std::min<std::int64_t>(width_, mine_.end); ++i) {
      WriteRow(i, top_[i]);
    }
    return info;
  }

 private:
  T* At(std::int64_t i, std::int64_t j) const { return a_ + i + j * lda_; }
  bool IsMine(std::int64_t i) const { return mine_.begin <= i && i < mine_.end; }
  std::int64_t FirstRow(int j) const { return std::max<std::int64_t>(j, mine_.begin); }

  void ReadRow(std::int64_t i, T* row) const {
    for (int j = 0; j < width_; ++j) row[j] = *At(i, j);
  }
  void WriteRow(std::int64_t i, const T* row) const {
    for (int j = 0; j < width_; ++j) *At(i, j) = row[j];
  }

  /// U(0..j-1, j), which is L^-1 times what was there; `factors_` is its negative.
  void SolveForFactors(int j) {
    for (int k = 0; k < j; ++k) {
      for (int i = 0; i < k; ++i) top_[k][j] += top_[k][i] * factors_[i];
      factors_[k] = -top_[k][j];
    }
  }

  /// Brings column j up to date in my rows from row j down. Returns the row of the largest element,
  /// the first one of several; or just my first row, when none is a number.
  std::int64_t UpdateAndSearch(int j) {
    constexpr int kSection = 128;  // short enough to be looked through for the one element
    R largest = -1;
    std::int64_t section = FirstRow(j);
    for (std::int64_t i = section; i < mine_.end; i += kSection) {
      const R size = UpdateSection(j, i, std::min(i + kSection, mine_.end));
      if (size > largest) {
        largest = size;
        section = i;
      }
    }
    if (largest < 0) return section;
    while (Abs1(*At(section, j)) != largest) ++section;
    return section;
  }

  R UpdateSection(int j, std::int64_t i, std::int64_t end) const {
    Wide<R> sizes = Broadcast(R(-1));
    i = UpdateGroups<4>(j, i, end, sizes);
    i = UpdateGroups<1>(j, i, end, sizes);
    R largest = sizes[0];
    for (int lane = 1; lane < kLanes<R>; ++lane) largest = std::max(largest, sizes[lane]);
    for (; i < end; ++i) {
      if (j > 0) *At(i, j - 1) *= scale_;
      for (int k = 0; k < j; ++k) *At(i, j) += *At(i, k) * factors_[k];
      largest = std::max(largest, Abs1(*At(i, j)));
    }
    return largest;
  }

  /// Does so for as many whole groups as there are, and returns the row after them.
  template <int Vectors>
  std::int64_t UpdateGroups(int j, std::int64_t i, std::int64_t end, Wide<R>& sizes) const {
    using Group = RowGroup<T, Vectors>;
    for (; i + Group::kCount <= end; i += Group::kCount) {
      Group column(At(i, j));
      for (int k = 0; k < j - 1; ++k) column.AddProduct(factors_[k], Group(At(i, k)));
      if (j > 0) {
        Group last(At(i, j - 1));
        last.Multiply(scale_);
        last.To(At(i, j - 1));
        column.AddProduct(factors_[j - 1], last);
      }
      column.To(At(i, j));
      column.RaiseToSizes(sizes);
    }
    return i;
  }

  /// Brings the row of the best candidate to top_[j] and row j to its place. Returns where it was.
  int FetchPivotRow(int j, std::int64_t candidate) {
    if (team_.members == 1) {
      ReadRow(candidate, top_[j]);
      for (int k = 0; k < width_; ++k) *At(candidate, k) = *At(j, k);
      return candidate;
    }
    using Slot = typename PivotSlots<T>::Slot;
    Slot& mine = slots_->Candidate(j, team_.rank);
    mine.size = -1;
    if (FirstRow(j) < mine_.end) Offer(candidate, std::abs(*At(candidate, j)), mine);
    Slot& diagonal = slots_->Diagonal(j);
    if (IsMine(j)) Offer(j, -1, diagonal);
    team_.Wait();

    const Slot* best = &diagonal;
    for (int member = 0; member < team_.members; ++member) {
      const Slot& other = slots_->Candidate(j, member);
      if (other.size > best->size) best = &other;
    }
    std::copy_n(best->values, width_, top_[j]);
    if (IsMine(best->row)) WriteRow(best->row, diagonal.values);
    return best->row;
  }
  void Offer(std::int64_t row, R size, typename PivotSlots<T>::Slot& slot) const {
    slot.size = size;
    slot.row = row;
    ReadRow(row, slot.values);
  }

  /// Decides what turns column j into that of L. Returns whether its pivot is one. A team doesn't
  /// take NaN for one; a thread alone does, as the reference routine.
  bool ChooseScale(int j) {
    const T pivot = top_[j][j];
    scale_ = 1;
    const bool isNaN = pivot != pivot;
    if (pivot == T(0) || isNaN) return isNaN && slots_ == nullptr;
    if (std::abs(pivot) >= std::numeric_limits<R>::min()) {
      scale_ = T(1) / pivot;
    } else {  // the reciprocal may overflow
      for (std::int64_t i = FirstRow(j + 1); i < mine_.end; ++i) *At(i, j) /= pivot;
    }
    return true;
  }

  const int first_;
  T* const a_;  ///< points to the element on the diagonal
  const std::int64_t lda_;
  const int width_;
  const Range mine_;
  const Team& team_;
  const PivotSlots<T>* const slots_;

  T top_[kWidestLeaf][kWidestLeaf];
  T factors_[kWidestLeaf];
  T scale_ = 1;  ///< of the column before the current one
};

}  // namespace

template <class T>
int Getf2Team(const LuPanel<T>& panel, int first, int end, const Team& team,
              const PivotSlots<T>* slots) {
  if (first == end) return 0;
  return Leaf<T>(panel, first, end, team, slots).Factor(panel.ipiv);
}

#define QLAPACK_DEFINE(letter, T) \
  template int Getf2Team(const LuPanel<T>&, int, int, const Team&, const PivotSlots<T>*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
