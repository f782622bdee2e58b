// Checks of how a routine reports a bad argument.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "frame/element.h"
#include "support/probes.h"

namespace qlapack {

/// Calls with one bad argument: the call gives INFO, and the only report has to name the same.
template <class T, class Call>
void ExpectReport(const char* routine, int badArgument, bool isNull, Call call) {
  SCOPED_TRACE(testing::Message() << routine << ", argument " << badArgument);
  probes::TakeReports();
  int info = 99;
  call(&info);
  EXPECT_EQ(info, -badArgument);
  const std::string name = std::string(1, ElementTraits<T>::kLetter) + routine;
  EXPECT_EQ(probes::TakeReports(),
            (std::vector<probes::Report>{{name, badArgument + (isNull ? kNullArgument : 0)}}));
}

}  // namespace qlapack
