#include "gemm/gemm.h"

#include <omp.h>

#include <cmath>
#include <string>

#include "frame/lapack.h"
#include "gemm/blocking.h"
#include "gemm/packing.h"
#include "gemm/worker.h"

namespace qlapack {
namespace {

bool IsTransposed(int code) { return code == kTrans || code == kConjTrans; }
bool IsConjugated(int code) { return code == kConjTrans || code == kConjNoTrans; }
bool IsTransCode(int code) { return code >= kNoTrans && code <= kConjNoTrans; }

/// Reports an argument by its position in the BLAS routine.
template <class T>
void ReportArgument(int position) {
  const std::string name = {ElementTraits<T>::kLetter, 'G', 'E', 'M', 'M', ' '};
  fortran::xerbla_(name.data(), &position, name.size());
}

void ReportPackParam() { OrvInform("BLAS: Invalid OrvGemmPackParam"); }

/// The grid of row parts and column parts for a team: both as even as the divisors of `threads`
/// allow.
struct ThreadGrid {
  int rows;
  int columns;
};

ThreadGrid ThreadGridSplit(std::int64_t threads, std::int64_t m, std::int64_t n) {
  const double ratio = std::max(1.0, std::sqrt(static_cast<double>(m * threads / n)));
  int rows = static_cast<int>(std::min<double>(ratio, threads));
  while (threads % rows != 0) --rows;
  return {rows, static_cast<int>(threads) / rows};
}

/// The part `member` of `members` of 0, ..., count - 1, cut at multiples of `unit`.
Range ShareInUnits(std::int64_t count, std::int64_t unit, int members, int member) {
  const Range units = Share((count + unit - 1) / unit, members, member);
  return {units.begin * unit, std::min(units.end * unit, count)};
}

template <class T>
void RunProduct(const GemmProduct<T>& product) {
  const std::int64_t m = product.a.lines;
  const std::int64_t n = product.b.lines;
  const int threads = OrvGetMaxThreads();
  if (m <= 31 || n <= 31 || threads <= 1) return GemmTeamWorker(product, {0, m}, {0, n});

  const ThreadGrid grid = ThreadGridSplit(threads, m, n);
#pragma omp parallel for num_threads(threads) schedule(static)
  for (int task = 0; task < threads; ++task) {
    GemmTeamWorker(product, ShareInUnits(m, GemmTraits<T>::kMr, grid.rows, task % grid.rows),
                   ShareInUnits(n, GemmTraits<T>::kNr, grid.columns, task / grid.rows));
  }
}

int BadComputeArgument(int transA, int transB, int m, int n, int k, int lda, int ldb, int ldc) {
  return !IsTransCode(transA)                   ? 1
         : !IsTransCode(transB)                 ? 2
         : m < 0                                ? 3
         : n < 0                                ? 4
         : k < 0                                ? 5
         : lda < (IsTransposed(transA) ? k : m) ? 8
         : ldb < (IsTransposed(transB) ? n : k) ? 10
         : ldc < m                              ? 13
                                                : 0;
}

int BadPackArgument(int packParam, int transCode, int rows, int cols, int ld) {
  const int rowsPosition = packParam == kPackedA ? 3 : 5;
  const int colsPosition = packParam == kPackedA ? 5 : 4;
  const bool isOperand = packParam == kPackedA || packParam == kPackedB;
  return !IsTransCode(transCode)                                   ? 1
         : isOperand && rows < 0                                   ? rowsPosition
         : isOperand && cols < 0                                   ? colsPosition
         : ld <= 0 || ld < (IsTransposed(transCode) ? cols : rows) ? 8
                                                                   : 0;
}

template <int Width, class T>
void PackOperand(const Operand<T>& operand, std::int64_t pieceLines, std::int64_t blockLines,
                 T* packed) {
  constexpr std::int64_t kKc = GemmTraits<T>::kKc;
  const std::int64_t blocksInStep = (operand.lines + blockLines - 1) / blockLines;
  const std::int64_t blocks = blocksInStep * ((operand.depth + kKc - 1) / kKc);
  const int threads = blocks > 127 ? std::max(1, OrvGetMaxThreads()) : 1;
#pragma omp parallel for num_threads(threads) schedule(static)
  for (std::int64_t block = 0; block < blocks; ++block) {
    const std::int64_t line = block % blocksInStep * blockLines;
    const std::int64_t step = block / blocksInStep * kKc;
    PackPanels<Width>(
        operand, Range{line, std::min(line + blockLines, operand.lines)},
        Range{step, std::min(step + kKc, operand.depth)},
        packed + PackedOffset<T>(operand.lines, operand.depth, pieceLines, line, step));
  }
}

}  // namespace

template <class T>
std::int64_t GemmRegisterBlockM() {
  return GemmTraits<T>::kMr;
}

template <class T>
std::int64_t GemmRegisterBlockN() {
  return GemmTraits<T>::kNr;
}

template <class T>
std::int64_t gemm_get_buffsize(int packParam, int m, int n, int k) {
  if (packParam == kPackedA) return static_cast<std::int64_t>(m) * k;
  if (packParam == kPackedB) return static_cast<std::int64_t>(n) * k;
  OrvInform("BLAS: Invalid pack param in gemm_get_buffsize");
  return 0;
}

template <class T>
void GemmPackWrapper(int packParam, int transCode, int rows, int cols, const T* source, int ld,
                     T* packed) {
  if (const int position = BadPackArgument(packParam, transCode, rows, cols, ld)) {
    return ReportArgument<T>(position);
  }
  if (packParam != kPackedA && packParam != kPackedB) return ReportPackParam();
  if (rows == 0 || cols == 0) return;

  const auto which = static_cast<OrvGemmPackParam>(packParam);
  const OperandForm form = FormOf(which, IsTransposed(transCode));
  if (which == kPackedA) {
    PackOperand<GemmTraits<T>::kMr>(Operand<T>{form, rows, cols, source, ld}, rows,
                                    RowsOfBlock<T>(rows, cols), packed);
  } else {
    PackOperand<GemmTraits<T>::kNr>(Operand<T>{form, cols, rows, source, ld}, kPackedColumns,
                                    kPackedColumns, packed);
  }
}

template <class T>
void GemmComputeWrapper(int packParam, int transA, int transB, int m, int n, int k, const T* a,
                        int lda, const T* b, int ldb, T* c, int ldc, T alpha, T beta) {
  if (const int position = BadComputeArgument(transA, transB, m, n, k, lda, ldb, ldc)) {
    return ReportArgument<T>(position);
  }
  if (packParam < kPackedA || packParam > kPackedNone) return ReportPackParam();
  if (m == 0 || n == 0) return;

  const auto form = [&](OrvGemmPackParam operand, int code) {
    return packParam == operand ? OperandForm::Packed : FormOf(operand, IsTransposed(code));
  };
  RunProduct<T>({.a = {form(kPackedA, transA), m, k, a, lda},
                 .b = {form(kPackedB, transB), n, k, b, ldb},
                 .c = c,
                 .ldc = ldc,
                 .alpha = alpha,
                 .beta = beta,
                 .conjugation = IsConjugated(transA) + 2 * IsConjugated(transB)});
}

#define QLAPACK_DEFINE(T)                                                                          \
  template std::int64_t GemmRegisterBlockM<T>();                                                   \
  template std::int64_t GemmRegisterBlockN<T>();                                                   \
  template std::int64_t gemm_get_buffsize<T>(int, int, int, int);                                  \
  template void GemmPackWrapper(int, int, int, int, const T*, int, T*);                            \
  template void GemmComputeWrapper(int, int, int, int, int, int, const T*, int, const T*, int, T*, \
                                   int, T, T);
QLAPACK_DEFINE(Half)
QLAPACK_DEFINE(float)
QLAPACK_DEFINE(double)
QLAPACK_DEFINE(std::complex<float>)
QLAPACK_DEFINE(std::complex<double>)
#undef QLAPACK_DEFINE

}  // namespace qlapack
