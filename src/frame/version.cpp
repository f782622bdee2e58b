/*
 * Fills the caller's record with names and the library version; returns 1 for a null record, else
 * 0.
 */
#include <cstring>

#include "qlapack.h"

int QLAPACKGetVersion(VersionRecord* version) {
  if (version == nullptr) return 1;
  std::strcpy(version->productName, "Tessary-orv");
  std::strcpy(version->productVersion, QLAPACK_VERSION);
  std::strcpy(version->componentName, "tessary-orv-lapack");
  std::strcpy(version->componentVersion, QLAPACK_VERSION);
  return 0;
}
