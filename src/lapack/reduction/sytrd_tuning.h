#pragma once

#include <cstdint>

#include "lapack/reduction/sytrd_team.h"

namespace qlapack {

/// The settings that measured best, for one order and number of threads.
struct SytrdSetting {
  int panelWidth;
  int threads;
};

/// The setting for matrices of order n with up to `threads` threads.
template <class T>
SytrdSetting SytrdTune(int n, int threads);

/// How a team of up to `threads` threads reduces a matrix of order n.
SytrdPlan PlanSytrd(int n, int threads);

/// Up to this order the reference routine is faster.
template <class T>
int LargestReferenceOrder();

/// The elements that ?SYTRD asks for as its workspace.
template <class T>
std::int64_t SytrdWorkspace(int n, int threads);

}  // namespace qlapack
