#include "lapack/lu/lu_by_rows.h"

#include <algorithm>
#include <numeric>

#include "frame/buffer.h"
#include "frame/units.h"
#include "lapack/lu/short_strip.h"
#include "vectors/products.h"
#include "vectors/vector_tile.h"

namespace qlapack {
namespace {

/// Works from the left, some strips of columns at a time:
///
///     U(0..k-1, strip) = L^-1 A(0..k-1, strip)
///     A(k.., strip) = A(k.., strip) - L(k.., 0..k-1) U(0..k-1, strip)
///     P L U = A(k.., strip)
///
/// All that is done in a copy. A row of a strip lies in one piece there: so vectors go along rows,
/// nothing has to be packed for products, and no row ever moves. Only the order of rows changes,
/// until all of them are put back in that order.
///
/// If one strip has to be narrow, it is the first: its columns need the least work, and so cost
/// little where they don't fill a vector.
template <class T>
class LuByRows {
  using R = Real<T>;
  using Tile = VectorTile<T, kVectorBytes>;
  static constexpr int kWidth = kColumnUnit<T>;
  static constexpr int kVectors = kWidth / kElements<T>;  // of a row of a strip

  /// So many strips and rows are brought up to date in registers, of which AVX2 has half as many.
  static constexpr int kTogether = std::max(1, (kVectorBytes == 16 ? 4 : 2) / kVectors);
  static constexpr int kRows = kVectorBytes == 64 ? 10 : kIsComplex<T> ? 4 : 5;

 public:
  explicit LuByRows(const LuPanel<T>& matrix)
      : matrix_(matrix),
        pivots_(matrix.Pivots()),
        strips_((matrix.columns + kWidth - 1) / kWidth),
        unused_(strips_ * kWidth - matrix.columns),
        toNextStrip_((matrix.rows + std::int64_t{1}) * kWidth) {}

  /// The elements that the copy takes, the room for a strip by columns, and the order of rows.
  std::int64_t RoomSize() const {
    return strips_ * toNextStrip_ + StripSize() +
           (matrix_.rows + kSpare) * sizeof(int) / sizeof(T) + 1;
  }

  /// Returns INFO.
  int Run(T* room) {
    rows_ = room;
    columns_ = rows_ + strips_ * toNextStrip_;
    order_ = reinterpret_cast<int*>(columns_ + StripSize());
    std::iota(order_, order_ + matrix_.rows, 0);
    std::fill_n(order_ + matrix_.rows, kSpare, matrix_.rows);
    int info = 0;
    for (int first = 0, end; first < strips_; first = end) {
      end = first + (strips_ - first - 1) % kTogether + 1;  // so only the first ones may be fewer
      for (int strip = first; strip < end; ++strip) ReadStrip(strip);
      if (first > 0) BringUpToDate<kTogether>(first, PivotsBefore(first));
      for (int strip = first; strip < end; ++strip) {
        const int known = PivotsBefore(strip);
        WriteRows(strip, 0, known);
        if (known == pivots_) continue;
        const int infoOfStrip = FactorStrip(strip);
        if (info == 0) info = infoOfStrip;
        for (int next = strip + 1; next < end; ++next) {
          IsNarrow(strip) ? BringUpToDate<1>(next, PivotsBefore(1)) : SubtractStrip(strip, next);
        }
      }
    }
    for (int strip = 0; strip < strips_ && PivotsBefore(strip) < pivots_; ++strip) {
      WriteRows(strip, PivotsBefore(strip), matrix_.rows);
    }
    return info;
  }

 private:
  /// Behind the last row there is one of zeros. It stands in where some rows are worked on together
  /// and fewer are left.
  static constexpr int kSpare = std::max(kRows, kWidth);

  /// The distance of a strip's columns where they are factored: an odd number of vectors keeps them
  /// apart in the cache.
  static std::int64_t StripDistance(int rows) { return RoundUpToOdd(rows, kElements<T>); }
  std::int64_t StripSize() const { return StripDistance(matrix_.rows) * kWidth; }

  /// What stands in row i now.
  T* Row(std::int64_t i, std::int64_t strip) const {
    return rows_ + strip * toNextStrip_ + std::int64_t{order_[i]} * kWidth;
  }

  // ---- from columns to rows and back

