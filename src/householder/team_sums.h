#pragma once

#include <algorithm>
#include <cstdint>

#include "threads/team.h"

namespace qlapack {

/// Sums to which each member of a team adds a part. The parts are added up in order of rank, by
/// everyone: so all see the same bits, whenever they come.
///
///     part = sums.MyPart();  ...  total = sums.AddUp(count);
template <class T>
class TeamSums {
 public:
  /// For sums of up to `size` elements, to which the first `contributors` members add.
  TeamSums(const Team& team, int contributors, std::int64_t size, T* room)
      : team_(team), contributors_(contributors), size_(size), room_(room) {}

  static std::int64_t Room(std::int64_t size, int members) { return 3 * size * members; }

  int Members() const { return team_.members; }

  T* MyPart() const { return PartOf(team_.rank); }

  /// Returns the totals, and begins the next sum. They stay until then.
  T* AddUp(std::int64_t count) {
    if (team_.members == 1) {
      T* const part = MyPart();
      round_ ^= 1;
      return part;
    }
    team_.Wait();
    T* const total = room_ + (3 * team_.rank + 2) * size_;
    std::copy_n(PartOf(0), count, total);
    for (int member = 1; member < contributors_; ++member) {
      const T* const part = PartOf(member);
      for (std::int64_t i = 0; i < count; ++i) total[i] += part[i];
    }
    round_ ^= 1;
    return total;
  }

 private:
  // Parts of neighbouring sums have places of their own: a member may be one sum ahead.
  T* PartOf(int member) const { return room_ + (3 * member + round_) * size_; }

  const Team team_;
  const int contributors_;
  const std::int64_t size_;
  T* const room_;
  int round_ = 0;
};

}  // namespace qlapack
