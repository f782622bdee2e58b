// Wide panels of reflectors, for lines that outgrow the caches.
#pragma once

#include <algorithm>
#include <cstdint>

#include "frame/element.h"
#include "threads/threads.h"
#include "tiles/view.h"

namespace qlapack {

/// H = I - V T V^H for each panel, where V is a unit triangle L and a block B beside it:
///
///     Y = T (L^H C1 + B^H C2)
///     C1 = C1 - L Y
///     C2 = C2 - B Y
///
/// So lines come from memory three times for all of a panel, where ReflectorProduct has them pass
/// by each of its groups. The factors are packed once for all lines.
template <class T>
class WidePanels {
 public:
  static constexpr int kWidth = 192;

  /// Whether this is the fastest way for lines of a given length.
  static bool AreFor(std::int64_t length) { return length * sizeof(Real<T>) >= 64000; }

  /// How many panels should be ready at once, `most` being best for speed. Each takes twice the
  /// memory that its reflectors have in the matrix: together they take half as much as all of
  /// these, if there are enough.
  static int Slots(int reflectors, int most) {
    return std::clamp(reflectors / kWidth / 4, 2, most);
  }
  static bool AreWorthTheirRoom(int reflectors) { return reflectors >= 8 * kWidth; }

  /// The arguments are as for ReflectorPanels.
  static std::int64_t Room(int rows, int width, int slots, int threads);
  WidePanels(Op op, const Operand<T>& stored, bool isBackward, const T* tau, bool isForAdjoints,
             int width, int slots, int threads, T* room);

  void MakeReady(int panel) const;
  bool IsFinite(int panel) const;
  void Apply(Range panels, const View<T>& c, int thread) const;
  void Form(int panel, int unit, const View<T>& q, int thread) const;

 private:
  struct Panel {
    Triangle triangleOfL;    ///< T is the other one
    int firstOfL, firstOfB;  ///< rows
    View<T> l, t;
    View<T> b;  ///< packed
    View<T> adjointOfB;

    View<T> RowsOfL(const View<T>& c) const { return c.Block(firstOfL, 0, l.rows, c.columns); }
    View<T> RowsOfB(const View<T>& c) const { return c.Block(firstOfB, 0, b.rows, c.columns); }
  };

  static std::int64_t RoomOfPanel(int rows, int width);
  Panel At(int p) const;
  /// The number of its first column.
  int ColumnOf(int p) const {
    return isBackward_ ? std::max(0, stored_.columns - (p + 1) * width_) : p * width_;
  }
  static void Subtract(const Panel& panel, const View<T>& y, const View<T>& c);

  const Op op_;
  const View<const T> stored_;
  const bool isBackward_;
  const T* const tau_;
  const bool isForAdjoints_;
  const int width_;
  const int slots_;
  T* const work_;  ///< of all threads
  T* const room_;  ///< of all slots
};

}  // namespace qlapack
