#pragma once

#include "lapack/lu/getrf_tuning.h"
#include "lapack/lu/lu_panel.h"

namespace qlapack {

/// Factors a matrix by block columns on several threads. It has to be wider than a block column.
/// Returns INFO.
template <class T>
int FactorLuByBlocks(const LuPanel<T>& matrix, const GetrfPlan& plan);

}  // namespace qlapack
