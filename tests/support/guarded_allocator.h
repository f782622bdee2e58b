#pragma once

#include <sys/mman.h>
#include <unistd.h>

#include <cstddef>
#include <new>

#include "frame/units.h"

namespace qlapack {

/// Memory that ends where a page begins which nobody may touch. So a vector load too many is found
/// on every processor, also in code that no sanitizer has changed.
template <class T>
struct GuardedAllocator {
  using value_type = T;

  GuardedAllocator() = default;
  template <class U>
  GuardedAllocator(const GuardedAllocator<U>&) {}
  bool operator==(const GuardedAllocator&) const = default;

  T* allocate(std::size_t count) {
    const std::size_t bytes = count * sizeof(T), size = SizeOfPages(bytes);
    void* const pages = mmap(nullptr, size + PageSize(), PROT_READ | PROT_WRITE,
                             MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (pages == MAP_FAILED) throw std::bad_alloc();
    char* const end = static_cast<char*>(pages) + size;
    mprotect(end, PageSize(), PROT_NONE);
    return reinterpret_cast<T*>(end - bytes);
  }

  void deallocate(T* block, std::size_t count) {
    char* const end = reinterpret_cast<char*>(block + count);
    const std::size_t size = SizeOfPages(count * sizeof(T));
    munmap(end - size, size + PageSize());
  }

 private:
  static std::size_t PageSize() { return sysconf(_SC_PAGESIZE); }
  static std::size_t SizeOfPages(std::size_t bytes) { return RoundUp(bytes, PageSize()); }
};

}  // namespace qlapack
