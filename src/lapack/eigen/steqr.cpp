// ?STEQR: eigenvalues and eigenvectors of a symmetric tridiagonal matrix T by the QL iteration.
//
//     until T is diagonal:
//       T := G^T T G,  with the rotations G of one sweep
//       Z := Z G
//     sort the eigenvalues, and the columns of Z with them
//
// T needs a moment for each sweep, Z all the time. So one thread goes on with T and records the
// rotations, while the others apply them to Z, to a few rows at a time and many sweeps at once.

#include "lapack/eigen/steqr.h"

#include <algorithm>

#include "frame/arguments.h"
#include "frame/buffer.h"
#include "frame/lapack.h"
#include "frame/options.h"
#include "lapack/eigen/steqr_graph.h"
#include "lapack/eigen/steqr_iteration.h"
#include "lapack/eigen/steqr_rotations.h"
#include "tiles/matrix.h"

namespace qlapack {
namespace {

/// Z in real numbers: a rotation treats the parts of a complex number alike.
template <class R>
struct RealColumns {
  R* data;
  std::int64_t rows;
  std::int64_t ld;

  R* operator()(std::int64_t i, std::int64_t j) const { return data + i + j * ld; }
};

/// One thread iterates, and each stripe of Z may have one as well.
int ThreadsFor(int n, int stripes) {
  constexpr int kLeastOrder = 100;  // a smaller problem is solved before other threads have begun
  const ThreadBudget budget = AskThreadBudget();
  return TunedThreadRule(budget, n < kLeastOrder ? 1 : std::min(budget.threads, stripes + 1));
}

/// The eigenvectors in the making, with the work memory of a call.
template <class R>
class Eigenvectors {
 public:
  Eigenvectors(int n, const RealColumns<R>& z)
      : n_(n),
        z_(z),
        stripes_((z.rows + Panel<R>::kRows - 1) / Panel<R>::kRows),
        threads_(ThreadsFor(n, stripes_)),
        graph_(stripes_, RotationRing<R>::kWindow),
        ring_(n),
        panels_(AllocateZeroed<R>(threads_ * Panel<R>::Room(n))),
        partners_(AllocateBuffer<int>(n)) {}
  bool IsAllocated() const {
    return graph_.IsAllocated() && ring_.IsAllocated() && panels_ && partners_;
  }

  /// Makes d the eigenvalues, and multiplies the eigenvectors into Z.
  void Iterate(R* d, R* e) {
    QlIteration<R> iteration(n_, d, e);
    OnWorkers(threads_, [&](int member, int) {
      const Panel<R> panel(panels_.get() + member * Panel<R>::Room(n_));
      WorkOn(graph_, [&](const SteqrTask& task) {
        if (task.stripe == SteqrTask::kIteration) {
          if (!iteration.Record(ring_.Begin(task.batch))) graph_.EndWith(task);
        } else {
          const std::int64_t row = std::int64_t{task.stripe} * Panel<R>::kRows;
          panel.Rotate(ring_[task.batch], z_(row, 0), z_.ld,
                       std::min<std::int64_t>(Panel<R>::kRows, z_.rows - row));
        }
      });
    });
  }

  /// Sorts by selection, which moves few columns.
  void Sort(R* d) {
    for (int i = 0; i < n_; ++i) {
      partners_[i] = std::min_element(d + i, d + n_) - d;
      std::swap(d[i], d[partners_[i]]);
    }
    OnWorkers(threads_, [&](int member, int members) {
      const Range rows = ShareInUnits(z_.rows, Panel<R>::kRows, members, member);
      for (int i = 0; i < n_; ++i) {
        if (partners_[i] == i) continue;
        std::swap_ranges(z_(rows.begin, i), z_(rows.end, i), z_(rows.begin, partners_[i]));
      }
    });
  }

 private:
  const int n_;
  const RealColumns<R> z_;
  const int stripes_;
  const int threads_;
  SteqrTaskDag graph_;
  RotationRing<R> ring_;
  const Buffer<R> panels_;      // one for each thread; rows that Z doesn't fill are rotated as well
  const Buffer<int> partners_;  // the column with which each one changes places
};

/// INFO: the off-diagonal elements that didn't become zero.
template <class R>
int NonZeros(int n, const R* e) {
  return n - 1 - std::count(e, e + n - 1, R(0));
}

template <class T>
int SteqrWithVectors(const char* compz, int n, Real<T>* d, Real<T>* e, T* z, int ldz,
                     Real<T>* work) {
  using R = Real<T>;
  constexpr int kParts = kIsComplex<T> ? 2 : 1;
  Eigenvectors<R> eigenvectors(
      n, {reinterpret_cast<R*>(z), std::int64_t{n} * kParts, std::int64_t{ldz} * kParts});
  int info = 0;
  if (!eigenvectors.IsAllocated()) {
    OrvInform(
        "STEQR_ORV_THREAD: memory allocation failed for work arrays, steqr netlib will be used");
    fortran::steqr<T>(compz, &n, d, e, z, &ldz, work, &info, 1);
    return info;
  }
  if (IsOneOf(compz, "I")) {
    const T zero = 0, one = 1;
    Laset("F", &n, &n, &zero, &one, z, &ldz);
  }
  eigenvectors.Iterate(d, e);
  info = NonZeros(n, e);
  if (info == 0) eigenvectors.Sort(d);
  return info;
}

template <class R>
int SteqrValuesOnly(int n, R* d, R* e) {
  QlIteration<R>(n, d, e).Run();
  const int info = NonZeros(n, e);
  if (info == 0) {
    for (R* next = d; next != d + n; ++next) std::iter_swap(next, std::min_element(next, d + n));
  }
  return info;
}

}  // namespace

template <class T>
void Steqr(const char* compz, const int* n, Real<T>* d, Real<T>* e, T* z, const int* ldz,
           Real<T>* work, int* info) {
  const bool isValid = CheckArguments<T>("STEQR", info, {compz, n, d, e, z, ldz, work}, [&] {
    const int smallestLdz = IsOneOf(compz, "N") ? 1 : std::max(1, *n);
    return !IsOneOf(compz, "NVI") ? 1 : *n < 0 ? 2 : *ldz < smallestLdz ? 6 : 0;
  });
  if (!isValid || *n == 0) return;
  *info = IsOneOf(compz, "N") ? SteqrValuesOnly(*n, d, e)
                              : SteqrWithVectors(compz, *n, d, e, z, *ldz, work);
}

#define QLAPACK_DEFINE(letter, T) \
  template void Steqr(const char*, const int*, Real<T>*, Real<T>*, T*, const int*, Real<T>*, int*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
