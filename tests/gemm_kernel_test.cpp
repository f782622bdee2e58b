/*
 * Compares GemmKernelDispatch, which multiplies packed blocks, and MultiplyDirectly, which takes
 * operands as they lie, bit for bit with a chain of fused multiplications and additions calculated
 * one element at a time. A Problem draws random operands and gives the expected elements; Pack or
 * Store then lays the operands out for the product under test. Most of them lie in GuardedMemory,
 * where an access beyond the pages of an operand ends the process. Two further tests use small
 * operands of their own to watch floating-point exceptions and the order of rounding.
 */
#include "gemm/kernel.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cfenv>
#include <cmath>
#include <cstring>
#include <limits>
#include <random>
#include <vector>

#include "gemm/direct.h"

namespace qlapack {
namespace {

/// Memory between two unreadable pages, handed out against one of them.
class GuardedMemory {
 public:
  // Rounds up to whole pages, since access rights hold for pages: 5000 bytes become 8192 with
  // pages of 4096.
  explicit GuardedMemory(std::size_t bytes)
      : page_(sysconf(_SC_PAGESIZE)), size_((bytes + page_ - 1) / page_ * page_) {
    // Everything starts without access rights and only the middle gets them below, so the first
    // and the last page stay closed.
    void* all = mmap(nullptr, size_ + 2 * page_, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (all == MAP_FAILED) throw std::bad_alloc();
    begin_ = static_cast<char*>(all) + page_;
    mprotect(begin_, size_, PROT_READ | PROT_WRITE);
  }
  // The mapping begins one page before begin_, so the closed pages are given back with the rest.
  ~GuardedMemory() { munmap(begin_ - page_, size_ + 2 * page_); }
  // A copy would unmap the same pages a second time.
  GuardedMemory(const GuardedMemory&) = delete;
  GuardedMemory& operator=(const GuardedMemory&) = delete;

  // At the end, the last element touches the closed page behind, so even one element read too far
  // is noticed; at the beginning, the same holds for the page in front. Three doubles at the end
  // begin 24 bytes before that page. Two places in one memory overlap, so it serves one operand at
  // a time.
  template <class T>
  T* Place(std::size_t count, bool atEnd) const {
    return reinterpret_cast<T*>(atEnd ? begin_ + size_ - count * sizeof(T) : begin_);
  }

 private:
  // Stays before size_, which is calculated from it: members are initialised in the order of their
  // declaration.
  std::size_t page_;
  std::size_t size_;
  char* begin_;
};

// The defined chain, one element at a time.

float Fused(float a, float b, float c) { return std::fma(a, b, c); }
double Fused(double a, double b, double c) { return std::fma(a, b, c); }
// Two significands of 11 bits have a product of at most 22, which double holds exactly; the result
// becomes half only after the addition.
Half Fused(Half a, Half b, Half c) {
  return static_cast<Half>(std::fma(double(a), double(b), double(c)));
}

// A complex product takes two steps: b times the real part of a goes to the sum first, then b
// times the imaginary part. With sum 0, a = 1 + 2i and b = 3 + 4i, half is 3 + 4i and the result
// (3 - 2 * 4) + (4 + 2 * 3)i = -5 + 10i; with a conjugated, it is 11 - 2i. Both steps round, so
// the other order could give other bits.
template <class T>
T AddProduct(T sum, T a, T b, bool conjugateA) {
  if constexpr (kIsComplex<T>) {
    const auto imag = conjugateA ? -a.imag() : a.imag();
    const T half(Fused(a.real(), b.real(), sum.real()), Fused(a.real(), b.imag(), sum.imag()));
    return T(Fused(-imag, b.imag(), half.real()), Fused(imag, b.real(), half.imag()));
  } else {
    return Fused(a, b, sum);
  }
}

/// A k-step product of operands stored by steps: a holds `rows` elements for each, b `columns`.
template <class T>
struct Problem {
  // The seed is k, so a problem of the same shape has the same values in each run.
  Problem(int rows, int columns, int k)
      : rows(rows), columns(columns), k(k), a(rows * k), b(columns * k), c(rows * columns) {
    std::mt19937 random(k);
    for (auto* values : {&a, &b, &c}) {
      for (T& value : *values) value = RandomValue(random);
    }
    alpha = RandomValue(random);
  }

