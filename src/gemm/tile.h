// A tile of C: the sums that stay in registers while the steps of A and B pass by.
#pragma once

#include <algorithm>
#include <cstdint>

#include "gemm/registers.h"
#include "gemm/traits.h"

namespace qlapack {

/// The full tile: enough sums to keep the multiply-add units busy, and few enough for the
/// registers. With vectors of 16 bytes that is one panel of A by one of B. With those of 64 bytes a
/// tile spans more; with those of 32 bytes, of which there are only half as many, it may take half
/// of a panel of B, or one group of complex rows.
template <class T>
struct TileShape {
  static constexpr int kMr = GemmTraits<T>::kMr;
  static constexpr int kNr = GemmTraits<T>::kNr;
  static constexpr bool canBeThree =  // The sums of complex numbers take twice the registers.
      !kIsComplex<T> && 3 * Rows<T>::kCount % kMr == 0;
  static constexpr int kGroups = kVectorBytes == 16                    ? kMr / Rows<T>::kCount
                                 : canBeThree                          ? 3
                                 : kVectorBytes == 32 && kIsComplex<T> ? 1
                                                                       : 2;
  static constexpr int kColumns = kVectorBytes == 16 || kIsComplex<T> ? kNr
                                  : kVectorBytes == 32                ? 4
                                                                      : 8;
  static constexpr int kRows = kGroups * Rows<T>::kCount;
  /// Where C may be cut between columns: tiles and panels begin there.
  static constexpr int kUnitOfColumns = std::max(kColumns, kNr);
  static_assert(kRows % kMr == 0 && kUnitOfColumns % kNr == 0 && kUnitOfColumns % kColumns == 0);
};

/// C := C + alpha op(A) op(B) for a tile of `Groups` times Rows<T>::kCount rows. A and B are whole
/// panels, even if the tile needs only their first lines. `Conjugation` is as for
/// GemmKernelDispatch.
template <class T, int Groups, int Columns, int Conjugation>
class Tile {
  static constexpr int kMr = GemmTraits<T>::kMr;
  static constexpr int kNr = GemmTraits<T>::kNr;
  static constexpr int kCount = Rows<T>::kCount;
  static constexpr int kFusedSteps = Rows<T>::kFusedSteps;
  // conj(A) conj(B) is the conjugate of A B, and A conj(B) that of conj(A) B: taken on the way to
  // C.
  static constexpr bool kConjugateA = Conjugation == 1 || Conjugation == 2;
  static constexpr bool kConjugateSum = Conjugation >= 2;

  struct FactorsOfStep : Factors<Real<T>, kNr * sizeof(T) / sizeof(Real<T>)> {
    explicit FactorsOfStep(const T* b)
        : FactorsOfStep::Factors(reinterpret_cast<const Real<T>*>(b)) {}
  };

 public:
  static void Add(std::int64_t k, const T* a, const T* b, T* c, std::int64_t ldc, T alpha) {
    FetchBlock(Groups * kCount, Columns, c, ldc);

    Rows<T> sums[Columns][Groups];
    for (std::int64_t p = 0; p < k; ++p) AddStep(a + p * kMr, b + p * kNr, k, sums);

    const T alphas[kNr] = {alpha};
    const FactorsOfStep factors(alphas);
    Unroll<Columns>([&](auto j) {
      Unroll<Groups>([&](auto g) {
        T* const place = c + j * ldc + g * kCount;
        Rows<T> rows = Rows<T>::From(place);
        Unroll<kFusedSteps>([&](auto step) {
          rows.template AddProduct<0, step, kConjugateSum>(sums[j][g], factors);
        });
        rows.To(place);
      });
    });
  }

 private:
  [[gnu::always_inline]] static void AddStep(const T* a, const T* b, std::int64_t k,
                                             Rows<T> (&sums)[Columns][Groups]) {
    Rows<T> rows[Groups];
    Unroll<Groups>([&](auto g) { rows[g] = RowsOfA<g * kCount>(a, k); });
    Unroll<(Columns + kNr - 1) / kNr>([&](auto panel) {
      constexpr int first = panel * kNr;
      const FactorsOfStep factors(b + first * k);
      Unroll<std::min(kNr, Columns - first)>([&](auto j) {
        Unroll<kFusedSteps>([&](auto step) {
          Unroll<Groups>([&](auto g) {
            sums[first + j][g].template AddProduct<j, step, kConjugateA>(rows[g], factors);
          });
        });
      });
    });
  }

  /// The rows from `First` on at the step that a points to.
  template <int First>
  [[gnu::always_inline]] static Rows<T> RowsOfA(const T* a, std::int64_t k) {
    constexpr int inPanel = First % kMr;
    const T* const panel = a + First / kMr * kMr * k;
    if constexpr (inPanel + kCount <= kMr) {
      return Rows<T>::From(panel + inPanel);
    } else {
      return Rows<T>::template From<kMr - inPanel>(panel + inPanel, panel + kMr * k);
    }
  }
};

}  // namespace qlapack
