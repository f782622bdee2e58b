#pragma once

#include <cstdint>

#include "threads/threads.h"

namespace qlapack {

/// How reflectors are applied to lines, from the smallest problems on.
enum class PanelWay {
  Loops,     ///< reflector by reflector, by plain loops
  ByRows,    ///< few lines, or long ones: each thread has a part of them all
  OnePanel,  ///< all reflectors at once, by the calling thread
  ByBlocks,  ///< panel after panel, while threads share the lines
};

struct PanelPlan {
  int threads;
  int width;  ///< of panels of reflectors
  int slots;  ///< by blocks, how many of them may be ready at once
  PanelWay way = PanelWay::ByBlocks;
};

/// The best plan for lines of the given length. Where Q is formed, these are its own; where it is
/// applied, they may be columns or rows.
template <class T>
PanelPlan PlanPanels(int length, int lines, int reflectors, ThreadBudget budget,
                     bool areRows = false);

}  // namespace qlapack
