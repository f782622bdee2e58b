#pragma once

#include <cstdint>

#include "threads/threads.h"

namespace qlapack {

/// How reflectors are applied to lines.
struct PanelPlan {
  int threads;
  int width;    ///< of panels of reflectors
  int slots;    ///< how many of them may be ready at once
  bool isTall;  ///< the lines are few and so long that each thread takes a part of them all
};

/// The best plan for lines of the given length, columns or rows.
template <class T>
PanelPlan PlanPanels(int length, int lines, int reflectors, ThreadBudget budget);

}  // namespace qlapack
