#include "gemm/worker.h"

#include "frame/buffer.h"
#include "gemm/blocking.h"
#include "gemm/kernel.h"
#include "gemm/packing.h"

namespace qlapack {
namespace {

constexpr std::int64_t kStackBytes = 512 * 1024;

template <class T>
void ScaleByBeta(const GemmProduct<T>& product, Range rows, Range columns) {
  const T beta = product.beta;
  if (beta == T(1)) return;
  for (std::int64_t j = columns.begin; j < columns.end; ++j) {
    T* column = product.c + j * product.ldc;
    if (beta == T(0)) {
      std::fill(column + rows.begin, column + rows.end, T(0));
    } else {
      for (std::int64_t i = rows.begin; i < rows.end; ++i) column[i] = beta * column[i];
    }
  }
}

/// The packed form of a block of an operand: in place if the operand came packed, else in `room`.
template <int Width, class T>
const T* PackedBlock(const Operand<T>& operand, std::int64_t pieceLines, Range lines, Range steps,
                     T* room) {
  if (operand.form == OperandForm::Packed) {
    return operand.data +
           PackedOffset<T>(operand.lines, operand.depth, pieceLines, lines.begin, steps.begin);
  }
  PackPanels<Width>(operand, lines.begin, lines.Count(), steps.begin, steps.Count(), room);
  return room;
}

/// The blocked loops over one part of C, with room for a packed block of A and one of B.
template <class T>
class MacroLoop {
  using Traits = GemmTraits<T>;

 public:
  MacroLoop(const GemmProduct<T>& product, const GemmBlocking<T>& blocking, T* roomA, T* roomB)
      : product_(product), blocking_(blocking), roomA_(roomA), roomB_(roomB) {}

  void Run(Range rows, Range columns) const {
    for (std::int64_t j = columns.begin; j < columns.end;) {
      // Never across the border of two pieces of a packed B.
      const std::int64_t border = (j / kPackedColumns + 1) * kPackedColumns;
      const std::int64_t end = std::min({columns.end, border, j + blocking_.nc});
      for (std::int64_t p = 0; p < product_.a.depth; p += blocking_.kc) {
        AddStep(rows, {j, end}, {p, std::min(p + blocking_.kc, product_.a.depth)});
      }
      j = end;
    }
  }

 private:
  /// Adds the product of all rows and one block of B. The first rows meet every part of B right
  /// after it was packed, the others the whole of it.
  void AddStep(Range rows, Range columns, Range steps) const {
    const Range first = {rows.begin, std::min(rows.begin + blocking_.mc, rows.end)};
    const T* a = BlockOfA(first, steps);
    const std::int64_t fresh = FreshColumns<T>(steps.Count());
    const T* b = nullptr;
    for (std::int64_t j = columns.begin; j < columns.end; j += fresh) {
      const Range part = {j, std::min(j + fresh, columns.end)};
      const T* packed = PackedBlock<Traits::kNr>(product_.b, kPackedColumns, part, steps,
                                                 roomB_ + (j - columns.begin) * steps.Count());
      if (j == columns.begin) b = packed;
      Multiply(a, packed, first, part, steps);
    }
    for (std::int64_t i = first.end; i < rows.end; i += blocking_.mc) {
      const Range block = {i, std::min(i + blocking_.mc, rows.end)};
      Multiply(BlockOfA(block, steps), b, block, columns, steps);
    }
  }

  const T* BlockOfA(Range rows, Range steps) const {
    return PackedBlock<Traits::kMr>(product_.a, product_.a.lines, rows, steps, roomA_);
  }

  void Multiply(const T* a, const T* b, Range rows, Range columns, Range steps) const {
    GemmKernelDispatch<T>(product_.conjugation, steps.Count(), a, b,
                          product_.c + rows.begin + columns.begin * product_.ldc, product_.ldc,
                          rows.Count(), columns.Count(), product_.alpha);
  }

  const GemmProduct<T>& product_;
  const GemmBlocking<T>& blocking_;
  T* roomA_;
  T* roomB_;
};

/// The elements that the packed blocks of one worker take: A's and B's.
template <class T>
struct Room {
  std::int64_t a;
  std::int64_t b;

  Room(const GemmProduct<T>& product, const GemmBlocking<T>& blocking)
      : a(product.a.form == OperandForm::Packed
              ? 0
              : RoundUp(blocking.kc * blocking.mc, 128 / sizeof(T))),
        b(product.b.form == OperandForm::Packed ? 0 : blocking.kc * blocking.nc) {}

  bool FitsStack() const { return (a + b) * sizeof(T) <= kStackBytes; }
};

/// A function of its own: its frame holds the whole area.
template <class T>
[[gnu::noinline]] void RunOnStack(const GemmProduct<T>& product, const GemmBlocking<T>& blocking,
                                  Range rows, Range columns) {
  alignas(128) unsigned char area[kStackBytes];
  T* room = reinterpret_cast<T*>(area);
  MacroLoop(product, blocking, room, room + Room(product, blocking).a).Run(rows, columns);
}

}  // namespace

template <class T>
void GemmTeamWorker(const GemmProduct<T>& product, Range rows, Range columns) {
  const std::int64_t depth = product.a.depth;
  if (rows.Count() <= 0 || columns.Count() <= 0) return;
  ScaleByBeta(product, rows, columns);
  if (product.alpha == T(0) || depth == 0) return;

  GemmBlocking<T> blocking(rows.Count(), columns.Count(), depth);
  const Room room(product, blocking);
  if (!room.FitsStack()) {
    if (const Buffer<T> buffer = AllocateBuffer<T>(room.a + room.b)) {
      MacroLoop(product, blocking, buffer.get(), buffer.get() + room.a).Run(rows, columns);
      return;
    }
    OrvInform("QLAPACK: Insufficient memory, stack will be used instead");
    if (product.a.form != OperandForm::Packed) blocking.mc = GemmTraits<T>::kMr;
    if (product.b.form != OperandForm::Packed) blocking.nc = GemmTraits<T>::kNr;
  }
  RunOnStack(product, blocking, rows, columns);
}

#define QLAPACK_DEFINE(T) template void GemmTeamWorker(const GemmProduct<T>&, Range, Range);
QLAPACK_DEFINE(Half)
QLAPACK_DEFINE(float)
QLAPACK_DEFINE(double)
QLAPACK_DEFINE(std::complex<float>)
QLAPACK_DEFINE(std::complex<double>)
#undef QLAPACK_DEFINE

}  // namespace qlapack
