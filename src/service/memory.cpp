#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "service/service.h"

namespace {

/// Asks for huge pages under a large block. Where it is new to the process, small ones would cost
/// as much time as the work in them.
void PreferHugePages(void* block, std::size_t bytes) {
  constexpr std::size_t kHugePage = 2 << 20;
  if (bytes < kHugePage) return;
  const std::size_t sincePage = reinterpret_cast<std::uintptr_t>(block) % getpagesize();
  madvise(static_cast<char*>(block) - sincePage, bytes + sincePage, MADV_HUGEPAGE);
}

}  // namespace

void* OrvAllocate(std::size_t bytes, std::size_t alignment) {
  void* block = nullptr;
  const std::size_t atLeastPointer = std::max(alignment, sizeof(void*));
  if (posix_memalign(&block, atLeastPointer, std::max<std::size_t>(bytes, 1)) != 0) return nullptr;
  PreferHugePages(block, bytes);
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
