// One call of every routine, for tests of what all of them have in common.
#pragma once

#include <algorithm>
#include <functional>
#include <numeric>
#include <vector>

#include "qlapack.h"
#include "support/guarded_allocator.h"
#include "support/matrices.h"

namespace qlapack {

/// Who reads or writes behind it ends the process.
template <class T>
using GuardedVector = std::vector<T, GuardedAllocator<T>>;

/// Arguments that suit every routine: all matrices are well conditioned and of order n.
template <class T>
struct Operands {
  // The initializers run in the order in which the members are declared, not as listed here. So
  // work must be declared before rwork and lwork, lwork before half, and iwork before liwork, as
  // each takes its size from the one before. For n = 10, work has 200 + 2000 + 9000 = 11200
  // entries and half is 5600.
  explicit Operands(int n)
      : n(n),
        a(Guarded(RandomPositiveDefinite<T>(n, n))),
        b(Guarded(RandomMatrix<T>(n, n, n))),
        below(n, T(1)),
        above(n, T(1)),
        above2(n, T(0)),
        diagonal(n, T(4)),
        tau(n, T(0)),
        work(2 * n * n + 200 * n + 9000),
        d(n, Real<T>(4)),
        e(n, Real<T>(1) / 2),
        rwork(work.size()),
        pivots(n),
        iwork(10 * n + 10),
        lwork(work.size()),
        half(lwork / 2),
        liwork(iwork.size()) {
    packed.reserve(n * (n + 1) / 2);
    // Packs the lower triangle column by column, as "L" in ppsv expects. Column j runs from its
    // diagonal entry to its end: for n = 3 these are the entries 0 to 2, 4 to 5 and 8 of a, six in
    // all. This needs a to have the leading dimension n.
    for (int j = 0; j < n; ++j) packed.insert(packed.end(), &a[j + j * n], a.data() + (j + 1) * n);
    // Pivots count from 1, so these values swap nothing. Routines such as getri and gttrs read
    // them without a factorization before, and entries out of range would send them outside their
    // arrays.
    std::iota(pivots.begin(), pivots.end(), 1);
  }

  static GuardedVector<T> Guarded(const TestMatrix<T>& x) { return {x.data.begin(), x.data.end()}; }

  /// All that a routine may have written, apart from work memory.
  std::vector<T> Results() const {
    // INFO comes first, so runs that differ only in their status compare as different. For n = 2
    // the result has 1 + 4 + 3 + 4 + 10 + 4 = 26 numbers, in an order that does not depend on the
    // routine.
    std::vector<T> results = {T(info)};
    for (const auto* x : {&a, &packed, &b, &below, &above, &above2, &diagonal, &tau}) {
      results.insert(results.end(), x->begin(), x->end());
    }
    // These are real even if T is complex, so they can't join the list of pointers above and are
    // converted to T as they are inserted.
    results.insert(results.end(), d.begin(), d.end());
    results.insert(results.end(), e.begin(), e.end());
    return results;
  }

