// The options of BLAS and LAPACK as types, for calls inside the library.
#pragma once

#include <string_view>
#include <type_traits>

#include "frame/element.h"

namespace qlapack {

enum class Triangle : char { Upper = 'U', Lower = 'L' };
enum class Side : char { Left = 'L', Right = 'R' };
enum class Diagonal : char { Unit = 'U', NonUnit = 'N' };
enum class Op : char { None = 'N', Transpose = 'T', ConjTranspose = 'C' };

/// CBLAS codes: how a matrix is stored, and what is taken of it.
enum CblasLayoutCode { kRowMajor = 101, kColumnMajor = 102 };
enum CblasTransCode { kNoTrans = 111, kTrans = 112, kConjTrans = 113, kConjNoTrans = 114 };

/// As CBLAS passes a scalar: complex ones by pointer.
template <class T>
using CblasScalar = std::conditional_t<kIsComplex<T>, const T*, T>;

template <class T>
const T* AddressOf(const CblasScalar<T>& scalar) {
  if constexpr (kIsComplex<T>) {
    return scalar;
  } else {
    return &scalar;
  }
}

/// Whether a caller's option is one of these capital letters, in either case.
constexpr bool IsOneOf(const char* option, std::string_view letters) {
  constexpr int kCaseBit = 'a' ^ 'A';
  for (const char letter : letters) {
    if ((*option & ~kCaseBit) == letter) return true;
  }
  return false;
}

/// Where the transpose of a triangle lies.
constexpr Triangle Opposite(Triangle triangle) {
  return triangle == Triangle::Upper ? Triangle::Lower : Triangle::Upper;
}

/// The triangle that a checked option names.
inline Triangle TriangleOf(const char* uplo) {
  return IsOneOf(uplo, "U") ? Triangle::Upper : Triangle::Lower;
}

/// The operation that a checked option names.
inline Op OpOf(const char* trans) {
  return IsOneOf(trans, "N") ? Op::None : IsOneOf(trans, "T") ? Op::Transpose : Op::ConjTranspose;
}

constexpr CblasTransCode TransCodeOf(Op op) {
  return op == Op::None ? kNoTrans : op == Op::Transpose ? kTrans : kConjTrans;
}

/// The conjugate transpose, under the letter that every BLAS routine takes for the type.
template <class T>
inline constexpr Op kAdjoint = kIsComplex<T> ? Op::ConjTranspose : Op::Transpose;

}  // namespace qlapack