  bool IsNarrow(int strip) const { return strip == 0 && unused_ > 0; }
  /// Where the columns of a strip begin in its rows.
  int Offset(int strip) const { return strip == 0 ? unused_ : 0; }
  int WidthOf(int strip) const { return kWidth - Offset(strip); }
  int ColumnsBefore(int strip) const { return strip == 0 ? 0 : strip * kWidth - unused_; }
  int PivotsBefore(int strip) const { return std::min(ColumnsBefore(strip), pivots_); }
  T* ColumnsOf(int strip) const {
    return matrix_.a + ColumnsBefore(strip) * std::int64_t{matrix_.lda};
  }

  void ReadStrip(int strip) const {
    const int m = matrix_.rows;
    T* const rows = rows_ + strip * toNextStrip_;
    TransposeBlock<T, kVectorBytes>(m, WidthOf(strip), ColumnsOf(strip), matrix_.lda,
                                    rows + Offset(strip), kWidth);
    std::fill_n(rows + m * std::int64_t{kWidth}, kWidth, T());
  }

  /// For rows that have found their places.
  void WriteRows(int strip, int begin, int end) const {
    T* const columns = ColumnsOf(strip);
    const std::int64_t lda = matrix_.lda;
    if (!IsNarrow(strip) && end - begin >= Tile::kSize) {
      for (int next = begin; next < end; next += Tile::kSize) {
        CopyToColumns(std::min(next, end - Tile::kSize), strip, columns, lda);
      }
    } else if (begin < end) {
      for (int i = begin; i < end; ++i) {
        std::copy_n(Row(i, strip), kWidth, columns_ + (i - begin) * kWidth);
      }
      TransposeBlock<T, kVectorBytes>(WidthOf(strip), end - begin, columns_ + Offset(strip), kWidth,
                                      columns + begin, lda);
    }
  }

  /// The rows i, i + 1, ... of a strip, as many as a tile has.
  void CopyToColumns(int i, int strip, T* columns, std::int64_t ld) const {
    for (int first = 0; first < kWidth; first += Tile::kSize) {
      Tile::TransposeLines([&](int row) { return Row(i + row, strip) + first; },
                           [&](int j) { return columns + i + (first + j) * ld; });
    }
  }

  // ---- the steps

  /// Returns INFO.
  int FactorStrip(int strip) const {
    const int first = ColumnsBefore(strip);
    const int rows = matrix_.rows - first;
    const std::int64_t ld = StripDistance(rows);
    T* const columns = columns_ - first;
    for (int i = first; i < matrix_.rows; i += Tile::kSize) CopyToColumns(i, strip, columns, ld);

    int* const ipiv = matrix_.ipiv + first;
    const LuPanel<T> panel = {rows, WidthOf(strip), columns_ + Offset(strip) * ld,
                              static_cast<int>(ld), ipiv};
    const int info = FactorShortStrip(panel);
    for (int j = 0; j < panel.Pivots(); ++j) {
      ipiv[j] += first;
      std::swap(order_[first + j], order_[ipiv[j] - 1]);
    }
    for (int i = first; i < matrix_.rows; i += Tile::kSize) {
      for (int j = 0; j < kWidth; j += Tile::kSize) {
        Tile::TransposeLines([&](int column) { return columns + i + (j + column) * ld; },
                             [&](int row) { return Row(i + row, strip) + j; });
      }
    }
    return info == 0 ? 0 : first + info;
  }

  /// Some strips, for the first pivots.
  template <int Strips>
  void BringUpToDate(int strip, int known) const {
    int i = 0;
    for (; i < known; i += kRows) Update<Strips, true>(i, strip, i, known);
    for (; i < matrix_.rows; i += kRows) Update<Strips, false>(i, strip, known, known);
  }

