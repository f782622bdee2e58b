#include "lapack/lu/lu_strip.h"

#include <array>
#include <cmath>
#include <limits>
#include <utility>

#include "lapack/lu/pivot.h"
#include "vectors/products.h"

namespace qlapack {
namespace {

/// Works from the left. Long columns come from far away, so a pass over them does all that can be
/// done before the next pivot is known, and writes no more than it has finished:
///
///     L(:,j-1) = A(:,j-1) / U(j-1,j-1)
///     A(:,j) = A(:,j) - L(:,0) U(0,j) - ... - L(:,j-1) U(j-1,j)
///     the largest element of A(:,j) is the next pivot
template <class T>
class Strip {
  using R = Real<T>;
  static constexpr int kEach = kElements<T>;
  static constexpr int kWidth = kStripWidth<T>;

 public:
  Strip(const LuPanel<T>& strip, Range mine, const Team& team, PivotCandidate<T>* candidates)
      : x_(strip.a),
        ldx_(strip.lda),
        width_(strip.columns),
        pivots_(strip.Pivots()),
        ipiv_(strip.ipiv),
        mine_(mine),
        team_(team),
        candidates_(candidates) {}

  int Run() {
    int info = 0;
    T scale = 1;
    for (int j = 0; j < pivots_; ++j) {
      const Largest largest = Pass(j, scale);
      IsAlone() ? ChooseAlone(j, largest) : ChooseTogether(j, largest);
      const T pivot = u_[j][j];
      if (pivot == T(0) && info == 0) info = j + 1;
      scale = DivideByTiny(j, pivot) ? T(1) : ReciprocalOfPivot(pivot, Abs1(pivot));
    }
    Pass(pivots_, scale);
    return info;
  }

 private:
  T* At(std::int64_t i, std::int64_t j) const { return x_ + i + j * ldx_; }
  bool IsAlone() const { return team_.members == 1; }
  bool IsMine(std::int64_t row) const { return mine_.begin <= row && row < mine_.end; }
  /// My first row below so many pivots.
  std::int64_t FirstBelow(int pivots) const { return std::max<std::int64_t>(pivots, mine_.begin); }

  // ---- passes over my rows

  /// The size of the largest element of a column, and some rows among which it is.
  struct Largest {
    R size = -1;
    Range rows = {0, 0};
  };

  /// Turns column known - 1 into one of L, and brings the next one up to date if that has a pivot.
  Largest Pass(int known, T scale) const {
    static constexpr auto kPasses = []<int... I>(std::integer_sequence<int, I...>) {
      return std::array{&Strip::Pass<I, true>..., &Strip::Pass<I + 1, false>...};
    }
    (std::make_integer_sequence<int, kWidth>());
    return (this->*kPasses[known < pivots_ ? known : kWidth + known - 1])(scale);
  }
  template <int Known, bool HasNext>
  Largest Pass(T scale) const {
    constexpr std::int64_t kRows = 512, kBytesAhead = 2048;
    constexpr int kNewest = HasNext ? Known : Known - 1;  // the column that is farthest away
    const std::int64_t ldx = ldx_;
    const Factor<T> scaling(scale);
    Factor<T> u[kWidth];
    if constexpr (HasNext) Unroll<Known>([&](auto k) { u[k] = Factor<T>(u_[k][Known]); });
    Wide<R> sizes;
    const auto workOn = [&](T * x, auto load, auto store) __attribute__((always_inline)) {
      Wide<R> l;
      if constexpr (Known > 0) {
        T* const column = x + (Known - 1) * ldx;
        l = Addend<T>(load(column)).Times(scaling);
        store(column, l);
      }
      if constexpr (HasNext) {
        T* const column = x + Known * ldx;
        Wide<R> next = load(column);
        if constexpr (Known > 0) {
          Unroll<Known - 1>(
              [&](auto k) { next = Addend<T>(load(x + k * ldx)).SubtractFrom(next, u[k]); });
          next = Addend<T>(l).SubtractFrom(next, u[Known - 1]);
          store(column, next);
        }
        sizes = Larger<R>(SizesOf<T>(next), sizes);
      }
    };
    Largest largest;
    for (std::int64_t i = FirstBelow(Known), end; i < mine_.end; i = end) {
      const std::int64_t begin = i;
      end = i + kRows;
      end -= reinterpret_cast<std::uintptr_t>(At(end, kNewest)) % 64 / sizeof(T);  // whole lines
      end = std::min(end, mine_.end);
      sizes = Broadcast(R(-1));
#pragma GCC unroll 4
      for (; i + kEach <= end; i += kEach) {
        __builtin_prefetch(At(i, kNewest) + kBytesAhead / sizeof(T));
        workOn(
            x_ + i, [](const T* x) { return LoadElements(x); },
            [](T* x, Wide<R> y) { StoreElements(x, y); });
      }
      if (const int count = end - i; count > 0) {
        workOn(
            x_ + i, [=](const T* x) { return LoadElements(x, count); },
            [=](T* x, Wide<R> y) { StoreElements(x, count, y); });
      }
      if constexpr (HasNext) {
        const R size = LargestLane<R>(sizes)[0];
        if (size > largest.size) largest = {size, {begin, end}};
      }
    }
    return largest;
  }

