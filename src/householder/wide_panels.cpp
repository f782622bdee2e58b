/*
 * Applies reflectors panel by panel as I - V T V^H, with V split into a k by k triangle L, which
 * holds the unit elements, and the other rows B. MakeReady copies L and B and computes T in the
 * panel's slot; Apply and Form work from these copies, so it has to come first, and the slot must
 * not have been taken by another panel since. Slots are shared by all threads, while each thread
 * multiplies in its own piece at the front of the room.
 */
#include "householder/wide_panels.h"

#include "frame/units.h"
#include "householder/block_reflector.h"

namespace qlapack {
namespace {

/// So many lines pass by together.
constexpr int kLines = 256;

// Apply keeps two blocks here, V^H C and T V^H C, each of up to `width` rows and kLines columns.
// Form puts k * k elements in the same place, which fit as long as width is at most 2 * kLines.
std::int64_t WorkOfThread(int width) { return std::int64_t{2} * width * kLines; }

/// An odd number of cache lines, for neighbouring columns to find room in the cache.
template <class T>
std::int64_t LeadingDimension(int rows) {
  return RoundUpToOdd(rows, 64 / sizeof(T));
}

/// Puts columns of the identity there, from number `first` on.
template <class T>
void BecomeIdentity(const View<T>& q, int first) {
  const View<T> stored = q.isAdjoint ? q.Adjoint() : q;
  for (std::int64_t j = 0; j < stored.columns; ++j) {
    std::fill_n(stored.data + j * stored.ld, stored.rows, T(0));
  }
  for (int j = 0; j < q.columns; ++j) *q.Block(first + j, j, 1, 1).data = 1;
}

/// C := alpha A B + beta C, where only that triangle of A isn't zero. By parts, most of the zeros
/// are left out.
template <class T>
void MultiplyTriangle(Triangle triangle, std::type_identity_t<T> alpha, const View<T>& a,
                      const View<T>& b, std::type_identity_t<T> beta, const View<T>& c) {
  // For a lower triangle of 128 rows, the first part takes 64 columns and the second all 128.
  // Zeros within a part are still multiplied, so they have to be stored as such. C must not
  // overlap B: later parts of a lower triangle read rows of B that belong to earlier ones.
  constexpr int kPart = 64;
  for (int i = 0; i < a.rows; i += kPart) {
    const int rows = std::min(kPart, a.rows - i);
    const int begin = triangle == Triangle::Upper ? i : 0;
    const int count = (triangle == Triangle::Upper ? a.rows : i + rows) - begin;
    Multiply(alpha, a.Block(i, begin, rows, count), b.Block(begin, 0, count, b.columns), beta,
             c.Block(i, 0, rows, c.columns));
  }
}

}  // namespace

template <class T>
std::int64_t WidePanels<T>::RoomOfPanel(int rows, int width) {
  // L and T take width * width each, B and its padded adjoint at most `rows` times their widths.
  // Later panels are shorter and leave some of it unused.
  return std::int64_t{2} * width * width + rows * (width + LeadingDimension<T>(width));
}

template <class T>
std::int64_t WidePanels<T>::Room(int rows, int width, int slots, int threads) {
  return threads * WorkOfThread(width) + slots * RoomOfPanel(rows, width);
}

template <class T>
WidePanels<T>::WidePanels(Op op, const Operand<T>& stored, bool isBackward, const T* tau,
                          bool isForAdjoints, int width, int slots, int threads, T* room)
    : op_(op),
      stored_(stored),
      isBackward_(isBackward),
      tau_(tau),
      isForAdjoints_(isForAdjoints),
      width_(width),
      slots_(slots),
      work_(room),
      room_(room + threads * WorkOfThread(width)) {}

template <class T>
typename WidePanels<T>::Panel WidePanels<T>::At(int p) const {
  // With 1000 rows, width 128 and p = 1, a full panel has 744 other rows. Forward, L begins at row
  // 128 and B at row 256; backward, B takes rows 0 to 743 and L begins at row 744.
  const int before = p * width_;
  const int k = std::min(width_, stored_.columns - before);
  const int others = stored_.rows - before - k;
  T* const l = room_ + p % slots_ * RoomOfPanel(stored_.rows, width_);
  T* const t = l + k * k;
  T* const b = t + k * k;
  const int ld = LeadingDimension<T>(k);
  return {.triangleOfL = isBackward_ ? Triangle::Upper : Triangle::Lower,
          .firstOfL = isBackward_ ? others : before,
          .firstOfB = isBackward_ ? 0 : before + k,
          .l = {l, k, k, k},
          .t = {t, k, k, k},
          .b = {b, others, k, stored_.ld, stored_.isAdjoint, isForAdjoints_ ? kPackedB : kPackedA},
          .adjointOfB = {b + std::int64_t{others} * k, k, others, ld}};
}

template <class T>
void WidePanels<T>::MakeReady(int p) const {
  const Panel panel = At(p);
  const int column = ColumnOf(p), k = panel.t.rows;
  WriteOutReflectors<T>(stored_.Block(panel.firstOfL, column, k, k), isBackward_, panel.l.data);
  const Triangle triangle = isBackward_ ? Triangle::Lower : Triangle::Upper;
  // T first collects V^H V: this product overwrites what an earlier panel left in the slot, and
  // that of B is added to it. FormT can only follow when both are in.
  MultiplyToTriangle(triangle, 1, panel.l.Adjoint(), panel.l, 0, panel.t);
  if (panel.b.rows > 0) {
    const View<const T> b = stored_.Block(panel.firstOfB, column, panel.b.rows, k);
    const View<T> goal = {nullptr, 0, 0, 1, isForAdjoints_};  // whatever its size
    PackLeftFactor(b, goal, panel.b.data);
    Copy(b.Adjoint(), panel.adjointOfB);
    MultiplyToTriangle(triangle, 1, panel.adjointOfB, b, 1, panel.t);
  }
  FormT(tau_ + column, isBackward_, panel.t);
}

template <class T>
bool WidePanels<T>::IsFinite(int p) const {
  const View<T> t = At(p).t;
  // The one full row of T: the first of an upper triangle, the last of a lower one.
  const T* const longest = t.data + (isBackward_ ? t.rows - 1 : 0);
  return AreFinite(t.rows, tau_ + ColumnOf(p), longest, t.ld);
}

/// C := C - V Y
template <class T>
void WidePanels<T>::Subtract(const Panel& panel, const View<T>& y, const View<T>& c) {
  MultiplyTriangle(panel.triangleOfL, -1, panel.l, y, 1, panel.RowsOfL(c));
  if (panel.b.rows > 0) SubtractProduct(panel.b, y, panel.RowsOfB(c));
}

template <class T>
void WidePanels<T>::Apply(Range panels, const View<T>& c, int thread) const {
  T* const work = work_ + thread * WorkOfThread(width_);
  const int parts = (c.columns + kLines - 1) / kLines;
  for (int part = 0; part < parts; ++part) {
    const Range mine = Share(c.columns, parts, part);
    const int columns = mine.Count();
    const View<T> lines = c.Block(0, mine.begin, c.rows, columns);
    for (int turn = 0; turn < panels.Count(); ++turn) {
      // H(0) H(1) C needs the last panel first; for the adjoint, the order turns round and T^H
      // takes the place of T.
      const Panel panel = At(op_ == Op::None ? panels.end - 1 - turn : panels.begin + turn);
      const int k = panel.t.rows;
      const View<T> products = {work, k, columns, k}, y = {work + k * columns, k, columns, k};
      // V^H C in two steps: the part of L overwrites the products, then that of B is added.
      MultiplyTriangle(Opposite(panel.triangleOfL), 1, panel.l.Adjoint(), panel.RowsOfL(lines), 0,
                       products);
      if (panel.b.rows > 0) Multiply(1, panel.adjointOfB, panel.RowsOfB(lines), 1, products);
      op_ == Op::None ? MultiplyTriangle(Opposite(panel.triangleOfL), 1, panel.t, products, 0, y)
                      : MultiplyTriangle(panel.triangleOfL, 1, panel.t.Adjoint(), products, 0, y);
      Subtract(panel, y, lines);
    }
  }
}

template <class T>
void WidePanels<T>::Form(int p, int unit, const View<T>& q, int thread) const {
  BecomeIdentity(q, unit);
  const Panel panel = At(p);
  const int k = panel.t.rows;
  // Where the ones of Q fall exactly on the rows of L, V^H Q is just L^H, and a whole
  // multiplication is saved. T is taken as it is, so this holds for Op::None.
  if (unit != panel.firstOfL || q.columns != k) return Apply({p, p + 1}, q, thread);
  const View<T> y = {work_ + thread * WorkOfThread(width_), k, k, k};
  Multiply(1, panel.t, panel.l.Adjoint(), 0, y);  // the columns of the identity have no others
  Subtract(panel, y, q);
}

#define QLAPACK_DEFINE(letter, T) template class WidePanels<T>;
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
