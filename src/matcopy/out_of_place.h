#pragma once

#include <cstddef>

#include "matcopy/columns.h"

namespace qlapack {

/// What a copy takes of its source.
struct CopyMode {
  bool isTransposed;
  bool isConjugated;
};

/// B := alpha op(A). The result doesn't depend on who works. The members of a running team return
/// each when its own share is done.
template <class T>
void CopyOutOfPlace(CopyMode mode, const CopySource<T>& a, T alpha, T* b, std::ptrdiff_t ldb,
                    const Crew& crew);

}  // namespace qlapack
