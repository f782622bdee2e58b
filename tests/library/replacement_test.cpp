// A program may bring its own definition of a routine: others of the library then call that one.
#include <gtest/gtest.h>

#include "qlapack.h"

namespace {

int solutions = 0;
bool isAskedForTwoStages = false;

}  // namespace

void dgetrf_(const int*, const int*, double*, const int*, int*, int* info) { *info = 7; }

void dpotrf_(const char*, const int*, double*, const int*, int* info) { *info = 9; }

void dptts2_(const int*, const int*, const double*, const double*, double*, const int*) {
  ++solutions;
}

void dsytrd_2stage_(const char*, const char*, const int*, double*, const int*, double*, double*,
                    double*, double*, const int*, double*, const int*, int*) {
  isAskedForTwoStages = true;
}

TEST(Gesv, CallsTheProgramsOwnGetrf) {
  const int one = 1;
  double a = 1, b = 1;
  int ipiv = 0, info = 0;
  dgesv_(&one, &one, &a, &one, &ipiv, &b, &one, &info);
  EXPECT_EQ(info, 7);
}

TEST(Ppsv, CallsTheProgramsOwnPotrf) {
  const int one = 1;
  double a = 1, b = 1;
  int info = 0;
  dppsv_("U", &one, &one, &a, &b, &one, &info);
  EXPECT_EQ(info, 9);
}

TEST(Ptsv, CallsTheProgramsOwnPtts2WhereThereIsSomethingToSolve) {
  const int one = 1, none = 0;
  double d = 1, e = 0, b = 1;
  int info = 7;
  dptsv_(&one, &one, &d, &e, &b, &one, &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(solutions, 1);
  dptsv_(&none, &one, &d, &e, &b, &one, &info);
  dptsv_(&one, &none, &d, &e, &b, &one, &info);
  EXPECT_EQ(solutions, 1);
}

/// Those of other libraries refuse to give Q, and may end the program.
TEST(Syevd, DoesWithoutTheProgramsSytrd2Stage) {
  const int n = 10000, query = -1;
  double a = 0, w = 0, work = 0;
  int iwork = 0, info = 7;
  dsyevd_("N", "L", &n, &a, &n, &w, &work, &query, &iwork, &query, &info);
  EXPECT_EQ(info, 0);
  EXPECT_FALSE(isAskedForTwoStages);
}
