#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "service/service.h"

void* OrvAllocate(std::size_t bytes, std::size_t alignment) {
  void* block = nullptr;
  const std::size_t atLeastPointer = std::max(alignment, sizeof(void*));
  return posix_memalign(&block, atLeastPointer, std::max<std::size_t>(bytes, 1)) == 0 ? block
                                                                                      : nullptr;
}

void* OrvCalloc(std::size_t count, std::size_t size, std::size_t alignment) {
  std::size_t bytes = 0;
  if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
  void* block = OrvAllocate(bytes, alignment);
  if (block != nullptr) std::memset(block, 0, bytes);
  return block;
}

void OrvTypedFree(void* block) { std::free(block); }
