/*
 * The last member to arrive measures how long the later half took, and adds that to a sum shared
 * by all regions, which restarts after a second.
 */
#include "threads/region_end.h"

#include <algorithm>

#include "threads/standing_team.h"

namespace qlapack {

void RegionEnd::Reach(const LostTime& lost) {
  constexpr double kLate = 1e-3;            // s
  constexpr double kMostInASecond = 30e-3;  // Now and then some are late on any machine.
  const int all = omp_get_num_threads();
  const int members = ++members_;
  if (members == all / 2) half_ = omp_get_wtime();
  if (members < all) return;
  const double now = omp_get_wtime();
  if (now - half_ < kLate) return;

  static std::atomic<double> secondBegan = 0, sum = 0;
  if (now - secondBegan > 1) {
    secondBegan = now;
    sum = 0;
  }
  // The smaller one counts: 5 ms late with 2 ms lost adds 2 ms, so uneven work alone adds little.
  if ((sum += std::min(now - half_, lost.Until(now))) > kMostInASecond) {
    StandingTeam::StartForSomeTime(all);
  }
}

}  // namespace qlapack
