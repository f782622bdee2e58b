#pragma once

#include <algorithm>
#include <cstdint>

#include "frame/units.h"
#include "tiles/view.h"
#include "vectors/elements.h"

namespace qlapack {

/// Room for a copy of some columns in the form that panels are factored in, whatever the
/// factorization: forward, stored as columns, and with zeros behind them up to whole vectors.
template <class T>
class ColumnCopy {
 public:
  /// The elements that it takes.
  static std::int64_t Room(int rows, int columns) { return LeadingDimension(rows) * columns; }

  ColumnCopy(const View<T>& a, bool isBackward, T* room)
      : a_(a), isBackward_(isBackward), ld_(LeadingDimension(a.rows)), room_(room) {}

  /// If the factorization is backward, the last element becomes the first one.
  View<T> Make() const {
    T* const zeros = isBackward_ ? room_ : room_ + a_.rows;
    for (std::int64_t j = 0; j < a_.columns; ++j) std::fill_n(zeros + j * ld_, ld_ - a_.rows, T(0));
    Copy(a_, InOrder());
    if (isBackward_) Reverse();
    return {room_, static_cast<int>(RoundUp(a_.rows, kElements<T>)), a_.columns, ld_};
  }

  /// Brings the factors to where the columns were, and returns the copy, which is in order again.
  View<T> BringBack() const {
    if (isBackward_) Reverse();
    Copy(InOrder(), a_);
    return InOrder();
  }

  /// The copy in the matrix's own order.
  View<T> InOrder() const {
    return {room_ + (isBackward_ ? ld_ - a_.rows : 0), a_.rows, a_.columns, ld_};
  }

 private:
  /// An odd number of cache lines, for those of neighbouring columns to find room in the cache.
  static std::int64_t LeadingDimension(std::int64_t rows) {
    return RoundUpToOdd(rows, 64 / sizeof(T));
  }

  void Reverse() const { std::reverse(room_, room_ + std::int64_t{ld_} * a_.columns); }

  const View<T> a_;
  const bool isBackward_;
  const int ld_;
  T* const room_;
};

}  // namespace qlapack
