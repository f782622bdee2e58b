#pragma once

#include <cmath>
#include <cstdint>
#include <limits>

#include "frame/element.h"
#include "frame/tuning.h"

namespace qlapack {

/// What a workspace query puts in WORK(1): a number that is not smaller than `count`, though a
/// float may have to round it.
template <class T>
T WorkspaceAnswer(std::int64_t count) {
  using R = Real<T>;
  const R answer = static_cast<R>(count);
  const bool isShort = static_cast<std::int64_t>(answer) < count;
  return isShort ? std::nextafter(answer, std::numeric_limits<R>::infinity()) : answer;
}

// Answers give room for panels of reflectors, and these are as wide as measured best when the
// answers were first given, on machines with up to 96 cores. The work has changed since, and brings
// most of its memory itself. But programs may have stored the answers, so the widths stay.

/// The widths up to this size: for each precision, by thread count.
template <std::size_t kCounts>
using PanelWidths = UpTo<int[4][kCounts]>;

template <class T, std::size_t kCounts, class List>
int PanelWidth(const int (&threadCounts)[kCounts], const List& widths, int size, int threads) {
  constexpr int kPrecision = PerPrecision<T>(0, 1, 2, 3);
  return SettingFor(widths, size)[kPrecision][ThresholdIndex(threadCounts, threads)];
}

}  // namespace qlapack
