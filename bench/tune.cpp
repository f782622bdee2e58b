// Runs routines with one plan after the other, and prints the best for each size and number of
// threads: the way to the settings in src/**/*_tuning.cpp for a new machine.

#include <cctype>
#include <cmath>
#include <cstdio>
#include <limits>
#include <map>

#include "experiment.h"
#include "lapack/cholesky/potrf_tuning.h"
#include "lapack/cholesky/potri_tuning.h"
#include "lapack/lu/getri_workspace.h"
#include "lapack/lu/lu_by_blocks.h"
#include "lapack/orthogonal/orthogonal.h"
#include "lapack/qr/blocks.h"
#include "lapack/reduction/sytrd_2stage_tuning.h"
#include "lapack/reduction/sytrd_tuning.h"
#include "selection.h"
#include "support/blas.h"
#include "tiles/inverse.h"
#include "timing.h"

namespace qlapack::bench {
namespace {

// ---- the routines ----------------------------------------------------------------------------

struct Plan {
  // The plans that come from Tunable::own leave this at 0; FindBest fills it in before the first
  // run.
  int threads = 0;
  int blockSize = 0;  ///< of a block column, or the order of a tile
  int window = 0;     ///< the columns of tiles, or the panels, that are kept as copies
  int panelTeam = 0;
  int packsPanels = 0;
  int stripeWidth = 0;     ///< of the neighbouring columns that belong to one thread
  int orderAlone = 0;      ///< one thread finishes alone when no more than this is left
  int orderOfOwnWork = 0;  ///< as long as more is left, threads take over work of others
  int stepsOfPart = 0;     ///< so many steps down the band are for the same thread
};

/// A matrix, and what comes with its factors.
template <class T>
struct Matrix {
  // Stays the first member: the initializers of pivots and tau below take their length from it.
  int n;
  std::vector<T> a;
  std::vector<int> pivots = std::vector<int>(n);
  std::vector<T> tau = std::vector<T>(n);
};

// One number of a Plan that the search may change. The pointer to member lets the same loop set it
// and the same loop print it, whichever field it is.
struct Setting {
  const char* name;
  int Plan::*value;
  std::vector<int> candidates;
};

// What the search has to know of a routine. The members are plain function pointers, so the
// lambdas in the table below must not capture anything.
template <class T>
struct Tunable {
  std::vector<Setting> settings;
  Plan (*own)(int n, int threads);  ///< the library's
  void (*prepare)(Matrix<T>&);      ///< makes what the routine starts from of a random matrix
  void (*run)(Matrix<T>&, const Plan&);
};

const Setting kBlockSize = {
    "block", &Plan::blockSize, {8, 16, 24, 32, 48, 64, 80, 96, 128, 160, 192, 224}};
const Setting kWindow = {"window", &Plan::window, {4, 6, 8, 10, 12, 16, 24, 32}};
const Setting kPanelTeam = {"panel team", &Plan::panelTeam, {1, 2, 4, 8}};
const Setting kPacksPanels = {"packed", &Plan::packsPanels, {0, 1}};
// Also sets blockSize, like kBlockSize, but with other candidates and under another name in the
// output.
const Setting kPanelWidth = {"panel", &Plan::blockSize, {8, 16, 24, 32}};
const Setting kStripeWidth = {"stripe", &Plan::stripeWidth, {16, 32, 64}};
const Setting kOrderAlone = {"alone", &Plan::orderAlone, {32, 64, 96, 128, 160, 224}};
// With 9999 no thread takes over work of others in a matrix up to that order, which covers the
// default sizes.
const Setting kOrderOfOwnWork = {"own", &Plan::orderOfOwnWork, {500, 1000, 1500, 2000, 3000, 9999}};
const Setting kBand = {"band", &Plan::blockSize, {32, 40, 48, 64, 80, 96, 128}};  // no narrower
const Setting kStepsOfPart = {"steps", &Plan::stepsOfPart, {1, 2, 3, 4, 6}};

template <class T>
void MakePositiveDefinite(Matrix<T>& m) {
  // A diagonal of n outweighs the n - 1 other elements of a row if those are no larger than 1. The
  // index is computed in 64 bits, as i * n passes the range of int from order 46341 on.
  for (std::int64_t i = 0; i < m.n; ++i) m.a[i + i * m.n] = m.n;
}

template <class T>
View<T> ViewOf(Matrix<T>& m) {
  // The columns are stored without gaps, so the order serves as both dimensions and as the
  // distance between columns. The view points into m.a, which must outlive it.
  return {m.a.data(), m.n, m.n, m.n};
}

template <class T>
void MakeReflectors(Matrix<T>& m) {
  // One thread and a single block as wide as the matrix. This is preparation for orgqr and ormqr
  // and is not timed, so it does not depend on the plan under test.
  FactorByBlocks(ViewOf(m), false, m.tau.data(), {1, m.n, 1});
}

/// The window is never wider than the matrix.
template <class T>
int WindowOf(const Matrix<T>& m, const Plan& plan) {
  // Rounds the number of block columns up: order 500 with blocks of 224 has (500 + 223) / 224 = 3,
  // so a window of 4 becomes 3. The block size must not be 0.
  return std::min(plan.window, (m.n + plan.blockSize - 1) / plan.blockSize);
}
template <class T>
TileTuning TilesOf(const Matrix<T>& m, const Plan& plan) {
  return {plan.threads, plan.blockSize, WindowOf(m, plan)};
}

// The tuning function is a template argument, not a parameter, so that an instance has the
// signature of Tunable::own.
template <class T, TileTuning (*kTune)(int, int)>
Plan PlanOfInverse(int n, int threads) {
  // Where PlanInverse has no plan to offer, the tuning function's answer is the starting point
  // instead.
  const TileTuning tiles = PlanInverse<T>(n, kTune).value_or(kTune(n, threads));
  return {.blockSize = tiles.tileOrder, .window = tiles.window};
}
template <class T>
Plan PlanOfPanels(int n, int threads) {
  const PanelPlan panels = PlanPanels<T>(n, n, n, {threads, ThreadPolicyTuned});
  return {.blockSize = panels.width, .window = panels.slots};
}

// There is one table for each element type, all with the same keys; main relies on that when it
// takes the names from the table for double.
template <class T>
const std::map<std::string, Tunable<T>> kTunables = {
    {"potrf",
     {{kBlockSize},
      [](int n, int threads) { return Plan{.blockSize = PotrfTune<T>(n, threads).tileOrder}; },
      MakePositiveDefinite<T>,
      [](Matrix<T>& m, const Plan& plan) {
        PotrfThreaded(Triangle::Lower, m.n, m.a.data(), m.n, {plan.threads, plan.blockSize});
      }}},
    {"potri",
     {{kBlockSize, kWindow},
      PlanOfInverse<T, PotriTune<T>>,
      [](Matrix<T>& m) {
        // The inversion starts from a Cholesky factor, so the matrix is made positive definite
        // first and then factored, both before the clock runs.
        MakePositiveDefinite(m);
        lapack::Potrf(Triangle::Lower, m.n, m.a.data(), m.n);
      },
      [](Matrix<T>& m, const Plan& plan) {
        // The factor is in the lower triangle; its adjoint view presents it as an upper one
        // without moving anything.
        InvertCholeskyByTiles(ViewOf(m).Adjoint(), TilesOf(m, plan));
      }}},
    {"getrf",
     {{kBlockSize, kPanelTeam, kPacksPanels},
      [](int n, int threads) {
        const GetrfPlan plan = PlanByBlocks<T>(n, n, threads);
        return Plan{.blockSize = plan.blockSize,
                    .panelTeam = plan.teams.panelTeam,
                    .packsPanels = plan.packsPanels};
      },
      [](Matrix<T>&) {},
      [](Matrix<T>& m, const Plan& plan) {
        // packsPanels is an int in Plan so that a Setting can point to it like the others; it
        // becomes a truth value again here.
        const LuTeamSizes teams = {plan.threads, plan.panelTeam};
        FactorLuByBlocks<T>({m.n, m.n, m.a.data(), m.n, m.pivots.data()},
                            {LuWay::ByBlocks, teams, plan.blockSize, plan.packsPanels != 0});
      }}},
    {"getri",
     {{kBlockSize, kWindow},
      PlanOfInverse<T, GetriTilesTold<T>>,
      [](Matrix<T>& m) { lapack::Getrf(m.n, m.n, m.a.data(), m.n, m.pivots.data()); },
      [](Matrix<T>& m, const Plan& plan) { InvertLuByTiles(ViewOf(m), TilesOf(m, plan)); }}},
    {"geqrf",
     {{kBlockSize, kWindow},
      [](int n, int threads) {
        const QrfPlan plan = PlanQrfGraph<T>(n, n, threads);
        return Plan{.blockSize = plan.width, .window = plan.window};
      },
      [](Matrix<T>&) {},
      [](Matrix<T>& m, const Plan& plan) {
        FactorByBlocks(ViewOf(m), false, m.tau.data(),
                       {plan.threads, plan.blockSize, WindowOf(m, plan)});
      }}},
    {"orgqr",
     {{kBlockSize, kWindow},
      PlanOfPanels<T>,
      MakeReflectors<T>,
      [](Matrix<T>& m, const Plan& plan) {
        FormQ(ViewOf(m), m.tau.data(), {plan.threads, plan.blockSize, plan.window});
      }}},
    {"ormqr",
     {{kBlockSize, kWindow},
      PlanOfPanels<T>,
      MakeReflectors<T>,
      [](Matrix<T>& m, const Plan& plan) {
        // Q is applied to a copy of the matrix that holds the reflectors. Making it belongs to the
        // timed call, but costs the same whatever the plan.
        Matrix<T> c = m;
        ApplyQ<T>(ViewOf(m), m.tau.data(), ViewOf(c), {plan.threads, plan.blockSize, plan.window});
      }}},
    {"sytrd",
     {{kPanelWidth, kStripeWidth, kOrderAlone, kOrderOfOwnWork},
      [](int n, int threads) {
        const SytrdPlan plan = PlanSytrd<T>(n, {threads, ThreadPolicyTuned});
        return Plan{.blockSize = plan.panelWidth,
                    .stripeWidth = plan.stripeWidth,
                    .orderAlone = plan.orderAlone,
                    .orderOfOwnWork = plan.orderOfOwnWork};
      },
      [](Matrix<T>&) {},
      [](Matrix<T>& m, const Plan& plan) {
        std::vector<Real<T>> d(m.n), e(m.n);
        std::vector<T> tau(m.n);
        ReduceToTridiagonal(
            Triangle::Lower, m.n, m.a.data(), m.n, d.data(), e.data(), tau.data(),
            {plan.threads, plan.blockSize, plan.stripeWidth, plan.orderAlone, plan.orderOfOwnWork});
      }}},
    {"sytrd_2stage",
     {{kBand, kStepsOfPart},
      [](int n, int threads) {
        // The band comes first, since the plan for the two stages depends on it.
        const int band = Sytrd2StageBand<T>(false, n, threads);
        const TwoStagePlan plan = PlanTwoStages(false, band, n, {threads, ThreadPolicyTuned});
        return Plan{.blockSize = band, .stepsOfPart = plan.stepsOfPart};
      },
      [](Matrix<T>&) {},
      [](Matrix<T>& m, const Plan& plan) {
        std::vector<Real<T>> d(m.n), e(m.n);
        std::vector<T> tau(m.n), hous2(4 * m.n);
        ReduceInTwoStages(VectCode::kNowhere, Triangle::Lower, m.n, m.a.data(), m.n, d.data(),
                          e.data(), tau.data(), hous2.data(),
                          {plan.threads, plan.blockSize, plan.stepsOfPart, 0});
      }}}};

// ---- the search ------------------------------------------------------------------------------

struct Timed {
  // The seconds stay infinite until a plan has really been run, which Tune uses to recognize a
  // matrix that is too small.
  Plan plan;
  double seconds;
};

/// Begins with the library's own plan. Finds the best value of one setting after the other, and
/// then again beside the others' best.
template <class T>
Timed FindBest(const Tunable<T>& routine, const Matrix<T>& start, int threads) {
  // A run of 50 ms is made three times, the fewest FastestOf allows; one of 1 ms about 20 times,
  // until the sum reaches this.
  constexpr double kEnoughSeconds = 0.02;
  Timed best = {routine.own(start.n, threads), std::numeric_limits<double>::infinity()};
  const auto attempt = [&](const Plan& plan) {
    // Passes over blocks that would cover the whole matrix and panel teams larger than the number
    // of threads. At order 200 a block of 192 is tried and 224 is not; the best so far stays as it
    // is.
    if (plan.blockSize >= start.n || plan.panelTeam > threads) return;
    const double seconds = FastestOf(kEnoughSeconds, [&] {
      // The routines overwrite their matrix, so each try gets a fresh copy, made outside the timed
      // call.
      Matrix<T> matrix = start;
      return SecondsOf([&] { routine.run(matrix, plan); });
    });
    // Only a strictly faster plan replaces the best, so in a tie the earlier one stays, beginning
    // with the library's own.
    if (seconds < best.seconds) best = {plan, seconds};
  };
  // Must precede the first attempt; the candidates inherit the number of threads from here.
  best.plan.threads = threads;
  attempt(best.plan);
  // The second round is there because the best value of one setting shifts with the others. For
  // getrf this takes at most 1 + 2 * (12 + 4 + 2) = 37 attempts, where all combinations would be
  // 96.
  for (int round = 0; round < 2; ++round) {
    for (const Setting& setting : routine.settings) {
      for (const int candidate : setting.candidates) {
        // Read anew for each candidate, so an improvement found a moment ago already counts for
        // the next one.
        Plan plan = best.plan;
        plan.*setting.value = candidate;
        attempt(plan);
      }
    }
  }
  return best;
}

template <class T>
void Tune(const std::string& name, int n, int threads) {
  const Tunable<T>& routine = kTunables<T>.at(name);
  // Set before the matrix is prepared: calls such as Potrf and Getrf there are given no number of
  // threads.
  OrvSetMaxThreads(threads);
  // Only the order and the elements are given; pivots and tau get their n zeros from the default
  // initializers.
  Matrix<T> start = {n, RandomNumbers<T>(std::int64_t{n} * n)};
  routine.prepare(start);
  const Timed best = FindBest(routine, start, threads);
  std::printf("%c%-6s %6d %7d ", std::tolower(ElementTraits<T>::kLetter), name.c_str(), n, threads);
  // No attempt was run, as the blocks of the library's plan and of all candidates were at least as
  // large as the matrix.
  if (std::isinf(best.seconds)) {
    std::printf("%9s   too small for blocks", "-");
  } else {
    std::printf("%9.3f ", 1e3 * best.seconds);
    for (const Setting& setting : routine.settings) {
      std::printf("  %s %d", setting.name, best.plan.*setting.value);
    }
  }
  std::printf("\n");
  // A search takes long, so each finished row is pushed out at once, also into a pipe or a file.
  std::fflush(stdout);
}

}  // namespace
}  // namespace qlapack::bench

