// Products of reflectors, H = H(1) H(2) ..., from what a factorization leaves, applied to many
// lines: the columns of a block, or from the right its rows.
#pragma once

#include <cstdint>
#include <optional>

#include "threads/threads.h"
#include "tiles/view.h"

namespace qlapack {

/// H or H^H for all reflectors of a factorization. They are taken in groups, I - V T V^H, of which
/// the first has the longest ones: for a backward factorization, those in the last columns. Groups
/// are made ready once, to be applied to many blocks, by many threads at a time.
///
/// Some lines at a time pass by all groups, in the form that the processor's vectors like best.
template <class T>
class ReflectorProduct {
 public:
  /// The reflectors of a group: V has eight columns of real numbers.
  static constexpr int kGroup = 8 * sizeof(Real<T>) / sizeof(T);
  static int GroupsOf(int reflectors) { return (reflectors + kGroup - 1) / kGroup; }

  /// The elements that so many ready groups take, and those that each call works with.
  static std::int64_t Room(int rows, int groups);
  static std::int64_t WorkSize(int rows);

  /// `stored` holds the reflectors as columns: for a row factorization, it is the adjoint view of
  /// A. Backward, their unit elements stand at the far end, and the order is H = ... H(2) H(1).
  /// `isForAdjoints` tells that the blocks will be adjoint views, as where H is applied from the
  /// right: C H is (H^H C^H)^H. So many groups are ready at once: group p takes the place of group
  /// p - ready. `room` is aligned to whole vectors, as `work` is below.
  ReflectorProduct(Op op, const Operand<T>& stored, bool isBackward, const T* tau,
                   bool isForAdjoints, int ready, T* room)
      : op_(op),
        stored_(stored),
        isBackward_(isBackward),
        tau_(tau),
        isForAdjoints_(isForAdjoints),
        ready_(ready),
        room_(room) {}

  void MakeReady(Range groups) const;
  bool AreFinite(Range groups) const;

  /// C := op(H) C with the reflectors of these groups.
  void Apply(Range groups, const View<T>& c, T* work) const;

  /// Q := H times the columns unit, unit + 1, ... of the identity, likewise, for a product made
  /// with Op::None. Q may be where the reflectors were stored.
  void Form(Range groups, int unit, const View<T>& q, T* work) const;

 private:
  struct Group {
    int count;  ///< of reflectors
    int firstRow;
    int rows;
    T* couplings;  ///< V^H V, row by row
    T* factors;    ///< -tau
    T* v;          ///< row by row

    /// Whether some of these columns of the identity have elements in the group's rows.
    bool Changes(int unit, int count) const {
      return unit + count > firstRow && unit < firstRow + rows;
    }
  };

  Group GroupAt(int p) const;
  void MakeReady(int p) const;

  /// Of the strip's rows, `top` is the first one.
  template <class Strip>
  void ApplyGroup(const Group& group, int top, bool isLast, Strip& strip) const;
  template <int Count, class Strip>
  void ApplyColumns(const Group& group, int top, bool isLast, Strip& strip) const;
  template <int Vectors>
  void PassStrips(Range groups, std::optional<int> unit, const View<T>& c, T* work) const;
  void PassLines(Range groups, std::optional<int> unit, const View<T>& c, T* work) const;

  const Op op_;
  const View<const T> stored_;
  const bool isBackward_;
  const T* const tau_;
  const bool isForAdjoints_;
  const int ready_;
  T* const room_;
};

}  // namespace qlapack
