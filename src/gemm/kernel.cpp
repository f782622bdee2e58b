#include "gemm/kernel.h"

#include <algorithm>
#include <array>
#include <utility>

#include "gemm/tile.h"

namespace qlapack {
namespace {

template <class T>
using TileFunction = void (*)(std::int64_t k, const T* a, const T* b, T* c, std::int64_t ldc,
                              T alpha);

/// The tiles of every shape up to MR x NR.
template <class T, int Conjugation>
class Tiles {
 public:
  static TileFunction<T> Of(std::int64_t rows, std::int64_t columns) {
    return kAll[(rows - 1) + (columns - 1) * GemmTraits<T>::kMr];
  }

 private:
  template <std::size_t... Shape>
  static constexpr std::array<TileFunction<T>, sizeof...(Shape)> All(
      std::index_sequence<Shape...>) {
    constexpr int mr = GemmTraits<T>::kMr;
    return {&Tile<T, Shape % mr + 1, Shape / mr + 1, Conjugation>::Add...};
  }
  static constexpr auto kAll =
      All(std::make_index_sequence<GemmTraits<T>::kMr * GemmTraits<T>::kNr>());
};

template <int Conjugation, class T>
void AddBlock(std::int64_t k, const T* packedA, const T* packedB, T* c, std::int64_t ldc,
              std::int64_t m, std::int64_t n, T alpha) {
  using Traits = GemmTraits<T>;
  for (std::int64_t j = 0; j < n; j += Traits::kNr) {
    const std::int64_t columns = std::min(Traits::kNr, n - j);
    for (std::int64_t i = 0; i < m; i += Traits::kMr) {
      const std::int64_t rows = std::min(Traits::kMr, m - i);
      Tiles<T, Conjugation>::Of(rows, columns)(k, packedA + i * k, packedB + j * k, c + i + j * ldc,
                                               ldc, alpha);
    }
  }
}

}  // namespace

template <class T>
void GemmKernelDispatch(int conjugation, std::int64_t k, const T* packedA, const T* packedB, T* c,
                        std::int64_t ldc, std::int64_t m, std::int64_t n, T alpha) {
  if constexpr (kIsComplex<T>) {
    constexpr std::array kVariants = {&AddBlock<0, T>, &AddBlock<1, T>, &AddBlock<2, T>,
                                      &AddBlock<3, T>};
    kVariants[conjugation](k, packedA, packedB, c, ldc, m, n, alpha);
  } else {
    AddBlock<0>(k, packedA, packedB, c, ldc, m, n, alpha);
  }
}

#define INSTANTIATE(T)                                                                      \
  template void GemmKernelDispatch(int, std::int64_t, const T*, const T*, T*, std::int64_t, \
                                   std::int64_t, std::int64_t, T);
INSTANTIATE(Half)
INSTANTIATE(float)
INSTANTIATE(double)
INSTANTIATE(std::complex<float>)
INSTANTIATE(std::complex<double>)
#undef INSTANTIATE

}  // namespace qlapack
