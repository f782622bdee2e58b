/*
 * Atomic operations on plain words, so that their owners need no atomic types. All use the default
 * sequentially consistent order. While threads share a word, each access to it has to go through
 * such functions.
 */
#include <atomic>

#include "service/service.h"

namespace {

template <class Word>
std::atomic_ref<Word> Shared(Word* word) {
  return std::atomic_ref<Word>(*word);
}

template <class Word>
Word Load(const Word* word) {
  return Shared(const_cast<Word*>(word)).load();
}

}  // namespace

int AtomicLoad(const int* word) { return Load(word); }
void AtomicStore(int* word, int value) { Shared(word).store(value); }
// The new value is returned, not the old one: from 0 this gives 1.
int AtomicInc(int* word) { return ++Shared(word); }
int AtomicDec(int* word) { return --Shared(word); }
bool AtomicCmpxchg(int* word, int* expected, int desired) {
  // On failure *expected receives the value found, so a loop can retry without another load.
  return Shared(word).compare_exchange_strong(*expected, desired);
}

std::int64_t AtomicLoadInt64(const std::int64_t* word) { return Load(word); }
void AtomicStoreInt64(std::int64_t* word, std::int64_t value) { Shared(word).store(value); }
std::int64_t AtomicIncInt64(std::int64_t* word) { return ++Shared(word); }
std::int64_t AtomicAddInt64(std::int64_t* word, std::int64_t value) {
  return Shared(word) += value;
}
bool AtomicCmpxchgInt64(std::int64_t* word, std::int64_t* expected, std::int64_t desired) {
  return Shared(word).compare_exchange_strong(*expected, desired);
}
