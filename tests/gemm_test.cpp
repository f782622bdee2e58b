#include "gemm/gemm.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <random>

#include "gemm/traits.h"
#include "support/probes.h"

using namespace qlapack;

namespace {

constexpr int kCodes[] = {kNoTrans, kTrans, kConjTrans, kConjNoTrans};

bool IsTransposed(int code) { return code == kTrans || code == kConjTrans; }
bool IsConjugated(int code) { return code == kConjTrans || code == kConjNoTrans; }

/// Column-major, with unused rows up to the leading dimension.
template <class T>
struct Matrix {
  int rows;
  int cols;
  int ld;
  std::vector<T> data;

  Matrix(int rows, int cols, int gap = 0)
      : rows(rows), cols(cols), ld(rows + gap), data(static_cast<std::size_t>(ld) * cols) {}

  T& operator()(int i, int j) { return data[i + static_cast<std::size_t>(j) * ld]; }
  T operator()(int i, int j) const { return data[i + static_cast<std::size_t>(j) * ld]; }

  bool operator==(const Matrix& other) const {
    return std::memcmp(data.data(), other.data.data(), data.size() * sizeof(T)) == 0;
  }
};

template <class T, class Next>
void Fill(Matrix<T>& matrix, Next next) {
  for (T& x : matrix.data) {
    if constexpr (kIsComplex<T>) {
      const Real<T> re = next();
      x = T(re, next());
    } else {
      x = static_cast<T>(next());
    }
  }
}

template <class T>
Matrix<T> Transpose(const Matrix<T>& matrix) {
  Matrix<T> result(matrix.cols, matrix.rows, 3);
  for (int j = 0; j < matrix.cols; ++j) {
    for (int i = 0; i < matrix.rows; ++i) result(j, i) = matrix(i, j);
  }
  return result;
}

/// C := alpha op(A) op(B) + beta C by the engine; the operand that `packParam` names is packed
/// first.
template <class T>
void Multiply(int packParam, int codeA, int codeB, const Matrix<T>& a, const Matrix<T>& b,
              Matrix<T>& c, T alpha, T beta) {
  const int m = c.rows;
  const int n = c.cols;
  const int k = IsTransposed(codeA) ? a.rows : a.cols;
  std::vector<T> packed(packParam == kPackedNone ? 0 : gemm_get_buffsize<T>(packParam, m, n, k));
  if (packParam == kPackedA) {
    GemmPackWrapper(packParam, codeA, m, k, a.data.data(), a.ld, packed.data());
  } else if (packParam == kPackedB) {
    GemmPackWrapper(packParam, codeB, k, n, b.data.data(), b.ld, packed.data());
  }
  GemmComputeWrapper(packParam, codeA, codeB, m, n, k,
                     packParam == kPackedA ? packed.data() : a.data.data(), a.ld,
                     packParam == kPackedB ? packed.data() : b.data.data(), b.ld, c.data.data(),
                     c.ld, alpha, beta);
}

/// A real number, or a complex one where there are such.
template <class T>
T Scalar(float re, float im) {
  if constexpr (kIsComplex<T>) {
    return T(re, im);
  } else {
    return static_cast<T>(re);
  }
}

// g++ 12 has no type information for half precision, so the tests are typed over a wrapper.
template <class T>
class Gemm : public testing::Test {};
using Elements = testing::Types<std::type_identity<Half>, std::type_identity<float>,
                                std::type_identity<double>, std::type_identity<std::complex<float>>,
                                std::type_identity<std::complex<double>>>;
TYPED_TEST_SUITE(Gemm, Elements);

// Small whole numbers make every sum exact, so the definition gives the expected bits.
TYPED_TEST(Gemm, IsTheProductOfTheOperandsInEveryForm) {
  using T = typename TypeParam::type;
  std::mt19937 random(1);
  const auto next = [&] { return random() % 2 == 0 ? 1.0f : -1.0f; };
  const int m = 2 * GemmTraits<T>::kMr + 5;
  const int n = 3 * GemmTraits<T>::kNr + 3;
  const int k = GemmTraits<T>::kKc + 2;
  Matrix<T> a(m, k, 2), b(k, n), before(m, n, 4);
  Fill(a, next);
  Fill(b, next);
  Fill(before, next);
  const Matrix<T> aTransposed = Transpose(a), bTransposed = Transpose(b);
  const T alpha = Scalar<T>(2, 1);
  const T beta = Scalar<T>(-3, 1);

  for (const int codeA : kCodes) {
    for (const int codeB : kCodes) {
      Matrix<T> expected = before;
      for (int j = 0; j < n; ++j) {
        for (int i = 0; i < m; ++i) {
          T sum(0);
          for (int p = 0; p < k; ++p) {
            sum += (IsConjugated(codeA) ? Conj(a(i, p)) : a(i, p)) *
                   (IsConjugated(codeB) ? Conj(b(p, j)) : b(p, j));
          }
          expected(i, j) = alpha * sum + beta * before(i, j);
        }
      }
      for (const int packParam : {kPackedNone, kPackedA, kPackedB}) {
        Matrix<T> c = before;
        Multiply(packParam, codeA, codeB, IsTransposed(codeA) ? aTransposed : a,
                 IsTransposed(codeB) ? bTransposed : b, c, alpha, beta);
        EXPECT_TRUE(c == expected) << codeA << ' ' << codeB << ' ' << packParam;
      }
    }
  }
}

TYPED_TEST(Gemm, GivesTheSameBitsWhateverTheThreadsThePackingAndTheMemory) {
  using T = typename TypeParam::type;
  std::mt19937 random(2);
  std::uniform_real_distribution<float> next(-1, 1);
  const int m = 253, n = 61, k = GemmTraits<T>::kKc + 3;
  Matrix<T> a(m, k), b(k, n), before(m, n);
  for (Matrix<T>* matrix : {&a, &b, &before}) Fill(*matrix, [&] { return next(random); });
  const Matrix<T> aTransposed = Transpose(a), bTransposed = Transpose(b);

  const T alpha = Scalar<T>(0.7f, -0.2f);
  const T beta = Scalar<T>(0.3f, 0.9f);

  Matrix<T> expected = before;
  {
    const probes::Threads one(1);
    Multiply(kPackedNone, kNoTrans, kNoTrans, a, b, expected, alpha, beta);
  }
  for (const int threads : {1, 2, 7, 8}) {
    const probes::Threads scope(threads);
    for (const int packParam : {kPackedNone, kPackedA, kPackedB}) {
      for (const bool fails : {false, true}) {
        Matrix<T> c = before;
        if (fails) probes::FailAllocationsFrom(1);
        Multiply(packParam, kTrans, kTrans, aTransposed, bTransposed, c, alpha, beta);
        const int allocations = probes::StopFailing();
        EXPECT_TRUE(c == expected) << threads << ' ' << packParam << ' ' << fails;
        const auto messages = probes::TakeMessages();
        EXPECT_EQ(messages.size(), fails ? allocations : 0);
        for (const auto& message : messages) {
          EXPECT_EQ(message, "QLAPACK: Insufficient memory, stack will be used instead");
        }
      }
    }
  }
  EXPECT_EQ(probes::LiveBlocks(), 0);
}

}  // namespace
