#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "service/service.h"

namespace {

/// The usual size of a huge page. Larger blocks lie on huge pages where the system grants them:
/// work memory is new with every call, and small pages would cost as much time as the work in them.
constexpr std::size_t kHugePage = 2 << 20;

}  // namespace

void* OrvAllocate(std::size_t bytes, std::size_t alignment) {
  const bool isLarge = bytes >= kHugePage;
  const std::size_t unit = std::max(alignment, isLarge ? kHugePage : sizeof(void*));
  const std::size_t size =
      isLarge ? (bytes + unit - 1) / unit * unit : std::max<std::size_t>(bytes, 1);
  void* block = nullptr;
  if (size < bytes || posix_memalign(&block, unit, size) != 0) return nullptr;
  if (isLarge) madvise(block, size, MADV_HUGEPAGE);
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