  /// Divides a column by a pivot whose reciprocal may overflow; by 0 there is nothing to divide.
  bool DivideByTiny(int j, T pivot) const {
    if (!(Abs1(pivot) < std::numeric_limits<R>::min())) return false;
    for (std::int64_t i = FirstBelow(j + 1); i < mine_.end && pivot != T(0); ++i) {
      *At(i, j) /= pivot;
    }
    return true;
  }

  // ---- pivots

  /// The first row with the largest element of column j.
  std::int64_t Find(const Largest& largest, int j) const {
    auto [i, end] = largest.rows;
    for (; i + kEach <= end; i += kEach) {
      const unsigned lanes =
          EqualLanes<R>(SizesOf<T>(LoadElements(At(i, j))), Broadcast<R>(largest.size));
      if (lanes != 0) return i + __builtin_ctz(lanes) / kParts<T>;
    }
    while (Abs1(*At(i, j)) != largest.size) ++i;
    return i;
  }

  void ChooseAlone(int j, const Largest& largest) {
    const std::int64_t row = std::isnan(Abs1(*At(j, j))) ? j : Find(largest, j);
    T onDiagonal[kWidth], chosen[kWidth];
    for (int c = 0; c < width_; ++c) {
      onDiagonal[c] = *At(j, c);
      chosen[c] = *At(row, c);
    }
    Interchange(j, onDiagonal, row, chosen);
  }

  void ChooseTogether(int j, const Largest& largest) {
    PivotCandidate<T>* const candidates = candidates_ + j % 2 * (team_.members + 1);
    const auto offer = [&](PivotCandidate<T>& slot, std::int64_t row, R size) {
      slot.size = size;
      slot.row = row;
      for (int c = 0; c < width_; ++c) slot.values[c] = *At(row, c);
    };
    PivotCandidate<T>& onDiagonal = candidates[team_.members];
    candidates[team_.rank].size = -1;
    if (largest.size >= 0) offer(candidates[team_.rank], Find(largest, j), largest.size);
    if (IsMine(j)) {
      offer(onDiagonal, j, std::isnan(Abs1(*At(j, j))) ? std::numeric_limits<R>::infinity() : -1);
    }
    team_.Wait();

    const PivotCandidate<T>* best = &onDiagonal;
    for (int member = 0; member < team_.members; ++member) {
      if (candidates[member].size > best->size) best = &candidates[member];
    }
    Interchange(j, onDiagonal.values, best->row, best->values);
  }

  /// Puts the row with the pivot of column j onto the diagonal, as one of U.
  void Interchange(int j, const T* onDiagonal, std::int64_t row, const T* chosen) {
    ipiv_[j] = row + 1;
    T* const u = u_[j];
    std::copy_n(chosen, width_, u);
    for (int k = 0; k < j; ++k) {
      for (int c = j + 1; c < width_; ++c) u[c] = Subtract(u[c], chosen[k], u_[k][c]);
    }
    for (int c = 0; c < width_ && IsMine(row); ++c) *At(row, c) = onDiagonal[c];
    for (int c = 0; c < width_ && IsMine(j); ++c) *At(j, c) = u[c];
  }

  /// sum - l u, rounded as in the columns.
  static T Subtract(T sum, T l, T u) {
    if constexpr (kIsComplex<T>) {
      const Wide<R> result = Addend<T>(AllElements(l)).SubtractFrom(AllElements(sum), Factor<T>(u));
      return {result[0], result[1]};
    } else {
      return Fma(-l, u, sum);
    }
  }

  T* const x_;
  const std::int64_t ldx_;
  const int width_;
  const int pivots_;
  int* const ipiv_;
  const Range mine_;
  const Team& team_;
  PivotCandidate<T>* const candidates_;
  T u_[kWidth][kWidth];  ///< the rows of U
};

}  // namespace

template <class T>
int FactorStrip(const LuPanel<T>& strip, Range mine, const Team& team,
                std::type_identity_t<PivotCandidate<T>>* candidates) {
  return Strip<T>(strip, mine, team, candidates).Run();
}

#define QLAPACK_DEFINE(letter, T) \
  template int FactorStrip(const LuPanel<T>&, Range, const Team&, PivotCandidate<T>*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
