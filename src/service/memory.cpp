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

/// Where malloc's own block begins, in front of the one that is aligned.
void*& OriginOf(void* block) { return static_cast<void**>(block)[-1]; }

}  // namespace

/// Aligned by hand: glibc's aligned blocks don't fit where the last one of their size was, and so
/// are new to the process in every call.
void* OrvAllocate(std::size_t bytes, std::size_t alignment) {
  const bool isLarge = bytes >= kHugePage;
  const std::size_t unit = std::max({alignment, sizeof(void*), isLarge ? kHugePage : 1});
  const std::size_t most = SIZE_MAX - 2 * unit - sizeof(void*);
  if (bytes > most) return nullptr;
  const std::size_t whole = isLarge ? (bytes + unit - 1) / unit * unit : bytes;
  void* const origin = std::malloc(whole + unit + sizeof(void*));
  if (origin == nullptr) return nullptr;
  const auto first = reinterpret_cast<std::uintptr_t>(origin) + sizeof(void*);
  void* const block = reinterpret_cast<void*>((first + unit - 1) / unit * unit);
  OriginOf(block) = origin;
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

void OrvTypedFree(void* block) {
  if (block != nullptr) std::free(OriginOf(block));
}
