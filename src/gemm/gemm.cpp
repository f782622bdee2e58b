/*
 * Entry points of the matrix product: they check BLAS-style arguments, translate them into a
 * GemmProduct and hand that to the code that multiplies. Both operands are described as lines of k
 * elements, rows for op(A) and columns for op(B), so packing and multiplying share one view.
 * GemmPackWrapper writes a layout that GemmComputeWrapper later reads, so both calls must be given
 * the same sizes and codes for that operand. Errors are reported and end the call before the
 * packed buffer or C is touched.
 */
#include "gemm/gemm.h"

#include <string>

#include "frame/lapack.h"
#include "gemm/shared_product.h"

namespace qlapack {
namespace {

// A range test, so kNoTrans has to remain the smallest of the codes and kConjNoTrans the largest.
bool IsTransCode(int code) { return code >= kNoTrans && code <= kConjNoTrans; }
bool IsTransposed(int code) { return code == kTrans || code == kConjTrans; }
bool IsConjugated(int code) { return code == kConjTrans || code == kConjNoTrans; }

/// The first bad argument by its position in the BLAS routine, or 0.
int BadComputeArgument(int transA, int transB, int m, int n, int k, int lda, int ldb, int ldc) {
  // The order of the tests decides which of several errors is reported. A leading dimension is
  // held against the rows of the matrix as stored: with m = 3 and k = 5, a transposed A is stored
  // as 5 x 3 and needs lda >= 5.
  if (!IsTransCode(transA)) return 1;
  if (!IsTransCode(transB)) return 2;
  if (m < 0) return 3;
  if (n < 0) return 4;
  if (k < 0) return 5;
  if (lda < (IsTransposed(transA) ? k : m)) return 8;
  if (ldb < (IsTransposed(transB) ? n : k)) return 10;
  return ldc < m ? 13 : 0;
}

/// The same for packing, where B's leading dimension counts as A's.
int BadPackArgument(int packParam, int transCode, int rows, int cols, int ld) {
  // The sizes carry the numbers they have in the product: rows and cols are m and k for A, but k
  // and n for B, hence 3 and 5 against 5 and 4. An unknown packParam passes the size tests and is
  // left to the caller. Unlike above, a leading dimension of 0 is refused even for an empty
  // matrix.
  if (!IsTransCode(transCode)) return 1;
  if (packParam == kPackedA && rows < 0) return 3;
  if (packParam == kPackedA && cols < 0) return 5;
  if (packParam == kPackedB && rows < 0) return 5;
  if (packParam == kPackedB && cols < 0) return 4;
  return ld <= 0 || ld < (IsTransposed(transCode) ? cols : rows) ? 8 : 0;
}

template <class T>
void ReportArgument(int position) {
  // Six characters, filled up with a blank; the length goes along as an argument of its own.
  const std::string name = {ElementTraits<T>::kLetter, 'G', 'E', 'M', 'M', ' '};
  fortran::xerbla_(name.data(), &position, name.size());
}

void ReportPackParam() { OrvInform("BLAS: Invalid OrvGemmPackParam"); }

/// An operand with `rows` rows and `cols` columns as it enters the product.
template <OrvGemmPackParam Which, class T>
GemmOperand<T, Which> DescribeOperand(int transCode, int rows, int cols, const T* data, int ld) {
  // Transposing has opposite effects on the two operands, which the comparison with isA expresses:
  // A as stored and B transposed give LinesAdjacent, A transposed and B as stored give
  // StepsAdjacent.
  constexpr bool isA = Which == kPackedA;
  return {.form = IsTransposed(transCode) == isA ? OperandForm::StepsAdjacent
                                                 : OperandForm::LinesAdjacent,
          .lines = isA ? rows : cols,
          .depth = isA ? cols : rows,
          .data = data,
          .ld = ld};
}

template <class T>
GemmProduct<T> DescribeProduct(int transA, int transB, int m, int n, int k, const T* a, int lda,
                               const T* b, int ldb, T* c, int ldc, T alpha, T beta) {
  // Conjugation is only noted here, as 0 to 3, and left to the kernel. kernelSet isn't named, so
  // its default initializer asks for it now.
  return {.a = DescribeOperand<kPackedA>(transA, m, k, a, lda),
          .b = DescribeOperand<kPackedB>(transB, k, n, b, ldb),
          .c = c,
          .ldc = ldc,
          .alpha = alpha,
          .beta = beta,
          .conjugation = IsConjugated(transA) + 2 * IsConjugated(transB)};
}

/// Packs block by block; many blocks are shared by a team.
template <class T, OrvGemmPackParam Which>
void GemmPack(const GemmOperand<T, Which>& operand, T* packed) {
  const std::int64_t lines = operand.lines;
  const std::int64_t depth = operand.depth;
  if (lines == 0 || depth == 0) return;
  constexpr std::int64_t kKc = GemmTraits<T>::kKc;
  // PackedOffset takes only lines that begin a panel, so blockLines must be a multiple of the
  // panel's width.
  const std::int64_t blockLines = Which == kPackedA ? RowsOfBlock<T>(lines, depth) : kPieceOfB;
  const std::int64_t blocksOfStep = (lines + blockLines - 1) / blockLines;
  const std::int64_t blocks = blocksOfStep * ((depth + kKc - 1) / kKc);
  OnWorkers(blocks > 127 ? AskThreads() : 1, [&](int member, int members) {
    const Range mine = Share(blocks, members, member);
    for (std::int64_t block = mine.begin; block < mine.end; ++block) {
      const std::int64_t line = block % blocksOfStep * blockLines;
      const std::int64_t step = block / blocksOfStep * kKc;
      PackPanels(operand, {line, std::min(line + blockLines, lines)},
                 {step, std::min(step + kKc, depth)}, packed + PackedOffset(operand, line, step));
    }
  });
}

}  // namespace

template <class T>
void GemmTeamDriver(const GemmProduct<T>& product) {
  const std::int64_t m = product.a.lines;
  const std::int64_t n = product.b.lines;
  const int threads = AskThreads();
  // A team works only if C has at least 32 rows and 32 columns. Without a product to add, when
  // alpha or k is 0, the calling thread does what is left.
  if (m > 31 && n > 31 && threads > 1 && !product.IsEmpty()) {
    // Built once before the team starts and captured by reference, so it has to outlive the work
    // of all members.
    const SharedProduct<T> shared(product, threads);
    return OnWorkers(threads, [&](int member, int members) { shared.Work(member, members); });
  }
  GemmTeamWorker(product, {0, m}, {0, n});
}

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
  // Widened before multiplying, since m k can exceed an int: 50000 x 50000 is 2.5e9. The result
  // counts elements, not bytes.
  if (packParam == kPackedA) return static_cast<std::int64_t>(m) * k;
  if (packParam == kPackedB) return static_cast<std::int64_t>(n) * k;
  OrvInform("BLAS: Invalid pack param in gemm_get_buffsize");
  return 0;
}

