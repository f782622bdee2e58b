/*
 * Turns integer keys into a place in a flat table: thresholds cut each key into a bucket, and the
 * buckets combine like the digits of a number whose bases are the bucket counts. The lookups that
 * return an entry hand their keys to LookUp, outermost first, and it checks for null arrays before
 * it reads any. GetOptimalParamIndex computes only the index, with the digits in reverse order.
 */
#include "frame/tuning_tables.h"

#include <algorithm>
#include <initializer_list>
#include <string>
#include <string_view>

#include "frame/tuning.h"
#include "service/service.h"

namespace qlapack {
namespace {

/// One key of a lookup with the thresholds that cut it into buckets.
struct Key {
  // Ascending, as the search stops at the first one not below the key. With {10, 20, 50}, key 10
  // falls into bucket 0, 11 into 1 and 99 into 2.
  const int* thresholds;
  std::size_t count;
  int value;
};

void ReportNullArray(std::string_view lookup) {
  OrvInform(std::string(lookup).append(": one of array parameters is NULL\n").c_str());
}

/// The entry of `table` for the keys, the first one outermost; all bits set when an array is NULL.
template <class Entry>
Entry LookUp(std::string_view name, const Entry* table, std::initializer_list<Key> keys) {
  const bool anyNull = std::any_of(keys.begin(), keys.end(),
                                   [](const Key& key) { return key.thresholds == nullptr; });
  if (table == nullptr || anyNull) {
    ReportNullArray(name);
    // As a NbNthrPair, this makes BlockSize return -1.
    return ~Entry{0};
  }
  std::size_t index = 0;
  for (const Key& key : keys) {
    // With counts 3 and 4 and buckets 2 and 1, the index becomes 2, then 2 * 4 + 1 = 9.
    index = index * key.count + ThresholdIndex(key.thresholds, key.count, key.value);
  }
  return table[index];
}

}  // namespace

std::uint32_t GetOptimalSquare(const std::uint32_t* table, std::size_t count1, std::size_t count2,
                               const int* list1, const int* list2, int key1, int key2) {
  return LookUp("GetOptimalSquare", table, {{list1, count1, key1}, {list2, count2, key2}});
}

std::uint32_t GetOptimalDagLvl(const std::uint32_t* table, std::size_t count1, std::size_t count2,
                               const int* list1, const int* list2, int key1, int key2) {
  return LookUp("GetOptimalDagLvl", table, {{list1, count1, key1}, {list2, count2, key2}});
}

std::uint32_t GetOptimalNthrTeam(const std::uint32_t* table, std::size_t count1, std::size_t count2,
                                 const int* list1, const int* list2, int key1, int key2) {
  return LookUp("GetOptimalNthrTeam", table, {{list1, count1, key1}, {list2, count2, key2}});
}

std::uint32_t GetOptimalWindow(const std::uint32_t* table, std::size_t count1, std::size_t count2,
                               std::size_t count3, const int* list1, const int* list2,
                               const int* list3, int key1, int key2, int key3) {
  return LookUp("GetOptimalWindow", table,
                {{list1, count1, key1}, {list2, count2, key2}, {list3, count3, key3}});
}

NbNthrPair GetOptimalNbNthr(const NbNthrPair* table, std::size_t count1, std::size_t count2,
                            std::size_t count3, const int* list1, const int* list2,
                            const int* list3, int key1, int key2, int key3) {
  // This order must match the table's layout: (bucket2 * count1 + bucket1) * count3 + bucket3.
  return LookUp("GetOptimalNbNthr", table,
                {{list2, count2, key2}, {list1, count1, key1}, {list3, count3, key3}});
}

std::int64_t GetOptimalParamIndex(const int* keys, const int* const* lists, const int* counts,
                                  std::size_t keyCount) {
  if (keys == nullptr || lists == nullptr || counts == nullptr) {
    ReportNullArray("GetOptimalParamIndex");
    // Also a valid index, so only the message tells the two apart.
    return 0;
  }
  int index = 0;
  int stride = 1;
  for (std::size_t d = 0; d < keyCount; ++d) {
    // Counts 3 and 4 with buckets 2 and 1 give 2 + 3 * 1 = 5, where LookUp would give 9.
    index += stride * static_cast<int>(ThresholdIndex(lists[d], counts[d], keys[d]));
    stride *= counts[d];
  }
  return index;
}

}  // namespace qlapack
