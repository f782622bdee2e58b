// Q for lines that are long or few: each thread has rows of its own, where they are stored.
#pragma once

#include "lapack/orthogonal/panel_tuning.h"
#include "tiles/view.h"

namespace qlapack {

/// C := op(H) C, with the reflectors stored as columns. Returns false, with nothing done,
/// when memory is short.
template <class T>
bool ApplyByRows(Op op, const Operand<T>& reflectors, bool isBackward, const T* tau,
                 const View<T>& c, const PanelPlan& plan);

/// Q takes the place of its reflectors, which are the first columns, or backward the last ones.
template <class T>
bool FormByRows(const View<T>& q, int reflectors, bool isBackward, const T* tau,
                const PanelPlan& plan);

/// The columns of Q that take the place of a panel of reflectors, some of which hold NaN; so many
/// come before it. Products spread a NaN over all of a panel, though it belongs to the reflector's
/// own column and to those behind: so this is done by narrower panels, and in the end one by one.
template <class T>
void FormBesideNaN(const View<T>& q, int before, int reflectors, bool isBackward, const T* tau);

}  // namespace qlapack
