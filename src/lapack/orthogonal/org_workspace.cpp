/*
 * Computes how many elements of workspace a call that forms Q reports, from its shape, thread
 * count and precision. Tables give a panel width and the number of panels held ready at once, and
 * OrgWorkspace adds up the products, triangular factors and reflector copies that follow from
 * them. Nothing is allocated here. FormByBlocks takes its width from a PanelPlan and allocates its
 * own room, so a changed number here alters the answer in work[0], not how that code cuts the
 * matrix.
 */
#include "lapack/orthogonal/org_workspace.h"

#include <algorithm>

#include "frame/units.h"
#include "frame/workspace.h"

namespace qlapack {
namespace {

// Upper ends of the thread ranges, in the order of the three columns of kWidths and of the arrays
// in OwnPanels, so all of them must change together.
constexpr int kThreads[] = {24, 48, 96};

// clang-format off
constexpr PanelWidths<3> kWidths[] = {
  {  400, {{ 32,  32,  32}, { 24,  24,  24}, { 16,  24,  24}, { 12,  12,  12}}},
  {  500, {{ 32,  32,  32}, { 16,  24,  24}, { 16,  24,  24}, { 16,  12,  12}}},
  {  600, {{ 32,  32,  32}, { 16,  24,  32}, { 16,  24,  24}, { 20,  12,  12}}},
  {  800, {{ 32,  48,  32}, { 24,  24,  32}, { 24,  24,  24}, { 24,  12,  12}}},
  { 1000, {{ 32,  48,  32}, { 32,  16,  24}, { 32,  16,  24}, { 28,  16,  12}}},
  { 1500, {{ 48,  32,  32}, { 48,  24,  24}, { 48,  24,  24}, { 28,  24,  12}}},
  { 2000, {{ 64,  32,  48}, { 64,  32,  16}, { 40,  32,  16}, { 40,  32,  16}}},
  { 2500, {{ 80,  48,  48}, { 48,  40,  16}, { 48,  40,  16}, { 32,  24,  20}}},
  { 3000, {{ 96,  48,  48}, { 56,  48,  24}, { 56,  48,  24}, { 36,  28,  20}}},
  { 4000, {{ 80,  64,  32}, { 72,  40,  24}, { 72,  40,  32}, { 52,  36,  28}}},
  { 5000, {{ 96,  80,  32}, { 64,  48,  24}, { 64,  48,  32}, { 48,  44,  36}}},
  { 6000, {{112,  96,  32}, { 72,  48,  48}, { 72,  56,  48}, { 60,  56,  44}}},
  { 7000, {{128, 112,  32}, { 72,  64,  48}, { 88,  64,  48}, { 56,  44,  52}}},
  { 8000, {{144, 128,  32}, { 80,  72,  56}, { 80,  72,  64}, { 52,  52,  60}}},
  { 9000, {{112, 144,  64}, { 88,  56,  64}, { 80,  56,  56}, { 60,  56,  60}}},
  {10000, {{128,  96,  96}, { 96,  88,  80}, { 96,  88,  80}, { 52,  48,  60}}},
  {12000, {{ 96,  80,  96}, { 72,  64,  48}, { 96,  64,  48}, { 80,  52,  40}}},
  {15000, {{112,  96, 112}, { 84,  68,  64}, { 96,  64,  56}, {100,  60,  44}}},
  {18000, {{128,  96, 112}, { 92,  88,  64}, { 92,  88,  56}, { 92,  60,  48}}},
  {20000, {{120,  96, 120}, {112,  88,  72}, {112,  88,  56}, {100,  72,  52}}},
  {25000, {{136, 120, 120}, {104,  80,  88}, {104,  80,  64}, {100,  64,  52}}},
  {30000, {{140, 120, 112}, {116,  96,  88}, {116,  96,  64}, {100,  72,  64}}},
  {35000, {{140, 128, 112}, {112,  96,  88}, {112,  96,  80}, {120,  84,  68}}},
  {40000, {{136, 128, 112}, {112, 112,  96}, {116, 112,  72}, {144, 104,  72}}},
  {50000, {{288, 144, 192}, {112, 112,  96}, {132, 112,  96}, {144, 144,  72}}},
};
// clang-format on

/// By thread count, from and up to how many columns each thread had a panel of its own, if these
/// were no longer than `longest`. Elsewhere there were no more than three panels at once.
struct OwnPanels {
  int longest;
  // Both ends are inclusive: in the first entry and thread range, 801 and 8000 columns count, 800
  // and 8001 do not.
  int from[3];
  int to[3];
};
template <class T>
constexpr OwnPanels kOwnPanels =
    PerPrecision<T>(OwnPanels{40000, {801, 1001, 1001}, {8000, 10000, 10000}},
                    OwnPanels{20000, {401, 801, 801}, {4000, 10000, 10000}},
                    OwnPanels{20000, {401, 801, 1001}, {2000, 10000, 5000}},
                    OwnPanels{12000, {0, 401, 501}, {2000, 5000, 9000}});

// The result can exceed the thread count, as it is the end of a range: 30 threads may give 48. The
// caller caps it.
template <class T>
std::int64_t PanelsAtOnce(int length, int columns, int threads) {
  const OwnPanels& own = kOwnPanels<T>;
  const std::size_t t = ThresholdIndex(kThreads, threads);
  const bool isOwn = length <= own.longest && columns >= own.from[t] && columns <= own.to[t];
  return isOwn ? kThreads[t] : 3;
}

/// Whether reflectors are also kept as the matrix product reads them.
template <class T>
bool PacksReflectors(int length, int columns, int threads) {
  // Real matrices are packed only when square and, up to 48 threads, from 3000 columns on. Complex
  // ones are packed at any size, so the two zeros never decide.
  const int most = threads <= 48 ? 2999 : PerPrecision<T>(14999, 6999, 0, 0);
  return kIsComplex<T> || (length == columns && columns > most);
}

}  // namespace

template <class T>
std::int64_t OrgWorkspace(bool isRow, int length, int columns, int k, int threads) {
  // The 64-bit factor keeps the product from overflowing an int, and an empty matrix still gets
  // 32.
  const std::int64_t least = std::int64_t{32} * std::max(1, columns);
  if (threads <= 1 || k == 0 || columns < 60) return least;

  // The tables of the row factorizations differ in a single number.
  const bool isOddOne = std::is_same_v<T, double> && isRow && columns > 12000 && columns <= 15000 &&
                        threads > 24 && threads <= 48;
  const std::int64_t nb = isOddOne ? 72 : PanelWidth<T>(kThreads, kWidths, columns, threads);
  if (columns <= nb) return least;

  // The elements in 64 bytes, 8 for double: there a tile of width 68 takes 72 * 68 = 4896
  // elements.
  constexpr std::int64_t kUnit = 64 / sizeof(T);
  const auto roundUp = [](std::int64_t count) { return RoundUp(count, kUnit); };
  const std::int64_t tile = roundUp(nb) * nb;
  const std::int64_t panels = (k + nb - 1) / nb;
  // The cut at k starts a new block, as in FormByBlocks: 96 columns with 40 reflectors and nb = 32
  // make 2 + 2 = 4 blocks, not 3.
  const std::int64_t blocks = panels + (columns - k + nb - 1) / nb;
  const std::int64_t useful = std::min<std::int64_t>(panels, std::min(threads, 96));
  const std::int64_t ready = std::min(useful, PanelsAtOnce<T>(length, columns, threads));
  const bool packs = PacksReflectors<T>(length, columns, threads);

  // A product for each block of columns, and a factor T for each panel or each that is ready.
  const bool sharesFactors = isRow && !packs && ready == useful;
  // With 24 blocks, 16 panels and 8 of them ready, shared factors give 32 tiles, and one for each
  // panel gives 40.
  std::int64_t count = (blocks + (sharesFactors ? ready : panels)) * tile;
  for (std::int64_t panel = 0; panel < ready; ++panel) {
    // Each panel starts nb rows further down, so its reflectors are shorter. The count stays
    // positive because ready is at most panels and Org checks that k <= columns <= length.
    const std::int64_t rows = length - panel * nb;
    // Unpacked copies are padded along the leading dimension, which is nb for rows and the
    // reflector length for columns.
    count += packs   ? tile + 2 * roundUp(rows * nb)
             : isRow ? roundUp(roundUp(nb) * rows)
                     : roundUp(rows) * nb;
  }

  // Large square matrices were turned over, by all threads.
  const int mostInPlace = PerPrecision<T>(1000, 400, 400, threads <= 48 ? 200 : 400);
  if (!isRow || length != columns || columns <= mostInPlace) return count;
  // The larger need is taken, not the sum. With more threads than columns, the second one stops at
  // the size of the whole matrix.
  return std::max(count, std::int64_t{columns} * std::min(columns, threads));
}

#define QLAPACK_DEFINE(letter, T) template std::int64_t OrgWorkspace<T>(bool, int, int, int, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