  /// Subtracts from kRows rows the multiples of the first `depth` ones. On the diagonal also those
  /// of each other, up to row `known`. Not inlined: it needs all registers for itself.
  template <int Strips, bool IsOnDiagonal>
  [[gnu::noinline]] void Update(int i, int strip, int depth, int known) const {
    constexpr int kAll = Strips * kVectors;
    const std::int64_t toNextStrip = toNextStrip_;
    const auto place = [=](int v) {
      return v / kVectors * toNextStrip + v % kVectors * kElements<T>;
    };
    Wide<R> sums[kRows][kAll];
    const T* l[kRows];
    Unroll<kRows>([&](auto r) __attribute__((always_inline)) {
      const T* const row = Row(i + r, strip);
      l[r] = Row(i + r, 0);
      Unroll<kAll>([&](auto v) { sums[r][v] = LoadElements(row + place(v)); });
    });
    const auto subtract = [&](auto r, const Addend<T>(&u)[kAll], const T& factor)
        __attribute__((always_inline)) {
      const Factor<T> f(factor);
      Unroll<kAll>([&](auto v) __attribute__((always_inline)) {
        sums[r][v] = u[v].SubtractFrom(sums[r][v], f);
      });
    };
    const T* const rows = rows_ + strip * toNextStrip;
    const int* order = order_;
    const auto step = [&](int k) __attribute__((always_inline)) {
      const T* const row = rows + std::int64_t{*order++} * kWidth;
      Addend<T> u[kAll];
      Unroll<kAll>([&](auto v)
                       __attribute__((always_inline)) { u[v] = Addend<T>(row + place(v)); });
      Unroll<kRows>([&](auto r) __attribute__((always_inline)) { subtract(r, u, l[r][k]); });
    };
    int k = unused_;
    for (depth += unused_; depth >= kWidth; depth -= kWidth, k = 0) {
      // The next strip of L is far away.
      Unroll<kRows>([&](auto r) { __builtin_prefetch(l[r] + toNextStrip); });
      for (; k < kWidth; ++k) step(k);
      Unroll<kRows>([&](auto r) { l[r] += toNextStrip; });
    }
    for (; k < depth; ++k) step(k);

    if constexpr (IsOnDiagonal) {
      UnrollWhile<kRows>([&](auto k) __attribute__((always_inline)) {
        if (i + k >= known) return false;
        const int column = unused_ + i + k;
        Addend<T> u[kAll];
        Unroll<kAll>([&](auto v) __attribute__((always_inline)) { u[v] = Addend<T>(sums[k][v]); });
        Unroll<kRows - 1 - k>([&](auto below) __attribute__((always_inline)) {
          constexpr std::integral_constant<int, k + 1 + below> r;
          subtract(r, u, Row(i + r, column / kWidth)[column % kWidth]);
        });
        return true;
      });
    }
    Unroll<kRows>([&](auto r) __attribute__((always_inline)) {
      T* const row = Row(i + r, strip);
      Unroll<kAll>([&](auto v) { StoreElements(row + place(v), sums[r][v]); });
    });
  }

  /// The same for the pivots of one strip, whose rows of U stay in registers.
  [[gnu::noinline]] void SubtractStrip(int known, int strip) const {
    const T* const l = rows_ + known * toNextStrip_;
    const int* const order = order_ + ColumnsBefore(known);
    const int rows = matrix_.rows - ColumnsBefore(known);
    for (int v = 0; v < kVectors; ++v) {
      T* const x = rows_ + strip * toNextStrip_ + v * kElements<T>;
      Addend<T> u[kWidth];
      const auto update = [&](int i, auto depth) __attribute__((always_inline)) {
        const std::int64_t row = std::int64_t{order[i]} * kWidth;
        Wide<R> sum = LoadElements(x + row);
        Unroll<depth>([&](auto k) __attribute__((always_inline)) {
          sum = u[k].SubtractFrom(sum, Factor<T>(l[row + k]));
        });
        StoreElements(x + row, sum);
        return sum;
      };
      Unroll<kWidth>([&](auto k)
                         __attribute__((always_inline)) { u[k] = Addend<T>(update(k, k)); });
      for (int i = kWidth; i < rows; ++i) update(i, std::integral_constant<int, kWidth>());
    }
  }

  const LuPanel<T>& matrix_;
  const int pivots_;
  const int strips_;
  const int unused_;  ///< the first elements in the rows of the first strip
  const std::int64_t toNextStrip_;
  T* rows_ = nullptr;
  T* columns_ = nullptr;  ///< of one strip
  int* order_ = nullptr;  ///< where in the copy each row is found
};

}  // namespace

template <class T>
std::optional<int> FactorByRows(const LuPanel<T>& matrix) {
  LuByRows<T> factorization(matrix);
  return WithRoom<T>(factorization.RoomSize(), [&](T* room) {
    return room == nullptr ? std::nullopt : std::optional(factorization.Run(room));
  });
}

#define QLAPACK_DEFINE(letter, T) template std::optional<int> FactorByRows(const LuPanel<T>&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
