// The circumstances in which every routine has to give the same result.
#pragma once

#include <gtest/gtest.h>
#include <omp.h>

#include "support/matrices.h"
#include "support/probes.h"

namespace qlapack {

/// Runs a routine of the LAPACK behind the library, which may start threads for a few rows.
template <class Call>
void OnOneThread(const Call& call) {
  const int threads = omp_get_max_threads();
  omp_set_num_threads(1);
  call();
  omp_set_num_threads(threads);
}

/// Runs the check with several thread counts and all policies.
template <class Check>
void ForEachSetting(const Check& check) {
  for (const int threads : {1, 2, 4, 8}) {
    for (const int policy : {ThreadPolicyAll, ThreadPolicyAuto, ThreadPolicyTuned}) {
      SCOPED_TRACE(testing::Message() << threads << " threads, policy " << policy);
      const probes::Threads scope(threads, policy);
      check();
    }
  }
}

/// Runs the check with each of its allocations failing in turn. All memory has to come back.
template <class Check>
void WithEachAllocationFailing(const Check& check) {
  int failing = 0;
  do {
    SCOPED_TRACE(testing::Message() << "allocation " << failing + 1 << " fails");
    probes::FailAllocation(++failing);
    check();
  } while (probes::StopFailing() >= failing);
  EXPECT_GT(failing, 1) << "nothing was allocated";
  EXPECT_EQ(probes::LiveBlocks(), 0);
}

/// Runs the check on two threads of a region that is the program's own: where regions within
/// regions may not be opened, and where they may.
/// The check calls the BLAS and LAPACK behind the library in sections `critical(reference)`: not
/// every one that may lie there bears two threads at a time.
template <class Check>
void InsideParallelRegions(const Check& check) {
  for (const int levels : {1, 2}) {
    SCOPED_TRACE(testing::Message() << levels << " levels of regions");
    omp_set_max_active_levels(levels);
#pragma omp parallel num_threads(2)
    check();
  }
  omp_set_max_active_levels(1);
}

/// Runs call(x) some times on the same numbers: timing must not show in the result.
template <class T, class Call>
void ExpectTheSameBitsInEveryRun(const TestMatrix<T>& input, const Call& call) {
  const probes::Threads scope(4);
  TestMatrix<T> first = input;
  call(first);
  for (int run = 0; run < 8; ++run) {
    TestMatrix<T> again = input;
    call(again);
    ASSERT_TRUE(HasSameBits(again, first)) << "run " << run;
  }
}

}  // namespace qlapack