  T Expected(int conjugation, int i, int j) const {
    const bool conjugateOne = conjugation == 1 || conjugation == 2;
    // A real sum starts from the rounded first product, because adding that to +0 would turn a
    // product of -0 into +0. A complex sum does start from zero.
    T sum = kIsComplex<T> ? AddProduct(T(), a[i], b[j], conjugateOne) : static_cast<T>(a[i] * b[j]);
    for (int p = 1; p < k; ++p) {
      sum = AddProduct(sum, a[i + p * rows], b[j + p * columns], conjugateOne);
    }
    // To conjugate the sum as well makes four cases of one flag for a: 0 gives a b, 1 gives
    // conj(a) b, 2 gives conj(conj(a) b) = a conj(b), and 3 gives conj(a b) = conj(a) conj(b).
    return AddProduct(c[i + j * rows], sum, alpha, conjugation >= 2);
  }

  static T RandomValue(std::mt19937& random) {
    std::uniform_real_distribution<double> uniform(-1, 1);
    if constexpr (kIsComplex<T>) {
      // Drawn in a statement of its own, since the order in which arguments are evaluated is open
      // and the parts might change places.
      const double real = uniform(random);
      return T(real, uniform(random));
    } else {
      return static_cast<T>(uniform(random));
    }
  }

