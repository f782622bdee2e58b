// Products of reflectors, H = H(1) H(2) ..., from what a factorization leaves, applied to many
// lines: the columns of a block, or from the right its rows.
#pragma once

#include <cstdint>
#include <optional>

#include "tiles/view.h"

namespace qlapack {

/// H or H^H, made ready once, to be applied to many blocks, by many threads at a time.
///
/// The reflectors are taken in groups, I - V T V^H. Some lines at a time pass by all groups, in the
/// form that the processor's vectors like best.
template <class T>
class ReflectorProduct {
 public:
  /// The reflectors of a group: V has eight columns of real numbers.
  static constexpr int kGroup = 8 * sizeof(Real<T>) / sizeof(T);

  /// The elements that the product of k reflectors takes, and those that each call works with.
  static std::int64_t Room(int rows, int k);
  static std::int64_t WorkSize(int rows);

  /// `stored` holds the reflectors as columns: for a row factorization, it is the adjoint view of
  /// A. Backward, their unit elements stand at the far end, and the order is H = ... H(2) H(1).
  /// `isForAdjoints` tells that the blocks will be adjoint views, as where H is applied from the
  /// right: C H is (H^H C^H)^H. `room` is aligned to whole vectors, as `work` is below.
  ReflectorProduct(Op op, const Operand<T>& stored, bool isBackward, const T* tau,
                   bool isForAdjoints, T* room);

  /// C := op(H) C.
  void Apply(const View<T>& c, T* work) const;

  /// Q := H times the columns unit, unit + 1, ... of the identity, for a product made with
  /// Op::None. Q may be where the reflectors were stored.
  void Form(int unit, const View<T>& q, T* work) const;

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

  int Groups() const { return (reflectors_ + kGroup - 1) / kGroup; }
  Group GroupAt(int p) const;
  void MakeReady(int p, const View<const T>& stored, const T* tau, bool isForAdjoints) const;

  template <int Vectors>
  void ApplyGroup(const Group& group, T* lines) const;
  template <int Vectors>
  void PassStrips(std::optional<int> unit, const View<T>& c, T* work) const;
  void PassLines(std::optional<int> unit, const View<T>& c, T* work) const;

  const Op op_;
  const int rows_;
  const int reflectors_;
  const bool isBackward_;
  T* const room_;
};

}  // namespace qlapack
