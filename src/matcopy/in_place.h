#pragma once

#include <cstddef>
#include <cstdint>

#include "matcopy/out_of_place.h"
#include "threads/crew.h"

namespace qlapack {

/// AB := alpha op(AB), for a rows x cols matrix that is read with lda; the result is written with
/// ldb.
template <class T>
void CopyInPlace(CopyMode mode, std::int64_t rows, std::int64_t cols, T alpha, T* ab,
                 std::ptrdiff_t lda, std::ptrdiff_t ldb, const Crew& crew);

}  // namespace qlapack