  int rows, columns, k;
  // Step p begins at a[p * rows] and b[p * columns]; c lies column by column without gaps.
  std::vector<T> a, b, c;
  T alpha;
};

/// The first `width` of `stored` lines as a packed block with panels of `panel` lines.
template <class T>
void Pack(const std::vector<T>& source, int stored, int width, int panel, int k, T* packed) {
  // The last panel is as narrow as what is left, without padding: 7 lines in panels of 4 make one
  // of 4 and one of 3, which take 4 k and 3 k elements.
  for (int first = 0; first < width; first += panel) {
    const int lines = std::min(panel, width - first);
    for (int p = 0; p < k; ++p, packed += lines) {
      std::copy_n(&source[first + p * stored], lines, packed);
    }
  }
}

/// Stands for T in the list of types: half has no type information of its own.
template <class T>
struct Element {
  using Type = T;
};

template <class T>
class GemmKernel : public testing::Test {};
using Elements = testing::Types<Element<Half>, Element<float>, Element<double>,
                                Element<std::complex<float>>, Element<std::complex<double>>>;
TYPED_TEST_SUITE(GemmKernel, Elements);

TYPED_TEST(GemmKernel, GivesTheDefinedBitsInEveryShapeAndStaysInsideItsOperands) {
  using T = typename TypeParam::Type;
  constexpr int mr = GemmTraits<T>::kMr, nr = GemmTraits<T>::kNr;
  // Two whole tiles and one that lacks a line, so that counting down by one meets every remainder.
  constexpr int rows = 3 * mr - 1, columns = 3 * nr - 1, gap = 3;

  for (const int k : {1, 2, 3, 11, 12, 13, int{GemmTraits<T>::kKc}}) {
    const int step = k < 100 ? 1 : 5;  // from size to size: long sums take long
    const Problem<T> problem(rows, columns, k);
    const GuardedMemory memoryA(rows * k * sizeof(T)), memoryB(columns * k * sizeof(T)),
        memoryC((rows + gap) * columns * sizeof(T));
    for (int conjugation = 0; conjugation < (kIsComplex<T> ? 4 : 1); ++conjugation) {
      // An element depends on its row of a and its column of b alone, so the smaller shapes below
      // take their corner of this one result.
      std::vector<T> expected(rows * columns);
      for (int j = 0; j < columns; ++j) {
        for (int i = 0; i < rows; ++i) expected[i + j * rows] = problem.Expected(conjugation, i, j);
      }
      for (int m = rows; m > 0; m -= step) {
        for (int n = columns; n > 0; n -= step) {
          // About one shape in four lies against the page in front, to notice accesses before the
          // first element.
          const bool atEnd = (m + n + conjugation) % 4 != 0;
          const int ldc = m + gap;
          T* a = memoryA.Place<T>(m * k, atEnd);
          T* b = memoryB.Place<T>(n * k, atEnd);
          // No gap follows the last column: c ends with its last element.
          T* c = memoryC.Place<T>(ldc * (n - 1) + m, atEnd);
          Pack(problem.a, rows, m, mr, k, a);
          Pack(problem.b, columns, n, nr, k, b);
          // The 7 fills the gaps between the columns of both arrays, and the comparison covers
          // them, so a kernel that changes something below row m fails.
          std::vector<T> want(ldc * (n - 1) + m, T(7));
          std::copy(want.begin(), want.end(), c);
          for (int j = 0; j < n; ++j) {
            std::copy_n(&problem.c[j * rows], m, c + j * ldc);
            std::copy_n(&expected[j * rows], m, &want[j * ldc]);
          }
          GemmKernelDispatch(conjugation, k, a, b, c, ldc, m, n, problem.alpha);
          ASSERT_EQ(std::memcmp(c, want.data(), want.size() * sizeof(T)), 0)
              << m << " x " << n << ", k = " << k << ", conjugation " << conjugation;
        }
      }
    }
  }
}

/// The first lines of `source`, which holds `stored` of them for each step, as a matrix without
/// gaps.
template <OrvGemmPackParam Which, class T>
GemmOperand<T, Which> Store(const std::vector<T>& source, int stored, int lines, int k,
                            OperandForm form, T* to) {
  const bool areStepsAdjacent = form == OperandForm::StepsAdjacent;
  for (int i = 0; i < lines; ++i) {
    for (int p = 0; p < k; ++p)
      to[areStepsAdjacent ? p + i * k : i + p * lines] = source[i + p * stored];
  }
  return {form, lines, k, to, areStepsAdjacent ? k : lines};
}

TYPED_TEST(GemmKernel, GivesTheSameBitsWithoutPacking) {
  using T = typename TypeParam::Type;
  if constexpr (!std::is_same_v<T, Half>) {
    constexpr int rows = 53, columns = 18;
    constexpr OperandForm forms[] = {OperandForm::LinesAdjacent, OperandForm::StepsAdjacent};
    for (const int k : {1, 3, 17}) {
      const Problem<T> problem(rows, columns, k);
      const GuardedMemory memoryA(rows * k * sizeof(T)), memoryB(columns * k * sizeof(T)),
          memoryC(rows * columns * sizeof(T));
      for (int m = 1; m <= rows; ++m) {
        for (int n = 1; n <= columns; ++n) {
          const int conjugation = kIsComplex<T> ? (m + n) % 4 : 0;
          const bool atEnd = (m + n) % 3 != 0;
          T* const c = memoryC.Place<T>(m * n, atEnd);
          std::vector<T> want(m * n);
          for (int j = 0; j < n; ++j) {
            std::copy_n(&problem.c[j * rows], m, c + j * m);
            for (int i = 0; i < m; ++i) want[i + j * m] = problem.Expected(conjugation, i, j);
          }
          // The form of A follows m / 2, not m, so that every conjugation meets all four pairs of
          // forms. With m, the forms would be equal just where m + n is even, that is, for
          // conjugations 0 and 2.
          const GemmProduct<T> product = {
              .a = Store<kPackedA>(problem.a, rows, m, k, forms[m / 2 % 2],
                                   memoryA.Place<T>(m * k, atEnd)),
              .b = Store<kPackedB>(problem.b, columns, n, k, forms[n % 2],
                                   memoryB.Place<T>(n * k, atEnd)),
              .c = c,
              .ldc = m,
              .alpha = problem.alpha,
              .beta = T(1),
              .conjugation = conjugation};
          MultiplyDirectly(product, {0, m}, {0, n});
          ASSERT_EQ(std::memcmp(c, want.data(), want.size() * sizeof(T)), 0)
              << m << " x " << n << ", k = " << k << ", conjugation " << conjugation;
        }
      }
    }
  }
}

// Of many columns, the first tile takes fewer where B doesn't begin with a line of the cache.
TYPED_TEST(GemmKernel, GivesTheSameBitsWhereverColumnsBegin) {
  using T = typename TypeParam::Type;
  if constexpr (!std::is_same_v<T, Half>) {
    constexpr int rows = 5, columns = 96, k = 4;
    const Problem<T> problem(rows, columns, k);
    std::vector<T> a(rows * k), b(columns * k);
    // Columns of B lie side by side here, so each begin moves the first one by one element; 8
    // doubles fill 64 bytes.
    for (int begin = 0; begin < 9; ++begin) {
      // Columns before begin keep their old values in want, so the comparison also notices writes
      // outside the range.
      std::vector<T> c = problem.c, want = problem.c;
      for (int j = begin; j < columns; ++j) {
        for (int i = 0; i < rows; ++i) want[i + j * rows] = problem.Expected(0, i, j);
      }
      const GemmProduct<T> product = {
          .a = Store<kPackedA>(problem.a, rows, rows, k, OperandForm::LinesAdjacent, a.data()),
          .b =
              Store<kPackedB>(problem.b, columns, columns, k, OperandForm::LinesAdjacent, b.data()),
          .c = c.data(),
          .ldc = rows,
          .alpha = problem.alpha,
          .beta = T(1),
          .conjugation = 0};
      MultiplyDirectly(product, {0, rows}, {begin, columns});
      ASSERT_EQ(std::memcmp(c.data(), want.data(), want.size() * sizeof(T)), 0) << begin;
    }
  }
}

/// Leaves large numbers where the next function keeps its variables.
template <class R>
[[gnu::noinline]] void SpoilStack(R large) {
  R room[600 * 1024 / sizeof(R)];
  std::fill(std::begin(room), std::end(room), large);
  // Tells the compiler that the array is read; otherwise it could drop the fill, as nothing else
  // uses the values.
  asm volatile("" : : "r"(room) : "memory");
}

// Some programs end at the first exception.
TYPED_TEST(GemmKernel, RaisesNoExceptionsWhereATileHasNoRows) {
  using T = typename TypeParam::Type;
  using R = Real<T>;
  constexpr int rows = 5 * GemmTraits<T>::kMr, columns = 2 * GemmTraits<T>::kNr, k = 3;
  // Twice this number overflows, so a kernel that calculates with what was left on the stack and a
  // factor of 2 raises the flag.
  const R large = std::is_same_v<R, Half> ? R(65504) : std::numeric_limits<R>::max();
  // All elements are equal, so the arrays serve as packed blocks of every shape without a call of
  // Pack.
  const std::vector<T> a(rows * k, T(2)), b(columns * k, T(2));
  std::vector<T> c(rows * columns);
  for (int m = 1; m <= rows; ++m) {
    for (int n = 1; n <= columns; ++n) {
      SpoilStack(large);
      // Cleared after the stack was filled, so the flags tell of the kernel alone.
      std::feclearexcept(FE_ALL_EXCEPT);
      GemmKernelDispatch(0, k, a.data(), b.data(), c.data(), rows, m, n, T(2));
      ASSERT_EQ(std::fetestexcept(FE_INVALID | FE_OVERFLOW), 0) << m << " x " << n;
    }
  }
}

// Sums in which a product has a part that survives only in the right order, and rounded only once.
TEST(GemmKernelValue, TellsOrderAndFusion) {
  const double y = 1 + std::ldexp(1, -27);
  const double tiny = std::ldexp(1, -26);  // y y = 1 + tiny + tiny^2 / 4, and rounds to 1 + tiny
  struct {
    double a[2], b[2], alpha, c, expected;
  } const cases[] = {
      {{y, -1}, {y, 1}, 1, 0, tiny},                    // the first product is rounded,
      {{-1, y}, {1, y}, 1, 0, tiny + tiny * tiny / 4},  // the second is not,
      {{y, 0}, {1, 0}, y, -1, tiny + tiny * tiny / 4},  // nor is the one with alpha
      {{-0.0, -0.0}, {1, 1}, 1, -0.0, -0.0},            // no product is added to +0
  };
  for (const auto& [a, b, alpha, c, expected] : cases) {
    double result = c;
    GemmKernelDispatch(0, 2, a, b, &result, 1, 1, 1, alpha);
    EXPECT_EQ(result, expected);
    // The comparison above takes -0 for +0, so the sign is checked by itself.
    EXPECT_EQ(std::signbit(result), std::signbit(expected));
  }
}

}  // namespace
}  // namespace qlapack
