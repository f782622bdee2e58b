#include <sys/mman.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "service/service.h"

namespace {

/// Large blocks are made of whole huge pages. Memory that is new to the process comes page by page:
/// with small ones, if only at the ends of a block, that would take as long as the work in it.
constexpr std::size_t kHugePage = 2 << 20;

/// Every block has at least this alignment, which all callers here ask for: so each suits them all.
constexpr std::size_t kUsualAlignment = 128;

/// Smaller blocks malloc keeps for the next call by itself.
#ifdef __SANITIZE_ADDRESS__
constexpr std::size_t kFewestBytesToKeep = SIZE_MAX;  // it finds misuse of malloc's blocks only
#else
constexpr std::size_t kFewestBytesToKeep = 128 << 10;
#endif

/// What stands in front of a block.
struct Header {
  void* origin;        ///< where the memory begins that it lies in
  std::size_t length;  ///< of that memory
  std::size_t bytes;   ///< of the block
};

Header& HeaderOf(void* block) { return static_cast<Header*>(block)[-1]; }

bool MayBeKept(std::size_t bytes) { return bytes >= kFewestBytesToKeep; }

/// `length` bytes for a block of `bytes`, or null. What may be kept lies apart from malloc's
/// blocks: among them, it would hold back the memory that the program releases around it.
void* GetMemory(std::size_t length, std::size_t bytes) {
  if (!MayBeKept(bytes)) return std::malloc(length);
  void* const memory =
      mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  return memory == MAP_FAILED ? nullptr : memory;
}

void GiveBack(void* block) {
  if (block == nullptr) return;
  const Header header = HeaderOf(block);
  if (MayBeKept(header.bytes)) {
    munmap(header.origin, header.length);
  } else {
    std::free(header.origin);
  }
}

/// The blocks that were released last, for the next calls: it can take longer to get new pages from
/// the system than to do the work in them.
///
/// No thread waits for another one here. In a forked process, whose parent had threads in the
/// middle of a change, the entries that these had in hand stay out of use.
class KeptBlocks {
 public:
  /// A block of at least `bytes` bytes and not many more, or null.
  void* Take(std::size_t bytes) {
    if (!MayBeKept(bytes)) return nullptr;
    const unsigned next = next_;
    for (unsigned age = 1; age <= kCount; ++age) {
      Entry& entry = entries_[(next - age) % kCount];
      const std::size_t has = entry.bytes;
      if (has < bytes || has - bytes > has / 4) continue;
      if (void* const block = TakeOut(entry, has)) return block;
    }
    return nullptr;
  }

  /// Keeps the block in place of the one that has been here longest.
  void Put(void* block) {
    const std::size_t bytes = HeaderOf(block).bytes;
    if (!MayBeKept(bytes) || bytes > kMostBytes) return GiveBack(block);
    Entry& entry = entries_[next_++ % kCount];
    GiveBack(TakeOut(entry, entry.bytes));
    std::size_t none = 0;
    if (!entry.bytes.compare_exchange_strong(none, kInHand)) return GiveBack(block);
    entry.block = block;
    entry.bytes = bytes;
    GiveBackAllBut(kMostBytes);
  }

  /// Gives back the oldest blocks, so that the others have no more than `most` bytes together.
  void GiveBackAllBut(std::size_t most) {
    const unsigned next = next_;
    std::size_t sum = 0;
    for (unsigned age = 1; age <= kCount; ++age) {
      Entry& entry = entries_[(next - age) % kCount];
      const std::size_t bytes = entry.bytes;
      sum += bytes;
      if (sum > most) GiveBack(TakeOut(entry, bytes));
    }
  }

 private:
  struct Entry {
    std::atomic<std::size_t> bytes{0};  ///< the size of the block; 0: there is none
    void* block = nullptr;              ///< belongs to the thread that has set `bytes` to kInHand
  };

  static constexpr std::size_t kInHand = 1;
  static constexpr unsigned kCount = 64;
  static constexpr std::size_t kMostBytes = 32 << 20;

  /// The entry's block if it has `bytes` bytes, be it another one by now; else null.
  static void* TakeOut(Entry& entry, std::size_t bytes) {
    if (bytes <= kInHand || !entry.bytes.compare_exchange_strong(bytes, kInHand)) return nullptr;
    void* const block = entry.block;
    entry.bytes = 0;
    return block;
  }

  Entry entries_[kCount];
  std::atomic<unsigned> next_{0};
};

constinit KeptBlocks kept;

}  // namespace

/// Aligned by hand: glibc's aligned blocks don't fit where the last one of their size was, and so
/// are new to the process in every call.
void* OrvAllocate(std::size_t bytes, std::size_t alignment) {
  const bool isLarge = bytes >= kHugePage;
  const std::size_t unit = std::max({alignment, kUsualAlignment, isLarge ? kHugePage : 1});
  const std::size_t most = SIZE_MAX - 2 * unit - sizeof(Header);
  if (bytes > most) return nullptr;
  const std::size_t whole = isLarge ? (bytes + unit - 1) / unit * unit : bytes;
  if (alignment <= kUsualAlignment) {
    if (void* const block = kept.Take(whole)) return block;
  }
  const std::size_t length = whole + unit + sizeof(Header);
  void* origin = GetMemory(length, whole);
  if (origin == nullptr) {
    kept.GiveBackAllBut(0);
    origin = GetMemory(length, whole);
  }
  if (origin == nullptr) return nullptr;
  const auto first = reinterpret_cast<std::uintptr_t>(origin) + sizeof(Header);
  void* const block = reinterpret_cast<void*>((first + unit - 1) / unit * unit);
  HeaderOf(block) = {origin, length, whole};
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
  if (block != nullptr) kept.Put(block);
}
