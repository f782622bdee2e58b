#pragma once

#include "lapack/orthogonal/panel_tuning.h"
#include "tiles/view.h"

namespace qlapack {

/// Puts Q in the place of the reflectors that ?GEQRF left. Both return false, with nothing done,
/// when memory is short.
template <class T>
bool FormQ(const View<T>& reflectors, const T* tau, const PanelPlan& plan);

/// C := Q C.
template <class T>
bool ApplyQ(const View<const T>& reflectors, const T* tau, const View<T>& c, const PanelPlan& plan);

}  // namespace qlapack
