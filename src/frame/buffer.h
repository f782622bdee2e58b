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

/// Work memory of a call that has no time for an allocation where it is small: up to `Few` elements
/// lie on the stack.
template <class T, int Few>
class ShortBuffer {
 public:
  explicit ShortBuffer(std::int64_t count)
      : many_(count > Few ? AllocateBuffer<T>(count) : nullptr),
        data_(count > Few ? many_.get() : reinterpret_cast<T*>(few_)) {}
  ShortBuffer(const ShortBuffer&) = delete;

  explicit operator bool() const { return data_ != nullptr; }
  T* get() const { return data_; }
  T& operator[](std::int64_t i) const { return data_[i]; }

 private:
  alignas(128) std::byte few_[Few * sizeof(T)];
  const Buffer<T> many_;
  T* const data_;
};

}  // namespace qlapack
