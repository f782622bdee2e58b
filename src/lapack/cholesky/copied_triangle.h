#pragma once

#include <algorithm>

#include "tiles/view.h"
#include "vectors/elements.h"
#include "vectors/vector_tile.h"

namespace qlapack {

/// Clears `Count` elements, or as many as whole vectors have.
template <int Count, class T>
void ClearElements(T* x) {
  constexpr int kEach = kElements<T>;
  Unroll<(Count + kEach - 1) / kEach>(
      [&](auto v) { StoreElements(x + v * kEach, Wide<Real<T>>{}); });
}

/// A copy of a matrix's triangle, always a lower one: an upper triangle is transposed on the way.
///
/// The columns lie in panels of `Width`, each of which begins with the first row of its diagonal
/// block. At their ends they have room for a whole vector.
template <class T, int Width>
class CopiedTriangle {
  static constexpr int kEach = kElements<T>;

 public:
  /// `columns` point to where the first row of the matrix would be.
  CopiedTriangle(const View<T>& a, T* const* columns) : a_(a), n_(a.rows), columns_(columns) {}

  void Read() const { a_.isAdjoint ? ReadLower() : ReadUpper(); }
  void WriteBack() const { a_.isAdjoint ? WriteLower() : WriteUpper(); }

 private:
  void ReadLower() const {
    const T* from = a_.data;
    for (int j = 0; j < n_; ++j, from += a_.ld + 1) {
      T* const to = columns_[j];
      ClearElements<Width>(to + j / Width * Width);
      int i = j;
      for (; i + kEach <= n_; i += kEach) StoreElements(to + i, LoadElements(from + i - j));
      StoreElements(to + i, LoadElements(from + i - j, n_ - i));
    }
  }
  void WriteLower() const {
    T* to = a_.data;
    for (int j = 0; j < n_; ++j, to += a_.ld + 1) {
      const T* const from = columns_[j];
      int i = j;
      for (; i + kEach <= n_; i += kEach) StoreElements(to + i - j, LoadElements(from + i));
      StoreElements(to + i - j, n_ - i, LoadElements(from + i));
    }
  }

  // An upper triangle by square tiles, those at its edge by way of a whole one.
  static constexpr int kSquare = std::min(Width, kEach);
  using Square = VectorTile<T, kSquare * sizeof(T)>;
  struct EdgeTile {
    alignas(64) T columns[kSquare][kEach] = {};
    T* Data() { return columns[0]; }
  };

  void ReadUpper() const {
    for (std::int64_t j = 0; j < n_; j += kSquare) {
      for (std::int64_t i = 0; i < std::min<std::int64_t>(n_, (j / Width + 1) * Width);
           i += kSquare) {
        const T* from = a_.data + i + j * a_.ld;
        T* const to = columns_[i] + j;
        const std::int64_t ld = columns_[i + 1] - columns_[i];
        if (j > i && j + kSquare <= n_) {
          Square::Transpose(from, a_.ld, to, ld);
        } else {
          EdgeTile edge;
          for (int c = 0; c < kSquare && j + c < n_; ++c, from += a_.ld) {
            StoreElements(edge.columns[c],
                          LoadElements(from, std::clamp<int>(j + c - i + 1, 0, kSquare)));
          }
          Square::Transpose(edge.Data(), kEach, to, ld);
        }
      }
    }
  }
  void WriteUpper() const {
    for (std::int64_t j = 0; j < n_; j += kSquare) {
      for (std::int64_t i = 0; i <= j; i += kSquare) {
        const T* const from = columns_[i] + j;
        const std::int64_t ld = columns_[i + 1] - columns_[i];
        T* to = a_.data + i + j * a_.ld;
        if (j > i && j + kSquare <= n_) {
          Square::Transpose(from, ld, to, a_.ld);
        } else {
          EdgeTile edge;
          Square::Transpose(from, ld, edge.Data(), kEach);
          for (int c = 0; c < kSquare && j + c < n_; ++c, to += a_.ld) {
            StoreElements(to, std::min<int>(j + c - i + 1, kSquare), LoadElements(edge.columns[c]));
          }
        }
      }
    }
  }

  const View<T> a_;
  const int n_;
  T* const* const columns_;
};

}  // namespace qlapack
