#pragma once

#include <cstdint>

#include "threads/threads.h"

namespace qlapack {

/// How reflectors are applied to many lines: by how many threads, and in panels of which width.
struct PanelPlan {
  int threads;
  int width;
};

/// The best plan for lines of the given length, columns or rows.
template <class T>
PanelPlan PlanPanels(int length, int lines, int reflectors, ThreadBudget budget);

}  // namespace qlapack
