/*
 * Checks that CheckArguments names one fault per call: null pointers before bad values, as 100000
 * plus the position.
 */
#include "frame/arguments.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "support/probes.h"

namespace qlapack {
namespace {

using probes::Report;
using probes::TakeReports;

bool Check(const int* m, const double* a, const int* lda, int* info) {
  return CheckArguments<double>("GETRX", info, {m, a, lda}, [&] {
    return *m < 0 ? 1 : *lda < std::max(1, *m) ? 3 : 0;
  });
}

TEST(CheckArguments, ReportsTheFirstFaultOnly) {
  const int two = 2, negative = -1;
  const double a = 0;
  // Neither 0 nor an error code, so that a good call must store its 0.
  int info = 7;

  EXPECT_TRUE(Check(&two, &a, &two, &info));
  EXPECT_EQ(info, 0);
  EXPECT_TRUE(TakeReports().empty());

  // The null info, argument 4, comes before the other three.
  EXPECT_FALSE(Check(nullptr, nullptr, nullptr, nullptr));
  EXPECT_EQ(TakeReports(), (std::vector<Report>{{"DGETRX", 100004}}));

  // The null a, argument 2, outranks the negative m, argument 1.
  EXPECT_FALSE(Check(&negative, nullptr, nullptr, &info));
  EXPECT_EQ(info, -2);
  EXPECT_EQ(TakeReports(), (std::vector<Report>{{"DGETRX", 100002}}));

  EXPECT_FALSE(Check(&two, &a, &negative, &info));
  EXPECT_EQ(info, -3);
  EXPECT_EQ(TakeReports(), (std::vector<Report>{{"DGETRX", 3}}));
}

}  // namespace
}  // namespace qlapack
