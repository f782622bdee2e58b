#include <cstring>

#include "qlapack.h"

int QLAPACKGetVersion(VersionRecord* version) {
  if (version == nullptr) return 1;
  std::strcpy(version->productName, "Tessary-orv");
  std::strcpy(version->productVersion, "1.7.0");
  std::strcpy(version->componentName, "tessary-orv-lapack");
  std::strcpy(version->componentVersion, "1.7.0");
  return 0;
}
