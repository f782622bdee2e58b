// Lookups of measured settings.
//
// They are lists of the form 'up to this size, that setting':
//
//   constexpr UpTo<int> kTileOrders[] = {{500, 64}, {2000, 96}, {kAnySize, 128}};
//   SettingFor(kTileOrders, n)
//
// Each says what it was measured on. `make tune` measures the plans of a routine again.
#pragma once

#include <climits>
#include <cstddef>
#include <cstdint>
#include <iterator>

namespace qlapack {

/// A setting for the sizes up to this one, from the one before on.
template <class Setting>
struct UpTo {
  int size;
  Setting setting;
};
constexpr int kAnySize = INT_MAX;
constexpr int kEveryThread = INT_MAX;  ///< a setting for as many threads as there are

/// Which entry of a list in ascending order of `size` serves this size; the last one serves all
/// larger ones too.
template <class List>
constexpr std::size_t IndexFor(const List& list, std::int64_t size) {
  std::size_t i = 0;
  while (i + 1 < std::size(list) && size > list[i].size) ++i;
  return i;
}
template <class List>
constexpr const auto& SettingFor(const List& list, std::int64_t size) {
  return list[IndexFor(list, size)].setting;
}

/// For settings that change in proportion between the measured sizes: what `settingOf` gives for an
/// entry, at a size from the first to the last one of the list.
template <class List, class SettingOf>
constexpr int SettingBetween(const List& list, int size, SettingOf settingOf) {
  const std::size_t i = IndexFor(list, size);
  const auto& above = list[i];
  if (above.size == size) return settingOf(above);
  const auto& below = list[i - 1];
  const std::int64_t rise = settingOf(above) - settingOf(below);
  return settingOf(below) +
         static_cast<int>(rise * (size - below.size) / (above.size - below.size));
}

/// The same where sizes and settings are in lists of their own: the first threshold that is not
/// below the key, else the last one.
constexpr std::size_t ThresholdIndex(const int* thresholds, std::size_t count, int key) {
  std::size_t bucket = 0;
  while (bucket + 1 < count && key > thresholds[bucket]) ++bucket;
  return bucket;
}

template <class List>
constexpr std::size_t ThresholdIndex(const List& thresholds, int key) {
  return ThresholdIndex(std::data(thresholds), std::size(thresholds), key);
}

}  // namespace qlapack
