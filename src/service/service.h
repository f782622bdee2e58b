// What the library takes from the machine it runs on: memory, threads, barriers, atomic words,
// messages and error reports. Every function may be called by many threads at once.
//
// These are plain exported functions of a shared library of their own, so a program can put its
// own in their place: to bring an allocator, to catch messages, or to make an allocation fail.
#pragma once

#include <cstddef>
#include <cstdint>

#include "qservice.h"

inline constexpr int kNullArgument = 100000;

#pragma GCC visibility push(default)
extern "C" {

// ---- memory ----------------------------------------------------------------------------------

/// At least `bytes` bytes at a multiple of `alignment` (a power of two), or NULL.
void* OrvAllocate(std::size_t bytes, std::size_t alignment);

/// The same for `count` elements of `size` bytes, all zero.
void* OrvCalloc(std::size_t count, std::size_t size, std::size_t alignment);

/// Releases a block of either; NULL does nothing.
void OrvTypedFree(void* block);

// ---- options, messages, errors ---------------------------------------------------------------

/// 1 when complex products may use the processor's own complex multiply-add extension, else 0.
int OrvGetCfmaAccelerationOption();
void OrvSetCfmaAccelerationOption(int option);

/// 1 when two options begin with the same letter, in either case, else 0.
int Lsame(const char* option, const char* letter);

/// Prints one complete message, with a line end if it has none.
void OrvInform(const char* text);

/// Reports a bad argument of the routine `name` and returns. The code is the argument's position,
/// plus kNullArgument when the argument is NULL.
void Xerbla(const char* name, const int* code, int nameLength);

// ---- barriers --------------------------------------------------------------------------------

/// Room for one barrier, provided by whoever opens the parallel region. It is enough for those that
/// a program may bring, too.
struct alignas(128) TeamBarrierArea {
  unsigned char bytes[4352];
};

/// Readies the barrier for `count` members, before any of them waits.
void BarrierInit(TeamBarrierArea* area, int count);

/// Changes the number of members of a barrier on which nobody waits.
void BarrierReinit(TeamBarrierArea* area, int count);

/// Returns once every member (0 to count - 1) has called it; ready for the next round at once.
void BarrierWait(TeamBarrierArea* area, int member);

// ---- atomic words ----------------------------------------------------------------------------
// All sequentially consistent: some task graphs compare two words that other threads change, and
// would lose a step under anything weaker.

int AtomicLoad(const int* word);
void AtomicStore(int* word, int value);
int AtomicInc(int* word);  ///< Returns the value after the change.
int AtomicDec(int* word);  ///< Returns the value after the change.

/// Stores `desired` when the word equals `*expected`, and tells whether it did. After a failure
/// `*expected` holds the value found.
bool AtomicCmpxchg(int* word, int* expected, int desired);

std::int64_t AtomicLoadInt64(const std::int64_t* word);
void AtomicStoreInt64(std::int64_t* word, std::int64_t value);
std::int64_t AtomicIncInt64(std::int64_t* word);  ///< Returns the value after the change.
std::int64_t AtomicAddInt64(std::int64_t* word, std::int64_t value);  ///< The same.
bool AtomicCmpxchgInt64(std::int64_t* word, std::int64_t* expected, std::int64_t desired);

}  // extern "C"
#pragma GCC visibility pop
