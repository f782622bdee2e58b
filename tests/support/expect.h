// What the tests of many routines expect, written once.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <string>
#include <vector>

#include "frame/element.h"
#include "support/probes.h"

namespace qlapack {

/// The largest difference in units of rounding; without end where one value is NaN and the other
/// is not the same NaN.
template <class T>
double Difference(const std::vector<T>& x, const std::vector<T>& y) {
  double largest = 0;
  double difference = 0;
  for (std::size_t i = 0; i < x.size(); ++i) {
    if (std::memcmp(&x[i], &y[i], sizeof(T)) == 0) continue;
    if (std::isnan(std::abs(x[i] - y[i]))) return std::numeric_limits<double>::infinity();
    difference = std::max<double>(difference, std::abs(x[i] - y[i]));
  }
  for (const T& value : x) {
    if (std::abs(value) > largest) largest = std::abs(value);
  }
  return difference == 0 ? 0 : difference / largest / std::numeric_limits<Real<T>>::epsilon();
}

/// Makes a call with one bad argument: it has to give INFO, and report the same once.
template <class T, class Call>
void ExpectReport(const char* routine, int badArgument, bool isNull, Call call) {
  SCOPED_TRACE(testing::Message() << routine << ", argument " << badArgument);
  probes::TakeReports();
  int info = 99;
  call(&info);
  EXPECT_EQ(info, -badArgument);
  const std::string name = std::string(1, ElementTraits<T>::kLetter) + routine;
  EXPECT_EQ(probes::TakeReports(),
            (std::vector<probes::Report>{{name, badArgument + (isNull ? 100000 : 0)}}));
}

}  // namespace qlapack
