// A team: some threads of an open parallel region that share one piece of work. Each member calls
// the same function with the same arguments, apart from its own rank.
#pragma once

#include <algorithm>
#include <cstdint>

#include "service/service.h"
#include "threads/threads.h"
#include "threads/timeline.h"

namespace qlapack {

/// The team as one of its members sees it.
struct Team {
  TeamBarrierArea* barrier;  ///< readied for all members; a team of one needs none
  int members;
  int rank;  ///< of the calling thread: 0, ..., members - 1

  bool IsLeader() const { return rank == 0; }

  /// Returns once every member has called it.
  void Wait() const {
    if (members == 1) return;
    OwnCore::Leave();
    const Activity waiting(activity::kWaiting);
    BarrierWait(barrier, rank);
  }
};

/// The team of a thread that works alone.
inline constexpr Team kAlone = {nullptr, 1, 0};

/// The part of 0, ..., length - 1 that one of `members` takes. All parts but the last are whole
/// units, which keeps the tiles of the matrix product full.
inline Range TeamSliceRule(std::int64_t length, std::int64_t unit, int members, int rank) {
  const std::int64_t chunk = std::max(length / members / unit, std::int64_t{1}) * unit;
  const std::int64_t extra = std::max((length - members * chunk) / unit, std::int64_t{0});
  const auto begin = [&](int r) {
    return std::min(r * chunk + std::min<std::int64_t>(r, extra) * unit, length);
  };
  return {begin(rank), rank == members - 1 ? length : begin(rank + 1)};
}

/// The part of a member of `team`, where no more members work than there are units.
inline Range TeamSlice(std::int64_t length, std::int64_t unit, const Team& team) {
  const std::int64_t units = (length + unit - 1) / unit;
  const int working = std::min<std::int64_t>(units, team.members);
  if (team.rank >= working) return {length, length};
  return TeamSliceRule(length, unit, working, team.rank);
}

}  // namespace qlapack
