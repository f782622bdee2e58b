#include "householder/panel.h"

#include <new>

#include "frame/units.h"
#include "householder/panel_share.h"
#include "threads/team.h"

namespace qlapack {
namespace {

/// The most numbers that a share adds to a sum.
template <class T>
std::int64_t SizeOfPart(int columns) {
  return std::max<std::int64_t>(kSums<T>, RoundUp(columns, kElements<T>));
}

/// A share's state, and the work memory behind it.
constexpr int kAlignment = 64;
template <class T>
std::int64_t RoomOfShare(std::int64_t rows, int columns) {
  return sizeof(PanelShare<T>) / sizeof(T) +
         RoundUp(PanelShare<T>::Room(rows, columns), kAlignment / sizeof(T));
}

}  // namespace

template <class T>
std::int64_t SharedPanel<T>::Room(std::int64_t rows, int columns, int shares) {
  return kAlignment / sizeof(T) +
         shares * (RoomOfShare<T>(rows, columns) + 3 * SizeOfPart<T>(columns));
}

template <class T>
SharedPanel<T>::SharedPanel(int shares, std::int64_t rows, int columns, int reflectors, T* tau,
                            T* t, T* marks, T* room)
    : shares_(shares),
      rows_(rows),
      columns_(columns),
      reflectors_(reflectors),
      tau_(tau),
      t_(t),
      marks_(marks),
      room_(room + -reinterpret_cast<std::uintptr_t>(room) % kAlignment / sizeof(T)) {}

template <class T>
void SharedPanel<T>::Begin(int share, const View<T>& rows, std::int64_t first) const {
  T* const room = reinterpret_cast<T*>(&At(share) + 1);
  const View<T> a = {rows.data - first, rows.rows, rows.columns, rows.ld};
  new (&At(share)) PanelShare<T>(a, {first, first + rows.rows}, rows_, share == 0, room);
  for (int j = 0; j < columns_; ++j) Part(share, round_)[j] = At(share).LargestPart(j);
  if (share == 0) std::fill_n(marks_, 2 * columns_, T(0));
}

template <class T>
template <class Steps>
void SharedPanel<T>::FactorBySteps(Steps&& next) {
  const Activity factoring(activity::kPanel);
  round_ ^= 1;
  Together(next, [&](int share) {
    EqualizeColumns(share);
    BeginLeaf(share, 0, IsFactoredAtOnce(0));
  });
  for (int first = 0; first < reflectors_; first += Leaf<T>::kWidth) {
    FactorLeaf(next, first);
    ApplyToRight(next, first);
  }
  Together(next, [&](int share) { At(share).Finish(columns_, reflectors_); });
}

template <class T>
void SharedPanel<T>::Factor(SharedSteps::Member& next) {
  FactorBySteps(next);
}

/// Calls work(share) for all shares.
template <class T>
template <class Steps, class Work>
void SharedPanel<T>::Together(Steps& next, const Work& work) {
  next([&](int share) {
    if (share < shares_) work(share);
  });
  round_ ^= 1;
}

/// Makes the products that all reflectors follow from, or only the first one.
template <class T>
void SharedPanel<T>::BeginLeaf(int share, int first, bool isAtOnce) const {
  if (first >= reflectors_) return;
  PanelShare<T>& its = At(share);
  const int count = WidthOfLeaf(first);
  its.BeginLeaf(first + count < columns_ || t_ != nullptr);
  if (isAtOnce) {
    its.MultiplyLeaf(first, count, Part(share, round_));
  } else {
    its.Pass(first, count, 0, Part(share, round_));
  }
}

/// At once, or column by column: then one pass over all of them applies a reflector and gives what
/// the next one follows from.
template <class T>
template <class Steps>
void SharedPanel<T>::FactorLeaf(Steps& next, int first) {
  if (IsFactoredAtOnce(first)) {
    Together(next, [&](int share) { PassAtOnce(share, first); });
    if (MarkOfLeaf(first) == T(0)) return;
  }
  for (int i = 1; i <= WidthOfLeaf(first); ++i) {
    const auto pass = [&](int share) { PassOverLeaf(share, first, i); };
    Together(next, pass);
    if (marks_[first + i - 1] != T(0)) Together(next, pass);
  }
}

template <class T>
void SharedPanel<T>::PassAtOnce(int share, int first) const {
  PanelShare<T>& its = At(share);
  const int count = WidthOfLeaf(first);
  T tau[Leaf<T>::kWidth];
  if (its.ReflectLeaf(first, count, Totals(share, PanelShare<T>::kLeafSums), tau)) {
    if (share == 0) std::copy_n(tau, count, tau_ + first);
    FinishLeaf(share, first);
  } else {
    if (share == 0) MarkOfLeaf(first) = 1;
    BeginLeaf(share, first, false);
  }
}

/// Applies the reflector of column i - 1, and prepares that of column i.
template <class T>
[[gnu::flatten]] void SharedPanel<T>::PassOverLeaf(int share, int first, int i) const {
  PanelShare<T>& its = At(share);
  const int count = WidthOfLeaf(first);
  T tau;
  const bool isMade =
      its.MakeReflector(first, count, i - 1, Totals(share, PanelShare<T>::kMessage), tau);
  if (!isMade) {
    if (share == 0) marks_[first + i - 1] = 1;
    return its.Pass(first, count, i - 1, Part(share, round_));
  }
  if (share == 0) tau_[first + i - 1] = tau;
  if (i < count) return its.Pass(first, count, i, Part(share, round_));
  its.FinishLeaf(first, count);
  FinishLeaf(share, first);
}

/// Multiplies V with the columns behind it.
template <class T>
void SharedPanel<T>::FinishLeaf(int share, int first) const {
  PanelShare<T>& its = At(share);
  const int count = WidthOfLeaf(first), end = first + count;
  if (end < columns_) its.Multiply(first, count, ColumnsFrom(end), Part(share, round_));
  for (int j = 0; j < count && share == 0 && t_ != nullptr; ++j) {
    std::copy_n(its.ColumnOfT(j), count, t_ + first + (first + j) * std::int64_t{reflectors_});
  }
}

/// C := C - V T^H V^H C for the columns C behind the leaf, whose first products are made.
template <class T>
template <class Steps>
void SharedPanel<T>::ApplyToRight(Steps& next, int first) {
  const int count = WidthOfLeaf(first), end = first + count;
  for (int j = end; j < columns_; j += kColumnsAtOnce) {
    if (j > end) {
      Together(next, [&](int share) {
        At(share).Multiply(first, count, ColumnsFrom(j), Part(share, round_));
      });
    }
    Together(next, [&](int share) {
      const Range columns = ColumnsFrom(j);
      const T* const w = Totals(share, columns.Count() * Leaf<T>::kRoom);
      At(share).Subtract(first, count, columns, w);
      if (columns.end == columns_) BeginLeaf(share, end, IsFactoredAtOnce(end));
    });
  }
}

template <class T>
int SharedPanel<T>::WidthOfLeaf(int first) const {
  return std::min(Leaf<T>::kWidth, reflectors_ - first);
}

/// On few rows, fewer passes don't make up for what is done between them. They do so earlier where
/// threads wait for each other after each.
template <class T>
bool SharedPanel<T>::IsFactoredAtOnce(int first) const {
  const int many = shares_ == 1 ? 4096 / sizeof(T) : 128;
  return WidthOfLeaf(first) > 1 && rows_ - first >= many;
}

/// The next ones that a leaf is applied to.
template <class T>
Range SharedPanel<T>::ColumnsFrom(int j) const {
  return {j, std::min(j + kColumnsAtOnce, columns_)};
}

template <class T>
void SharedPanel<T>::EqualizeColumns(int share) const {
  for (int j = 0; j < columns_; ++j) {
    Real<T> size = 0;
    for (int i = 0; i < shares_; ++i) size = std::max(size, std::real(Part(i, round_ ^ 1)[j]));
    At(share).Equalize(j, columns_, size);
  }
}

template <class T>
PanelShare<T>& SharedPanel<T>::At(int share) const {
  return *std::launder(
      reinterpret_cast<PanelShare<T>*>(room_ + share * RoomOfShare<T>(rows_, columns_)));
}

/// Where a share writes its part of a sum. What it wrote in the last step has a place of its own.
template <class T>
T* SharedPanel<T>::Part(int share, int round) const {
  return room_ + shares_ * RoomOfShare<T>(rows_, columns_) +
         (3 * share + round) * SizeOfPart<T>(columns_);
}

/// The sums of the last step, in order of the shares: so all see the same bits.
template <class T>
const T* SharedPanel<T>::Totals(int share, int count) const {
  if (shares_ == 1) return Part(0, round_ ^ 1);
  T* const totals = Part(share, 2);
  std::copy_n(Part(0, round_ ^ 1), count, totals);
  for (int i = 1; i < shares_; ++i) {
    const T* const part = Part(i, round_ ^ 1);
    for (int l = 0; l < count; ++l) totals[l] += part[l];
  }
  return totals;
}

// ---- panels ------------------------------------------------------------------------------------

namespace {

/// R leaves the panel, where V has its unit diagonal and zeros above.
template <class T>
void MoveR(const QrPanel<T>& panel) {
  const std::int64_t n = panel.columns;
  for (std::int64_t j = 0; j < n; ++j) {
    T* const v = panel.v + j * panel.ldv;
    T* const r = panel.r + j * n;
    std::copy_n(v, j + 1, r);
    std::fill(r + j + 1, r + n, T(0));
    std::fill_n(v, j, T(0));
    v[j] = 1;
  }
}

/// Couples the parts of T on its diagonal, which belong to single leaves: T12 = -T1 V1^H V2 T2.
/// `products` is V^H V.
template <class T>
void CoupleLeaves(const View<T>& t, const View<T>& products, T* room) {
  if (t.rows <= Leaf<T>::kWidth) return;
  const int k = RoundUp(t.rows / 2, Leaf<T>::kWidth);
  const int others = t.rows - k;
  const View<T> t1 = t.Block(0, 0, k, k), t2 = t.Block(k, k, others, others);
  CoupleLeaves(t1, products.Block(0, 0, k, k), room);
  CoupleLeaves(t2, products.Block(k, k, others, others), room);
  const View<T> product = {room, k, others, k};
  Multiply(1, products.Block(0, k, k, others), t2, 0, product);
  Multiply(-1, t1, product, 0, t.Block(0, k, k, others));
}

}  // namespace

template <class T>
Range ShareOfRows(std::int64_t rows, int shares, int share) {
  return share < shares ? ShareInUnits(rows, 64 / sizeof(T), shares, share) : Range{rows, rows};
}

template <class T>
int SharesOfRows(std::int64_t rows, int columns, int most) {
  return std::clamp<std::int64_t>(rows / (columns + 64 / sizeof(T)), 1, most);
}

/// In one function, the compiler sees that there is only one share.
template <class T>
[[gnu::flatten]] void FactorColumns(const View<T>& a, int reflectors, T* tau, T* t, T* room) {
  SharedPanel<T> panel(1, a.rows, a.columns, reflectors, tau, t, room, room + 2 * a.columns);
  panel.Begin(0, a, 0);
  panel.FactorAlone();
}

template <class T>
std::int64_t QrPanelRoom(std::int64_t rows, int columns) {
  return 2 * columns * std::int64_t{columns} + columns + RoomAlone<T>(rows, columns);
}

template <class T>
void FactorWithT(const QrPanel<T>& panel, T* room) {
  const int n = panel.columns;
  const std::int64_t square = std::int64_t{n} * n;
  const View<T> v = {panel.v, panel.rows, n, panel.ldv}, t = {panel.t, n, n, n};
  const View<T> products = {room, n, n, n};
  T* const tau = room + 2 * square;
  std::fill_n(panel.t, square, T(0));
  FactorColumns(v, n, tau, panel.t, tau + n);
  MoveR(panel);
  MultiplyToTriangle(Triangle::Upper, 1, v.Adjoint(), v, 0, products);
  CoupleLeaves<T>(t, products, room + square);
}

#define QLAPACK_DEFINE(letter, T)                               \
  template int SharesOfRows<T>(std::int64_t, int, int);         \
  template Range ShareOfRows<T>(std::int64_t, int, int);        \
  template class SharedPanel<T>;                                \
  template void FactorColumns(const View<T>&, int, T*, T*, T*); \
  template std::int64_t QrPanelRoom<T>(std::int64_t, int);      \
  template void FactorWithT(const QrPanel<T>&, T*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
