// Lookups in compiled-in tables, which a tool makes. A table holds an entry for every combination
// of the buckets into which lists of ascending thresholds cut their keys.
#pragma once

#include <cstddef>
#include <cstdint>

namespace qlapack {

/// A block size (low half) and a thread count (high half).
using NbNthrPair = std::uint64_t;

constexpr int BlockSize(NbNthrPair pair) { return static_cast<int>(pair & 0xffffffffu); }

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
