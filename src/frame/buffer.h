#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "service/service.h"

namespace qlapack {

struct ReleaseBuffer {
  void operator()(void* block) const { OrvTypedFree(block); }
};

/// Work memory of one call, aligned to 128 bytes and released at the end of its scope. It is empty
/// when memory is short: every routine has a way to go on without.
template <class T>
using Buffer = std::unique_ptr<T[], ReleaseBuffer>;

/// Room for `count` elements, not initialised.
template <class T>
Buffer<T> AllocateBuffer(std::int64_t count) {
  return Buffer<T>(static_cast<T*>(OrvAllocate(count * sizeof(T), 128)));
}

/// Room for `count` elements whose bytes are all zero.
template <class T>
Buffer<T> AllocateZeroed(std::int64_t count) {
  return Buffer<T>(static_cast<T*>(OrvCalloc(count, sizeof(T), 128)));
}

/// Calls work(room) with room for `count` elements on the stack, aligned to 128 bytes and not
/// initialised, and returns what that returns. It takes no more of the stack than it needs, and no
/// longer than the call: so it isn't inlined.
template <class T, class Work>
[[gnu::noinline]] auto OnStack(std::int64_t count, const Work& work) {
  constexpr std::size_t kAlignment = 128 * 8;  // in bits
  return work(static_cast<T*>(__builtin_alloca_with_align(count * sizeof(T), kAlignment)));
}

/// The same for any size: a small call has no time for an allocation, and a thread may have a small
/// stack. So more than a little is allocated, and null when memory is short.
template <class T, class Work>
auto WithRoom(std::int64_t count, const Work& work) {
  constexpr std::int64_t kLittle = 128 * 1024 / sizeof(T);
  const bool isLittle = count <= kLittle;
  const Buffer<T> many = isLittle ? nullptr : AllocateBuffer<T>(count);
  return OnStack<T>(isLittle ? count : 0,
                    [&](T* few) { return work(isLittle ? few : many.get()); });
}

}  // namespace qlapack