template <class T>
void GemmPackWrapper(int packParam, int transCode, int rows, int cols, const T* source, int ld,
                     T* packed) {
  // Argument errors come before a bad packParam, and kPackedNone counts as bad here.
  if (const int position = BadPackArgument(packParam, transCode, rows, cols, ld)) {
    ReportArgument<T>(position);
  } else if (packParam == kPackedA) {
    GemmPack(DescribeOperand<kPackedA>(transCode, rows, cols, source, ld), packed);
  } else if (packParam == kPackedB) {
    GemmPack(DescribeOperand<kPackedB>(transCode, rows, cols, source, ld), packed);
  } else {
    ReportPackParam();
  }
}

template <class T>
void GemmComputeWrapper(int packParam, int transA, int transB, int m, int n, int k, const T* a,
                        int lda, const T* b, int ldb, T* c, int ldc, T alpha, T beta) {
  if (const int position = BadComputeArgument(transA, transB, m, n, k, lda, ldb, ldc)) {
    return ReportArgument<T>(position);
  }
  if (packParam < kPackedA || packParam > kPackedNone) return ReportPackParam();

  GemmProduct<T> product =
      DescribeProduct(transA, transB, m, n, k, a, lda, b, ldb, c, ldc, alpha, beta);
  // The form replaces what the transposition code said, while the conjugation taken from that code
  // stays in force. At most one operand can be packed.
  if (packParam == kPackedA) product.a.form = OperandForm::Packed;
  if (packParam == kPackedB) product.b.form = OperandForm::Packed;
  GemmTeamDriver(product);
}

template <class T>
void GemmAlone(int transA, int transB, int m, int n, int k, const T* a, int lda, const T* b,
               int ldb, T* c, int ldc, T alpha, T beta) {
  // Goes past both the argument checks and the choice of a team, so the caller answers for sizes
  // and leading dimensions.
  GemmTeamWorker(DescribeProduct(transA, transB, m, n, k, a, lda, b, ldb, c, ldc, alpha, beta),
                 {0, m}, {0, n});
}

// The templates are defined in this file only, so a type without an instantiation here fails to
// link elsewhere.
#define QLAPACK_DEFINE(letter, T)                                                                  \
  template void GemmTeamDriver(const GemmProduct<T>&);                                             \
  template std::int64_t GemmRegisterBlockM<T>();                                                   \
  template std::int64_t GemmRegisterBlockN<T>();                                                   \
  template std::int64_t gemm_get_buffsize<T>(int, int, int, int);                                  \
  template void GemmPackWrapper(int, int, int, int, const T*, int, T*);                            \
  template void GemmComputeWrapper(int, int, int, int, int, int, const T*, int, const T*, int, T*, \
                                   int, T, T);                                                     \
  template void GemmAlone(int, int, int, int, int, const T*, int, const T*, int, T*, int, T, T);
QLAPACK_DEFINE(h, Half)
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
