#include "lapack/reduction/sytrd_workspace.h"

#include <algorithm>

#include "frame/element.h"
#include "frame/tuning.h"

namespace qlapack {
namespace {

/// What the answers are made of. It has nothing to do with how a matrix is reduced.
struct Shape {
  int panelWidth;
  int threads;
};

/// The shapes for orders up to this one, for each key of a list of thread counts.
template <int kKeys>
using Row = UpTo<Shape[kKeys]>;

// clang-format off
constexpr int kSingleThreads[] = {2, 4, 8, 12, 24, 48, 64, 96};
constexpr Row<8> kSingle[] = {
  {100, {{20, 2}, {20, 2}, {20, 2}, {20, 2}, {20, 2}, {20, 2}, {20, 2}, {20, 2}}},
  {500, {{20, 2}, {16, 4}, {16, 4}, {16, 4}, {16, 4}, {16, 4}, {16, 4}, {16, 4}}},
  {800, {{20, 2}, {16, 4}, {16, 8}, {16, 8}, {16, 8}, {16, 8}, {16, 8}, {16, 8}}},
  {1000, {{20, 2}, {16, 4}, {16, 8}, {12, 12}, {12, 12}, {12, 12}, {12, 12}, {12, 12}}},
  {3000, {{20, 2}, {16, 4}, {16, 8}, {12, 12}, {24, 24}, {24, 24}, {24, 24}, {24, 24}}},
  {4000, {{20, 2}, {16, 4}, {16, 8}, {12, 12}, {28, 24}, {24, 36}, {24, 36}, {24, 36}}},
  {5000, {{20, 2}, {16, 4}, {16, 8}, {12, 12}, {20, 24}, {24, 48}, {24, 48}, {24, 48}}},
  {6000, {{20, 2}, {16, 4}, {16, 8}, {12, 12}, {32, 24}, {24, 48}, {24, 48}, {24, 48}}},
  {7000, {{20, 2}, {16, 4}, {16, 8}, {12, 12}, {40, 24}, {32, 48}, {28, 48}, {28, 48}}},
  {8000, {{20, 2}, {16, 4}, {16, 8}, {12, 12}, {36, 24}, {48, 48}, {32, 48}, {44, 48}}},
  {10000, {{20, 2}, {16, 4}, {16, 8}, {12, 12}, {24, 24}, {48, 48}, {32, 48}, {48, 48}}},
  {40000, {{20, 2}, {16, 4}, {16, 8}, {64, 12}, {64, 24}, {48, 48}, {48, 48}, {48, 48}}},
};
constexpr int kDoubleThreads[] = {12, 24, 48, 64, 96};
constexpr Row<5> kDouble[] = {
  {800, {{8, 12}, {12, 24}, {12, 24}, {12, 24}, {12, 24}}},
  {1000, {{8, 12}, {8, 24}, {8, 24}, {8, 24}, {8, 24}}},
  {3000, {{16, 12}, {16, 24}, {16, 24}, {16, 24}, {16, 24}}},
  {5000, {{32, 12}, {32, 24}, {24, 48}, {24, 48}, {24, 48}}},
  {8000, {{32, 12}, {32, 24}, {32, 48}, {32, 48}, {32, 48}}},
  {10000, {{48, 12}, {48, 24}, {48, 48}, {48, 48}, {48, 48}}},
  {15000, {{48, 12}, {48, 24}, {48, 48}, {32, 48}, {32, 48}}},
  {20000, {{48, 12}, {48, 24}, {48, 48}, {48, 48}, {48, 48}}},
  {40000, {{64, 12}, {64, 24}, {48, 48}, {48, 48}, {48, 48}}},
};
constexpr int kComplexSingleThreads[] = {4, 12, 24, 48, 64, 96};
constexpr Row<6> kComplexSingle[] = {
  {300, {{12, 4}, {12, 4}, {12, 4}, {12, 4}, {12, 4}, {12, 4}}},
  {400, {{12, 4}, {12, 6}, {12, 6}, {12, 6}, {12, 6}, {12, 6}}},
  {500, {{12, 4}, {12, 12}, {12, 12}, {12, 12}, {12, 12}, {12, 12}}},
  {600, {{16, 4}, {16, 12}, {16, 12}, {16, 12}, {16, 12}, {16, 12}}},
  {700, {{16, 4}, {16, 12}, {12, 16}, {12, 16}, {12, 16}, {12, 16}}},
  {900, {{16, 4}, {16, 12}, {12, 20}, {12, 20}, {12, 20}, {12, 20}}},
  {2000, {{16, 4}, {16, 12}, {16, 24}, {16, 24}, {16, 24}, {16, 24}}},
  {3000, {{16, 4}, {16, 12}, {12, 24}, {8, 48}, {8, 48}, {8, 48}}},
  {4000, {{16, 4}, {16, 12}, {12, 24}, {12, 48}, {12, 48}, {12, 48}}},
  {5000, {{16, 4}, {16, 12}, {20, 24}, {12, 48}, {12, 48}, {20, 48}}},
  {6000, {{16, 4}, {16, 12}, {16, 24}, {20, 48}, {16, 48}, {16, 48}}},
  {7000, {{16, 4}, {16, 12}, {24, 24}, {24, 48}, {16, 48}, {12, 48}}},
  {8000, {{16, 4}, {24, 12}, {24, 24}, {24, 48}, {24, 48}, {24, 48}}},
  {10000, {{16, 4}, {32, 12}, {32, 24}, {48, 48}, {48, 48}, {48, 48}}},
  {20000, {{16, 4}, {48, 12}, {48, 24}, {48, 48}, {48, 48}, {48, 48}}},
  {40000, {{16, 4}, {64, 12}, {64, 24}, {64, 48}, {48, 48}, {48, 48}}},
};
constexpr int kComplexDoubleThreads[] = {12, 24, 48, 64, 96};
constexpr Row<5> kComplexDouble[] = {
  {300, {{16, 12}, {16, 12}, {16, 12}, {16, 12}, {16, 12}}},
  {500, {{12, 12}, {12, 12}, {12, 12}, {12, 12}, {12, 12}}},
  {1000, {{16, 12}, {12, 24}, {12, 24}, {12, 24}, {12, 24}}},
  {3000, {{16, 12}, {16, 24}, {12, 48}, {12, 48}, {12, 48}}},
  {5000, {{24, 12}, {24, 24}, {24, 48}, {32, 48}, {32, 48}}},
  {8000, {{32, 12}, {32, 24}, {24, 48}, {16, 48}, {16, 48}}},
  {10000, {{32, 12}, {32, 24}, {32, 48}, {32, 48}, {48, 48}}},
  {20000, {{48, 12}, {48, 24}, {48, 48}, {48, 48}, {48, 48}}},
  {30000, {{64, 12}, {64, 24}, {48, 48}, {48, 48}, {48, 48}}},
  {40000, {{64, 12}, {64, 24}, {64, 48}, {48, 48}, {48, 48}}},
};
// clang-format on

template <const auto& kThreads, const auto& kRows>
Shape LookUp(int n, int threads) {
  const Shape found = SettingFor(kRows, n)[ThresholdIndex(kThreads, threads)];
  return {found.panelWidth, std::min(found.threads, threads)};
}

}  // namespace

template <class T>
std::int64_t SytrdWorkspace(int n, int threads) {
  constexpr int kLargestAsReference = PerPrecision<T>(200, 20, 20, 20);
  constexpr int kLargestWithoutTeam = PerPrecision<T>(200, 200, 200, 100);
  constexpr std::int64_t kUnit = 128 / sizeof(T);
  if (n <= kLargestAsReference) return std::max(1, 32 * n);

  constexpr auto kLookUp = PerPrecision<T>(
      LookUp<kSingleThreads, kSingle>, LookUp<kDoubleThreads, kDouble>,
      LookUp<kComplexSingleThreads, kComplexSingle>, LookUp<kComplexDoubleThreads, kComplexDouble>);
  const Shape shape = kLookUp(n, threads);
  const std::int64_t width = std::min(shape.panelWidth, n);
  const std::int64_t column = (n + kUnit - 1) / kUnit * kUnit;
  if (n <= kLargestWithoutTeam) return width * column;
  return (width + shape.threads) * column + 2 * width * n;
}

#define QLAPACK_DEFINE(letter, T) template std::int64_t SytrdWorkspace<T>(int, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