int main(int count, char** values) {
  using namespace qlapack::bench;
  const Selection selection =
      Select("qlapack-tune", {values + 1, values + count}, NamesIn(kTunables<double>));
  const std::vector<Shape> sizes =
      selection.sizes.empty() ? std::vector<Shape>{200, 500, 1000, 2000} : selection.sizes;
  // Checked before anything is timed, since Tune receives only the rows of a shape as its order.
  if (!std::all_of(sizes.begin(), sizes.end(), [](const Shape& s) { return s.IsSquare(); })) {
    std::fputs("the plans are for square matrices\n", stderr);
    return 1;
  }
  // Turns the letter of a precision, known only at run time, into the instance of Tune for its
  // element type.
  const std::map<char, void (*)(const std::string&, int, int)> tune = {
      {'s', Tune<float>},
      {'d', Tune<double>},
      {'c', Tune<std::complex<float>>},
      {'z', Tune<std::complex<double>>}};
  std::printf("%-7s %6s %7s %9s   best plan\n", "routine", "size", "threads", "ms");
  for (const std::string& name : selection.routines) {
    for (const char precision : selection.precisions) {
      for (const Shape& size : sizes) {
        // The routine is the outermost loop and the number of threads the innermost, so
        // neighbouring rows show how the best plan changes with the threads.
        for (const int threads : selection.threads) tune.at(precision)(name, size.rows, threads);
      }
    }
  }
}
