#pragma once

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

}  // namespace qlapack
