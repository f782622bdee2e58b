#include <sys/mman.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "service/service.h"

namespace {

/// Large blocks are made of whole huge pages. Memory that is new to the process comes page by page:
/// with small ones, if only at the ends of a block, that would take as long as the work in it.
constexpr std::size_t kHugePage = 2 << 20;

}  // namespace

void* OrvAllocate(std::size_t bytes, std::size_t alignment) {
  void* block = nullptr;
  const bool isLarge = bytes >= kHugePage && bytes <= SIZE_MAX - kHugePage;
  const std::size_t unit = isLarge ? kHugePage : 1;
  const std::size_t whole = (std::max<std::size_t>(bytes, 1) + unit - 1) / unit * unit;
  if (posix_memalign(&block, std::max({alignment, sizeof(void*), unit}), whole) != 0) {
    return nullptr;
  }
  if (isLarge) madvise(block, whole, MADV_HUGEPAGE);
  return block;
}

void* OrvCalloc(std::size_t count, std::size_t size, std::size_t alignment) {
  std::size_t bytes = 0;
  if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
  void* block = OrvAllocate(bytes, alignment);
  if (block != nullptr) std::memset(block, 0, bytes);
  return block;
}

void OrvTypedFree(void* block) { std::free(block); }
