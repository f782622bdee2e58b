/*
 * Checks that QLAPACKGetVersion fills a record with the expected texts and refuses null.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "qlapack.h"

namespace {

TEST(Version, FillsOnlyTheBytesOfItsTexts) {
  VersionRecord version;
  std::memset(&version, '#', sizeof version);

  EXPECT_EQ(QLAPACKGetVersion(&version), 0);

  EXPECT_STREQ(version.productName, "Tessary-orv");
  EXPECT_STREQ(version.productVersion, "1.7.0");
  EXPECT_STREQ(version.componentName, "tessary-orv-lapack");
  EXPECT_STREQ(version.componentVersion, "1.7.0");
  // The text takes bytes 0 to 4 and its final zero byte 5, so byte 6 keeps its filling.
  EXPECT_EQ(version.componentVersion[6], '#');
  EXPECT_EQ(version.componentVersion[99], '#');
}

TEST(Version, RefusesNull) { EXPECT_EQ(QLAPACKGetVersion(nullptr), 1); }

}  // namespace
