#include "lapack/orthogonal/org_workspace.h"

#include <algorithm>
#include <iterator>

#include "frame/element.h"
#include "frame/tuning.h"

namespace qlapack {
namespace {

/// What is assumed of a call that forms Q by panels of reflectors.
struct OrgSettings {
  int blockSize;      ///< the reflectors of a panel
  int threads;        ///< the thread count that suits the size, at most those available
  int slots;          ///< how many panels may be ready at once
  bool packs;         ///< keeps reflectors packed for the matrix product
  bool isTransposed;  ///< forms the adjoint of Q, and turns it over at the end
};

constexpr int kThreads[] = {24, 48, 96};
constexpr int kKeys = std::size(kThreads);

/// What measured best up to this number of columns, by thread count, on machines with 24 to 96
/// AArch64 cores.
struct Setting {
  int blockSize;
  int threads;
};
using Measured = UpTo<Setting[kKeys]>;

// clang-format off
constexpr Measured kSingle[] = {
  {200, {{32, 20}, {32, 20}, {32, 20}}},
  {300, {{32, 20}, {32, 20}, {32, 20}}},
  {400, {{32, 20}, {32, 20}, {32, 20}}},
  {500, {{32, 20}, {32, 20}, {32, 24}}},
  {600, {{32, 20}, {32, 20}, {32, 24}}},
  {800, {{32, 24}, {48, 32}, {32, 24}}},
  {1000, {{32, 24}, {48, 32}, {32, 48}}},
  {1500, {{48, 24}, {32, 48}, {32, 96}}},
  {2000, {{64, 24}, {32, 48}, {48, 96}}},
  {2500, {{80, 24}, {48, 48}, {48, 96}}},
  {3000, {{96, 24}, {48, 48}, {48, 96}}},
  {4000, {{80, 24}, {64, 48}, {32, 96}}},
  {5000, {{96, 24}, {80, 48}, {32, 96}}},
  {6000, {{112, 24}, {96, 48}, {32, 96}}},
  {7000, {{128, 24}, {112, 48}, {32, 96}}},
  {8000, {{144, 24}, {128, 48}, {32, 96}}},
  {9000, {{112, 24}, {144, 48}, {64, 96}}},
  {10000, {{128, 24}, {96, 48}, {96, 96}}},
  {12000, {{96, 24}, {80, 48}, {96, 64}}},
  {15000, {{112, 24}, {96, 48}, {112, 64}}},
  {18000, {{128, 24}, {96, 48}, {112, 80}}},
  {20000, {{120, 24}, {96, 48}, {120, 80}}},
  {25000, {{136, 24}, {120, 48}, {120, 96}}},
  {30000, {{140, 24}, {120, 48}, {112, 96}}},
  {35000, {{140, 24}, {128, 48}, {112, 96}}},
  {40000, {{136, 24}, {128, 48}, {112, 96}}},
  {50000, {{288, 24}, {144, 48}, {192, 96}}},
};
constexpr Measured kDouble[] = {
  {200, {{24, 16}, {24, 16}, {24, 16}}},
  {300, {{24, 16}, {24, 16}, {24, 16}}},
  {400, {{24, 16}, {24, 16}, {24, 24}}},
  {500, {{16, 24}, {24, 24}, {24, 24}}},
  {600, {{16, 24}, {24, 24}, {32, 24}}},
  {800, {{24, 24}, {24, 24}, {32, 24}}},
  {1000, {{32, 24}, {16, 48}, {24, 96}}},
  {1500, {{48, 24}, {24, 48}, {24, 96}}},
  {2000, {{64, 24}, {32, 48}, {16, 96}}},
  {2500, {{48, 24}, {40, 48}, {16, 96}}},
  {3000, {{56, 24}, {48, 48}, {24, 96}}},
  {4000, {{72, 24}, {40, 48}, {24, 96}}},
  {5000, {{64, 24}, {48, 48}, {24, 96}}},
  {6000, {{72, 24}, {48, 48}, {48, 96}}},
  {7000, {{72, 24}, {64, 48}, {48, 96}}},
  {8000, {{80, 24}, {72, 48}, {56, 96}}},
  {9000, {{88, 24}, {56, 48}, {64, 96}}},
  {10000, {{96, 24}, {88, 48}, {80, 96}}},
  {12000, {{72, 24}, {64, 48}, {48, 96}}},
  {15000, {{84, 24}, {68, 48}, {64, 96}}},
  {18000, {{92, 24}, {88, 48}, {64, 96}}},
  {20000, {{112, 24}, {88, 48}, {72, 96}}},
  {25000, {{104, 24}, {80, 48}, {88, 96}}},
  {30000, {{116, 24}, {96, 48}, {88, 96}}},
  {35000, {{112, 24}, {96, 48}, {88, 96}}},
  {40000, {{112, 24}, {112, 48}, {96, 96}}},
  {50000, {{112, 24}, {112, 48}, {96, 96}}},
};
constexpr Measured kComplexSingle[] = {
  {200, {{16, 20}, {24, 20}, {24, 20}}},
  {300, {{16, 20}, {24, 20}, {24, 20}}},
  {400, {{16, 20}, {24, 20}, {24, 20}}},
  {500, {{16, 24}, {24, 24}, {24, 24}}},
  {600, {{16, 24}, {24, 24}, {24, 24}}},
  {800, {{24, 24}, {24, 32}, {24, 32}}},
  {1000, {{32, 24}, {16, 48}, {24, 40}}},
  {1500, {{48, 24}, {24, 48}, {24, 96}}},
  {2000, {{40, 24}, {32, 48}, {16, 96}}},
  {2500, {{48, 24}, {40, 48}, {16, 96}}},
  {3000, {{56, 24}, {48, 48}, {24, 96}}},
  {4000, {{72, 24}, {40, 48}, {32, 96}}},
  {5000, {{64, 24}, {48, 48}, {32, 96}}},
  {6000, {{72, 24}, {56, 48}, {48, 96}}},
  {7000, {{88, 24}, {64, 48}, {48, 96}}},
  {8000, {{80, 24}, {72, 48}, {64, 96}}},
  {9000, {{80, 24}, {56, 48}, {56, 96}}},
  {10000, {{96, 24}, {88, 48}, {80, 96}}},
  {12000, {{96, 24}, {64, 48}, {48, 96}}},
  {15000, {{96, 24}, {64, 48}, {56, 96}}},
  {18000, {{92, 24}, {88, 48}, {56, 96}}},
  {20000, {{112, 24}, {88, 48}, {56, 96}}},
  {25000, {{104, 24}, {80, 48}, {64, 96}}},
  {30000, {{116, 24}, {96, 48}, {64, 96}}},
  {35000, {{112, 24}, {96, 48}, {80, 96}}},
  {40000, {{116, 24}, {112, 48}, {72, 96}}},
  {50000, {{132, 24}, {112, 48}, {96, 96}}},
};
constexpr Measured kComplexDouble[] = {
  {200, {{12, 24}, {12, 40}, {12, 20}}},
  {300, {{12, 24}, {12, 40}, {12, 24}}},
  {400, {{12, 24}, {12, 40}, {12, 24}}},
  {500, {{16, 24}, {12, 48}, {12, 24}}},
  {600, {{20, 24}, {12, 48}, {12, 96}}},
  {800, {{24, 24}, {12, 48}, {12, 96}}},
  {1000, {{28, 24}, {16, 48}, {12, 96}}},
  {1500, {{28, 24}, {24, 48}, {12, 96}}},
  {2000, {{40, 24}, {32, 48}, {16, 96}}},
  {2500, {{32, 24}, {24, 48}, {20, 96}}},
  {3000, {{36, 24}, {28, 48}, {20, 96}}},
  {4000, {{52, 24}, {36, 48}, {28, 96}}},
  {5000, {{48, 24}, {44, 48}, {36, 96}}},
  {6000, {{60, 24}, {56, 48}, {44, 96}}},
  {7000, {{56, 24}, {44, 48}, {52, 96}}},
  {8000, {{52, 24}, {52, 48}, {60, 96}}},
  {9000, {{60, 24}, {56, 48}, {60, 96}}},
  {10000, {{52, 24}, {48, 48}, {60, 96}}},
  {12000, {{80, 24}, {52, 48}, {40, 96}}},
  {15000, {{100, 24}, {60, 48}, {44, 96}}},
  {18000, {{92, 24}, {60, 48}, {48, 96}}},
  {20000, {{100, 24}, {72, 48}, {52, 96}}},
  {25000, {{100, 24}, {64, 48}, {52, 96}}},
  {30000, {{100, 24}, {72, 48}, {64, 96}}},
  {35000, {{120, 24}, {84, 48}, {68, 96}}},
  {40000, {{144, 24}, {104, 48}, {72, 96}}},
  {50000, {{144, 24}, {144, 48}, {72, 96}}},
};
// clang-format on

/// Where it pays to have so many panels ready at once: for `from` to `to` columns.
struct Window {
  int from;
  int to;
};

/// By thread count, each with as many slots as the count says; elsewhere, and for columns longer
/// than `longest`, there are three.
struct Windows {
  int longest;
  Window byThreads[kKeys];
};
constexpr int kShortWindow = 3;

template <class T>
constexpr Windows kWindows =
    PerPrecision<T>(Windows{40000, {{801, 8000}, {1001, 10000}, {1001, 10000}}},
                    Windows{20000, {{401, 4000}, {801, 10000}, {801, 10000}}},
                    Windows{20000, {{401, 2000}, {801, 10000}, {1001, 5000}}},
                    Windows{12000, {{0, 2000}, {401, 5000}, {501, 9000}}});

template <class T>
bool PacksReflectors(int order, int threads) {
  if constexpr (kIsComplex<T>) return true;
  return order > (threads <= 48 ? 2999 : PerPrecision<T>(14999, 6999, 0, 0));
}

template <class T>
bool IsTransposed(int order, int threads) {
  return order > PerPrecision<T>(1000, 400, 400, threads <= 48 ? 200 : 400);
}

template <class T>
OrgSettings OrgTune(bool isRow, int length, int columns, int threads) {
  constexpr auto kTable = PerPrecision<T>(&kSingle, &kDouble, &kComplexSingle, &kComplexDouble);
  const std::size_t key = ThresholdIndex(kThreads, threads);
  const Setting& found = SettingFor(*kTable, columns)[key];
  const bool isSquare = length == columns;
  const Windows& windows = kWindows<T>;
  const auto& [from, to] = windows.byThreads[key];
  const bool isWide = length <= windows.longest && columns >= from && columns <= to;

  // The tables of the row factorizations differ in a single number.
  const bool isOddOne =
      isRow && std::is_same_v<T, double> && columns > 12000 && columns <= 15000 && key == 1;
  return {isOddOne ? 72 : found.blockSize, std::min(threads, found.threads),
          isWide ? kThreads[key] : kShortWindow,
          kIsComplex<T> || (isSquare && PacksReflectors<T>(columns, threads)),
          isRow && isSquare && IsTransposed<T>(columns, threads)};
}

}  // namespace

template <class T>
std::int64_t OrgWorkspace(bool isRow, int length, int columns, int k, int threads) {
  constexpr int kFewColumns = 59;
  constexpr std::int64_t kEachColumn = 32;
  const std::int64_t least = kEachColumn * std::max(1, columns);
  if (threads <= 1 || k == 0 || columns <= kFewColumns) return least;
  const OrgSettings settings = OrgTune<T>(isRow, length, columns, threads);
  if (columns <= settings.blockSize) return least;

  constexpr std::int64_t kUnit = 64 / sizeof(T);
  const auto roundUp = [](std::int64_t count) { return (count + kUnit - 1) / kUnit * kUnit; };
  const std::int64_t nb = settings.blockSize;
  const std::int64_t tile = roundUp(nb) * nb;
  const std::int64_t panels = (k + nb - 1) / nb;
  const std::int64_t blocks = panels + (columns - k + nb - 1) / nb;
  const std::int64_t team = std::min<std::int64_t>(settings.threads, blocks);
  const std::int64_t slots = std::min({panels, team, std::int64_t{settings.slots}});
  const bool isJoined = isRow && !settings.packs && settings.slots >= std::min(panels, team);

  std::int64_t count = (blocks + (isJoined ? slots : panels)) * tile;
  for (std::int64_t slot = 0; slot < slots; ++slot) {
    const std::int64_t rows = length - slot * nb;
    count += settings.packs ? tile + 2 * roundUp(rows * nb)
             : isRow        ? roundUp(roundUp(nb) * rows)
                            : roundUp(rows) * nb;
  }
  if (!settings.isTransposed) return count;
  return std::max(count, std::int64_t{columns} * std::min(columns, threads));
}

#define QLAPACK_DEFINE(letter, T) template std::int64_t OrgWorkspace<T>(bool, int, int, int, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
