#include "gemm/worker.h"

#include "frame/buffer.h"
#include "gemm/blocking.h"
#include "gemm/kernel.h"
#include "gemm/packing.h"

namespace qlapack {
namespace {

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
  PackPanels<Width>(operand, lines, steps, room);
  return room;
}

/// Room for the packed blocks of one worker.
template <class T>
struct Room {
  T* a;
  std::int64_t rows;  ///< of a block of A
  T* b;
  std::int64_t columns;  ///< of a block of B
};

/// Adds the product to a part of C.
template <class T>
void GemmMacroLoop(const GemmProduct<T>& product, Range rows, Range columns, const Room<T>& room) {
  using Traits = GemmTraits<T>;
  const std::int64_t depth = product.a.depth;
  for (std::int64_t j = columns.begin; j < columns.end;) {
    // A packed B is read piece by piece.
    const std::int64_t border = (j / kPackedColumns + 1) * kPackedColumns;
    const Range block = {j, std::min({columns.end, border, j + room.columns})};
    for (std::int64_t p = 0; p < depth; p += Traits::kKc) {
      const Range steps = {p, std::min(p + Traits::kKc, depth)};
      const T* b = PackedBlock<Traits::kNr>(product.b, kPackedColumns, block, steps, room.b);
      for (std::int64_t i = rows.begin; i < rows.end; i += room.rows) {
        const Range part = {i, std::min(i + room.rows, rows.end)};
        const T* a = PackedBlock<Traits::kMr>(product.a, product.a.lines, part, steps, room.a);
        GemmKernelDispatch<T>(product.conjugation, steps.Count(), a, b,
                              product.c + i + j * product.ldc, product.ldc, part.Count(),
                              block.Count(), product.alpha);
      }
    }
    j = block.end;
  }
}

/// Runs the loop with room on the stack, and for B in `heap` if there is one. It is a function of
/// its own because its frame holds the whole room.
template <class T>
[[gnu::noinline]] void RunOnStack(const GemmProduct<T>& product, Range rows, Range columns, T* heap,
                                  std::int64_t heapColumns) {
  constexpr std::int64_t kBytes = 512 * 1024;
  alignas(128) unsigned char area[kBytes];
  const std::int64_t kc = std::min(product.a.depth, GemmTraits<T>::kKc);
  Room<T> room = {reinterpret_cast<T*>(area), RowsOfBlock<T>(rows.Count(), product.a.depth), heap,
                  heapColumns};
  if (heap == nullptr) {
    const std::int64_t sizeOfA =
        product.a.form == OperandForm::Packed ? 0 : RoundUp(room.rows * kc, 128 / sizeof(T));
    room.b = room.a + sizeOfA;
    room.columns = (kBytes / static_cast<std::int64_t>(sizeof(T)) - sizeOfA) / kc /
                   GemmTraits<T>::kNr * GemmTraits<T>::kNr;
  }
  GemmMacroLoop(product, rows, columns, room);
}

}  // namespace

template <class T>
void GemmTeamWorker(const GemmProduct<T>& product, Range rows, Range columns) {
  const std::int64_t depth = product.a.depth;
  if (rows.Count() <= 0 || columns.Count() <= 0) return;
  ScaleByBeta(product, rows, columns);
  if (product.alpha == T(0) || depth == 0) return;

  const std::int64_t kc = std::min(depth, GemmTraits<T>::kKc);
  Buffer<T> heap;
  std::int64_t heapColumns = kPackedColumns;
  if (product.b.form != OperandForm::Packed && product.a.form != OperandForm::Packed) {
    heapColumns = std::min(kPackedColumns, RoundUp(columns.Count(), GemmTraits<T>::kNr));
    if ((RowsOfBlock<T>(rows.Count(), depth) + heapColumns) * kc * sizeof(T) > 512 * 1024) {
      heap = AllocateBuffer<T>(heapColumns * kc);
      if (!heap) OrvInform("QLAPACK: Insufficient memory, stack will be used instead");
    }
  }
  RunOnStack(product, rows, columns, heap.get(), heapColumns);
}

#define QLAPACK_DEFINE(T) template void GemmTeamWorker(const GemmProduct<T>&, Range, Range);
QLAPACK_DEFINE(Half)
QLAPACK_DEFINE(float)
QLAPACK_DEFINE(double)
QLAPACK_DEFINE(std::complex<float>)
QLAPACK_DEFINE(std::complex<double>)
#undef QLAPACK_DEFINE

}  // namespace qlapack
