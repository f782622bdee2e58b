#include <gtest/gtest.h>

#include "qlapack.h"

namespace {

int calls = 0;

}  // namespace

/// The program's own factorization, which takes the place of the library's one.
void dgetrf_(const int*, const int*, double*, const int*, int*, int* info) {
  ++calls;
  *info = 7;
}

TEST(Gesv, CallsTheProgramsOwnGetrf) {
  const int one = 1;
  double a = 1;
  double b = 1;
  int ipiv = 0;
  int info = 0;
  dgesv_(&one, &one, &a, &one, &ipiv, &b, &one, &info);
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(info, 7);
}
