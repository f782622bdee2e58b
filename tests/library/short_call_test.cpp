// When a call stays on the calling thread for the sake of the BLAS behind the library.
#include <gtest/gtest.h>

#include <vector>

#include "qlapack.h"
#include "support/probes.h"

namespace {

using probes::Blas;

/// A dense matrix of order n whose diagonal dominates.
std::vector<double> Dominant(int n) {
  // The other elements of a row add up to n - 1, less than the 2n on the diagonal, so the
  // symmetric matrix is positive definite and potrf must return 0.
  std::vector<double> a(n * n, 1);
  for (int i = 0; i < n; ++i) a[i + i * n] = 2 * n;
  return a;
}

void Potrf(int n) {
  int info = 99;
  dpotrf_("U", &n, Dominant(n).data(), &n, &info);
  EXPECT_EQ(info, 0);
}

void Getri(int n) {
  std::vector<int> pivots(n);
  // Pivots count from 1, so these interchange nothing. The dominant matrix itself serves as the
  // factors L and U, whose diagonal has no zero.
  for (int i = 0; i < n; ++i) pivots[i] = i + 1;
  int info = 99;
  dgetri_(&n, Dominant(n).data(), &n, pivots.data(), std::vector<double>(n).data(), &n, &info);
  EXPECT_EQ(info, 0);
}

void Pttrf(int n) {
  int info = 99;
  // The temporary vectors live until the call has returned. With 4 on the diagonal and 1 beside it
  // the matrix is positive definite.
  dpttrf_(&n, std::vector<double>(n, 4).data(), std::vector<double>(n, 1).data(), &info);
  EXPECT_EQ(info, 0);
}

TEST(ShortCall, StaysAloneOnlyWhereTheBlasHasSeveralThreadsOfItsOwn) {
  const struct {
    void (*call)(int);
    int order;
    Blas::Kind kind;
    int threadsOfBlas, policy, regions;
  } kCases[] = {
      {Potrf, 500, Blas::kOwnThreads, 4, ThreadPolicyTuned, 0},
      {Potrf, 500, Blas::kOwnThreads, 4, ThreadPolicyAuto, 0},
      {Potrf, 500, Blas::kOwnThreads, 4, ThreadPolicyAll, 1},
      {Potrf, 500, Blas::kOwnThreads, 1, ThreadPolicyTuned, 1},
      {Potrf, 500, Blas::kOpenMp, 4, ThreadPolicyTuned, 1},
      {Potrf, 500, Blas::kSerial, 1, ThreadPolicyTuned, 1},
      {Getri, 400, Blas::kOwnThreads, 4, ThreadPolicyTuned, 0},
      {Getri, 1000, Blas::kOwnThreads, 4, ThreadPolicyTuned, 1},
      {Pttrf, 100'000, Blas::kOwnThreads, 4, ThreadPolicyTuned, 0},
      {Pttrf, 2'000'000, Blas::kOwnThreads, 4, ThreadPolicyTuned, 1},
  };
  for (const auto& c : kCases) {
    const Blas blas(c.kind, c.threadsOfBlas);
    const probes::Threads scope(4, c.policy);
    // Forgets the regions counted so far, so that the number below belongs to this call alone.
    probes::TakeRegions();
    c.call(c.order);
    EXPECT_EQ(probes::TakeRegions(), c.regions) << "case " << &c - kCases;
  }
}

}  // namespace
