// Lookups of measured settings.
//
// Most are lists of the form 'up to this size, that setting':
//
//   constexpr UpTo<int> kTileOrders[] = {{500, 64}, {2000, 96}, {kAnySize, 128}};
//   SettingFor(kTileOrders, n)
//
// Each says what it was measured on. `make tune` measures the plans of a routine again.
//
// Compiled-in tables hold an entry for every combination of the buckets into which lists of
// ascending thresholds cut their keys.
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
constexpr const auto& EntryFor(const List& list, std::int64_t size) {
  return list[IndexFor(list, size)];
}
template <class List>
constexpr const auto& SettingFor(const List& list, std::int64_t size) {
  return EntryFor(list, size).setting;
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

/// A block size (low half) and a thread count (high half).
using NbNthrPair = std::uint64_t;

constexpr int BlockSize(NbNthrPair pair) { return static_cast<int>(pair & 0xffffffffu); }

/// The bucket of `key`: the first threshold that is not below it, else the last one.
std::size_t ThresholdIndex(const int* thresholds, std::size_t count, int key);

template <class List>
std::size_t ThresholdIndex(const List& thresholds, int key) {
  return ThresholdIndex(std::data(thresholds), std::size(thresholds), key);
}

/// Entries with the first key outermost. A NULL table or list gives a message and all bits set, as
/// in the other lookups.
std::uint32_t GetOptimalSquare(const std::uint32_t* table, std::size_t count1, std::size_t count2,
                               const int* list1, const int* list2, int key1, int key2);
std::uint32_t GetOptimalDagLvl(const std::uint32_t* table, std::size_t count1, std::size_t count2,
                               const int* list1, const int* list2, int key1, int key2);
std::uint32_t GetOptimalNthrTeam(const std::uint32_t* table, std::size_t count1, std::size_t count2,
                                 const int* list1, const int* list2, int key1, int key2);
std::uint32_t GetOptimalWindow(const std::uint32_t* table, std::size_t count1, std::size_t count2,
                               std::size_t count3, const int* list1, const int* list2,
                               const int* list3, int key1, int key2, int key3);

/// Entries with the second key outermost and the first one in the middle.
NbNthrPair GetOptimalNbNthr(const NbNthrPair* table, std::size_t count1, std::size_t count2,
                            std::size_t count3, const int* list1, const int* list2,
                            const int* list3, int key1, int key2, int key3);

/// The index, with the first key varying fastest, into a table that the caller reads itself; 0 when
/// an array is NULL.
std::int64_t GetOptimalParamIndex(const int* keys, const int* const* lists, const int* counts,
                                  std::size_t keyCount);

}  // namespace qlapack