  // The routines take even sizes by address, so the counts are members that live as long as the
  // arrays they describe.
  const int n, one = 1;
  // The values suit routines that expect factors as well as those that make them. With tau = 0
  // each reflector is the identity, and the diagonal of 4 outweighs its neighbours, 1 + 1.
  GuardedVector<T> a, packed, b, below, above, above2, diagonal, tau, work;
  GuardedVector<Real<T>> d, e, rwork;
  GuardedVector<int> pivots, iwork;
  // The two-stage reductions take two work arrays. They get the front and the back half of work,
  // each with this length.
  const int lwork, half, liwork;
  int info = 0;
};

template <class T>
struct Routine {
  const char* name;
  // The call overwrites its operands. A second call on the same ones starts from the results of
  // the first, so a comparison of runs needs fresh operands for each.
  std::function<void(Operands<T>&)> call;
};

/// All routines of a precision, by their names for real matrices.
template <class T>
std::vector<Routine<T>> EveryRoutine() {
  using X = Operands<T>;
  const auto factorization = [](auto* routine) {
    // The returned lambda outlives the parameter, so it keeps its own copy of the function
    // pointer.
    return [routine](X& x) {
      routine(&x.n, &x.n, x.a.data(), &x.n, x.tau.data(), x.work.data(), &x.lwork, &x.info);
    };
  };
  const auto generation = [](auto* routine) {
    return [routine](X& x) {
      // The three sizes are rows, columns and reflectors, so the full square Q is formed in place
      // of a.
      routine(&x.n, &x.n, &x.n, x.a.data(), &x.n, x.tau.data(), x.work.data(), &x.lwork, &x.info);
    };
  };
  const auto application = [](auto* routine) {
    return [routine](X& x) {
      // Applies Q from the left, not transposed, to b. The reflectors are read from a, and the
      // product replaces b.
      routine("L", "N", &x.n, &x.n, &x.n, x.a.data(), &x.n, x.tau.data(), x.b.data(), &x.n,
              x.work.data(), &x.lwork, &x.info);
    };
  };
  const auto syev = [](X& x) {
    // The complex routines take rwork as a further argument, so one call can't fit both
    // signatures. The branch that does not suit T is discarded before its call is checked, and the
    // null pointers only fill the places of precisions that it never selects.
    if constexpr (kIsComplex<T>) {
      PerPrecision<T>(nullptr, nullptr, cheev_, zheev_)("V", "L", &x.n, x.a.data(), &x.n,
                                                        x.d.data(), x.work.data(), &x.lwork,
                                                        x.rwork.data(), &x.info);
    } else {
      PerPrecision<T>(ssyev_, dsyev_, nullptr, nullptr)(
          "V", "L", &x.n, x.a.data(), &x.n, x.d.data(), x.work.data(), &x.lwork, &x.info);
    }
  };
  const auto syevd = [](X& x) {
    if constexpr (kIsComplex<T>) {
      // The length of work also serves for rwork, which has as many entries. The integer work
      // array has a length of its own.
      PerPrecision<T>(nullptr, nullptr, cheevd_, zheevd_)(
          "V", "L", &x.n, x.a.data(), &x.n, x.d.data(), x.work.data(), &x.lwork, x.rwork.data(),
          &x.lwork, x.iwork.data(), &x.liwork, &x.info);
    } else {
      PerPrecision<T>(ssyevd_, dsyevd_, nullptr, nullptr)("V", "L", &x.n, x.a.data(), &x.n,
                                                          x.d.data(), x.work.data(), &x.lwork,
                                                          x.iwork.data(), &x.liwork, &x.info);
    }
  };
  const auto pttrs = [](X& x) {
    // The pack is empty for real matrices and holds one leading argument for complex ones, whose
    // routine must also be told which triangle the off-diagonal entries belong to. The rest of the
    // list is shared.
    const auto call = [&](auto routine, auto... uplo) {
      // Takes d and below as a finished factorization and solves for the first column of b alone.
      routine(uplo..., &x.n, &x.one, x.d.data(), x.below.data(), x.b.data(), &x.n, &x.info);
    };
    if constexpr (kIsComplex<T>) {
      call(PerPrecision<T>(nullptr, nullptr, cpttrs_, zpttrs_), "L");
    } else {
      call(PerPrecision<T>(spttrs_, dpttrs_, nullptr, nullptr));
    }
  };
  const auto ptts2 = [](X& x) {
    const auto call = [&](auto routine, auto... iuplo) {
      // This routine has no INFO argument, so info keeps its initial 0 in the results.
      routine(iuplo..., &x.n, &x.one, x.d.data(), x.below.data(), x.b.data(), &x.n);
    };
    if constexpr (kIsComplex<T>) {
      // The choice of triangle is an integer here, passed by address, and 1 means upper. As below
      // holds ones, which equal their conjugates, the upper and the lower reading describe the
      // same matrix.
      call(PerPrecision<T>(nullptr, nullptr, cptts2_, zptts2_), &x.one);
    } else {
      call(PerPrecision<T>(sptts2_, dptts2_, nullptr, nullptr));
    }
  };
  // clang-format off
  return {
      {"getrf", [](X& x) { PerPrecision<T>(sgetrf_, dgetrf_, cgetrf_, zgetrf_)(&x.n, &x.n, x.a.data(), &x.n, x.pivots.data(), &x.info); }},
      {"getri", [](X& x) { PerPrecision<T>(sgetri_, dgetri_, cgetri_, zgetri_)(&x.n, x.a.data(), &x.n, x.pivots.data(), x.work.data(), &x.lwork, &x.info); }},
      {"gesv", [](X& x) { PerPrecision<T>(sgesv_, dgesv_, cgesv_, zgesv_)(&x.n, &x.n, x.a.data(), &x.n, x.pivots.data(), x.b.data(), &x.n, &x.info); }},
      {"potrf", [](X& x) { PerPrecision<T>(spotrf_, dpotrf_, cpotrf_, zpotrf_)("L", &x.n, x.a.data(), &x.n, &x.info); }},
      {"potri", [](X& x) { PerPrecision<T>(spotri_, dpotri_, cpotri_, zpotri_)("L", &x.n, x.a.data(), &x.n, &x.info); }},
      {"ppsv", [](X& x) { PerPrecision<T>(sppsv_, dppsv_, cppsv_, zppsv_)("L", &x.n, &x.n, x.packed.data(), x.b.data(), &x.n, &x.info); }},
      {"trtrs", [](X& x) { PerPrecision<T>(strtrs_, dtrtrs_, ctrtrs_, ztrtrs_)("L", "N", "N", &x.n, &x.n, x.a.data(), &x.n, x.b.data(), &x.n, &x.info); }},
      {"gttrf", [](X& x) { PerPrecision<T>(sgttrf_, dgttrf_, cgttrf_, zgttrf_)(&x.n, x.below.data(), x.diagonal.data(), x.above.data(), x.above2.data(), x.pivots.data(), &x.info); }},
      {"gttrs", [](X& x) { PerPrecision<T>(sgttrs_, dgttrs_, cgttrs_, zgttrs_)("N", &x.n, &x.n, x.below.data(), x.diagonal.data(), x.above.data(), x.above2.data(), x.pivots.data(), x.b.data(), &x.n, &x.info); }},
      {"gtsv", [](X& x) { PerPrecision<T>(sgtsv_, dgtsv_, cgtsv_, zgtsv_)(&x.n, &x.n, x.below.data(), x.diagonal.data(), x.above.data(), x.b.data(), &x.n, &x.info); }},
      {"pttrf", [](X& x) { PerPrecision<T>(spttrf_, dpttrf_, cpttrf_, zpttrf_)(&x.n, x.d.data(), x.below.data(), &x.info); }},
      {"pttrs", pttrs},
      {"ptts2", ptts2},
      {"ptsv", [](X& x) { PerPrecision<T>(sptsv_, dptsv_, cptsv_, zptsv_)(&x.n, &x.n, x.d.data(), x.below.data(), x.b.data(), &x.n, &x.info); }},
      {"geqrf", factorization(PerPrecision<T>(sgeqrf_, dgeqrf_, cgeqrf_, zgeqrf_))},
      {"geqlf", factorization(PerPrecision<T>(sgeqlf_, dgeqlf_, cgeqlf_, zgeqlf_))},
      {"gelqf", factorization(PerPrecision<T>(sgelqf_, dgelqf_, cgelqf_, zgelqf_))},
      {"gerqf", factorization(PerPrecision<T>(sgerqf_, dgerqf_, cgerqf_, zgerqf_))},
      {"orgqr", generation(PerPrecision<T>(sorgqr_, dorgqr_, cungqr_, zungqr_))},
      {"orgql", generation(PerPrecision<T>(sorgql_, dorgql_, cungql_, zungql_))},
      {"orglq", generation(PerPrecision<T>(sorglq_, dorglq_, cunglq_, zunglq_))},
      {"orgrq", generation(PerPrecision<T>(sorgrq_, dorgrq_, cungrq_, zungrq_))},
      {"ormqr", application(PerPrecision<T>(sormqr_, dormqr_, cunmqr_, zunmqr_))},
      {"ormql", application(PerPrecision<T>(sormql_, dormql_, cunmql_, zunmql_))},
      {"ormlq", application(PerPrecision<T>(sormlq_, dormlq_, cunmlq_, zunmlq_))},
      {"ormrq", application(PerPrecision<T>(sormrq_, dormrq_, cunmrq_, zunmrq_))},
      {"syev", syev},
      {"syevd", syevd},
      {"sytrd", [](X& x) { PerPrecision<T>(ssytrd_, dsytrd_, chetrd_, zhetrd_)("L", &x.n, x.a.data(), &x.n, x.d.data(), x.e.data(), x.tau.data(), x.work.data(), &x.lwork, &x.info); }},
      {"sytrd_2stage", [](X& x) { PerPrecision<T>(ssytrd_2stage_, dsytrd_2stage_, chetrd_2stage_, zhetrd_2stage_)("N", "L", &x.n, x.a.data(), &x.n, x.d.data(), x.e.data(), x.tau.data(), x.work.data(), &x.half, &x.work[x.half], &x.half, &x.info); }},
      {"sytrd_2stage V", [](X& x) { PerPrecision<T>(ssytrd_2stage_, dsytrd_2stage_, chetrd_2stage_, zhetrd_2stage_)("V", "L", &x.n, x.a.data(), &x.n, x.d.data(), x.e.data(), x.tau.data(), x.work.data(), &x.half, &x.work[x.half], &x.half, &x.info); }},
      {"lasr", [](X& x) { PerPrecision<T>(slasr_, dlasr_, clasr_, zlasr_)("L", "V", "F", &x.n, &x.n, x.e.data(), x.e.data(), x.a.data(), &x.n); }},
  };
  // clang-format on
}

}  // namespace qlapack
