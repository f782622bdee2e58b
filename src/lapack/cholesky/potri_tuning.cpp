#include "lapack/cholesky/potri_tuning.h"

#include <algorithm>

#include "frame/element.h"

namespace qlapack {
namespace {

constexpr int kMinimalOrder = 30;

// For each order, and for each number of threads up to the key: the threads that suit, the order of
// a tile, and the window.

constexpr int kThreads[] = {24, 48, 96};

// clang-format off
constexpr TileTuningRow<3> kSingle[] = {
  {32, {{4, 12, 3}, {4, 12, 3}, {4, 12, 3}}},
  {64, {{4, 16, 3}, {4, 16, 3}, {4, 16, 3}}},
  {128, {{8, 24, 5}, {8, 24, 5}, {8, 24, 5}}},
  {256, {{14, 32, 7}, {14, 32, 7}, {14, 32, 7}}},
  {512, {{20, 48, 9}, {20, 48, 9}, {20, 48, 9}}},
  {1000, {{24, 72, 10}, {40, 64, 10}, {40, 64, 10}}},
  {2000, {{24, 144, 10}, {48, 116, 10}, {60, 112, 10}}},
  {4000, {{24, 168, 6}, {48, 168, 6}, {96, 128, 8}}},
  {5000, {{24, 240, 6}, {48, 168, 6}, {96, 168, 8}}},
  {8192, {{24, 304, 4}, {48, 288, 10}, {96, 288, 10}}},
  {10000, {{24, 324, 8}, {48, 288, 10}, {96, 288, 8}}},
  {20000, {{24, 312, 8}, {48, 288, 6}, {96, 288, 10}}},
  {30000, {{24, 496, 8}, {48, 480, 6}, {96, 484, 8}}},
  {40000, {{24, 528, 8}, {48, 528, 8}, {96, 504, 8}}},
};
constexpr TileTuningRow<3> kDouble[] = {
  {32, {{4, 8, 3}, {4, 8, 3}, {4, 8, 3}}},
  {64, {{4, 16, 4}, {4, 16, 4}, {4, 16, 4}}},
  {128, {{8, 24, 4}, {8, 24, 4}, {8, 24, 4}}},
  {256, {{14, 32, 7}, {14, 32, 7}, {14, 32, 7}}},
  {512, {{24, 48, 7}, {24, 48, 7}, {24, 48, 7}}},
  {1000, {{24, 80, 8}, {48, 56, 10}, {48, 56, 10}}},
  {2000, {{24, 112, 8}, {48, 88, 10}, {96, 88, 10}}},
  {4000, {{24, 160, 8}, {48, 112, 6}, {96, 120, 8}}},
  {5000, {{24, 180, 6}, {48, 144, 10}, {96, 148, 10}}},
  {8192, {{24, 232, 10}, {48, 196, 6}, {96, 188, 8}}},
  {10000, {{24, 236, 8}, {48, 228, 6}, {96, 228, 8}}},
  {20000, {{24, 320, 6}, {48, 248, 10}, {96, 236, 8}}},
  {30000, {{24, 352, 6}, {48, 256, 8}, {96, 236, 10}}},
  {40000, {{24, 352, 8}, {48, 312, 8}, {96, 240, 8}}},
};
constexpr TileTuningRow<3> kComplexSingle[] = {
  {32, {{4, 8, 4}, {4, 8, 4}, {4, 8, 4}}},
  {64, {{4, 16, 3}, {4, 16, 3}, {4, 16, 3}}},
  {128, {{10, 16, 7}, {10, 16, 7}, {10, 16, 7}}},
  {256, {{18, 32, 5}, {18, 32, 5}, {18, 32, 5}}},
  {512, {{24, 40, 9}, {24, 40, 9}, {24, 40, 9}}},
  {1000, {{24, 72, 10}, {48, 56, 10}, {48, 56, 10}}},
  {2000, {{24, 96, 10}, {48, 80, 10}, {94, 80, 10}}},
  {4000, {{24, 192, 6}, {48, 160, 10}, {96, 120, 10}}},
  {5000, {{24, 200, 8}, {48, 176, 10}, {96, 136, 8}}},
  {8192, {{24, 216, 4}, {48, 224, 10}, {96, 256, 10}}},
  {10000, {{24, 216, 8}, {48, 224, 10}, {96, 220, 8}}},
  {20000, {{24, 360, 4}, {48, 432, 6}, {96, 364, 8}}},
  {30000, {{24, 448, 8}, {48, 448, 8}, {96, 428, 8}}},
  {40000, {{24, 512, 8}, {48, 448, 8}, {96, 448, 8}}},
};
constexpr TileTuningRow<3> kComplexDouble[] = {
  {32, {{4, 8, 3}, {4, 8, 3}, {4, 8, 3}}},
  {64, {{6, 12, 8}, {6, 12, 8}, {6, 12, 8}}},
  {128, {{14, 16, 8}, {14, 16, 8}, {14, 16, 8}}},
  {256, {{24, 24, 10}, {24, 24, 10}, {24, 24, 10}}},
  {512, {{24, 40, 8}, {48, 32, 10}, {48, 32, 10}}},
  {1000, {{24, 56, 8}, {48, 48, 8}, {90, 48, 10}}},
  {2000, {{24, 80, 6}, {48, 80, 10}, {96, 48, 10}}},
  {4000, {{24, 112, 6}, {48, 112, 10}, {96, 112, 8}}},
  {5000, {{24, 144, 8}, {48, 112, 6}, {96, 112, 8}}},
  {8192, {{24, 216, 6}, {48, 200, 6}, {96, 212, 8}}},
  {10000, {{24, 320, 6}, {48, 220, 8}, {96, 224, 10}}},
  {20000, {{24, 328, 8}, {48, 380, 8}, {96, 384, 8}}},
  {30000, {{24, 332, 8}, {48, 408, 8}, {96, 440, 8}}},
  {40000, {{24, 400, 8}, {48, 444, 8}, {96, 448, 8}}},
};
// clang-format on

}  // namespace

template <class T>
int PotriTune(int n, int threads, int kind) {
  if (kind == kInverseMinimalOrder) return kMinimalOrder;
  constexpr auto kTune =
      PerPrecision<T>(TuneTiles<kThreads, kSingle>, TuneTiles<kThreads, kDouble>,
                      TuneTiles<kThreads, kComplexSingle>, TuneTiles<kThreads, kComplexDouble>);
  return kTune(n, threads, kind);
}

/// A few threads want larger tiles than the tables have, which were made for many. Measured with 4
/// and 8 threads, `qlapack-bench potri`, on orders from 64 to 2000.
template <class T>
std::optional<TileTuning> PlanPotri(int n) {
  constexpr int kFewThreads = 8;
  std::optional<TileTuning> plan = PlanTiles(n, PotriTune<T>);
  if (plan && plan->threads > 1 && plan->threads <= kFewThreads) {
    plan->tileOrder = std::max(plan->tileOrder, std::min(16 * (n / 128 + 2), 128));
  }
  return plan;
}

#define QLAPACK_DEFINE(letter, T)           \
  template int PotriTune<T>(int, int, int); \
  template std::optional<TileTuning> PlanPotri<T>(int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
