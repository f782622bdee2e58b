#pragma once

#include "householder/block_reflector.h"

namespace qlapack {

/// Factors a matrix by block columns on several threads: A = Q R, or Q L with backward reflectors.
/// A row factorization is that of the adjoint view. Returns false, with nothing done, when memory
/// is short.
template <class T>
bool QrfThreaded(const View<T>& a, bool isBackward, T* tau, int threads);

}  // namespace qlapack
