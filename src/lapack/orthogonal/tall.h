// Q of matrices much higher than wide: each thread has rows of its own, where they are stored.
#pragma once

#include "tiles/view.h"

namespace qlapack {

/// C := op(H) C, with the reflectors stored as columns. Returns false, with nothing done, when
/// memory is short.
template <class T>
bool ApplyByRows(Op op, const Operand<T>& reflectors, bool isBackward, const T* tau,
                 const View<T>& c, int threads);

/// The same for Q, which takes the place of the reflectors.
template <class T>
bool FormByRows(const View<T>& q, bool isBackward, const T* tau, int threads);

}  // namespace qlapack
