#include "lapack/cholesky/potrf_tuning.h"

#include "frame/element.h"

namespace qlapack {

template <class T>
int PotrfTune(int n, int threads, int kind) {
  switch (kind) {
    case kPotrfThreads:
      return threads;
    case kPotrfTileOrder:
      return threads == 1 ? 256 : n < 400 ? 32 : n < 1500 ? 64 : n < 3000 ? 128 : 256;
    case kPotrfPackedPanels:
      return 0;
    case kPotrfMinimalOrder:
      return 60;
    default:
      return 0;
  }
}
#define QLAPACK_DEFINE(letter, T) template int PotrfTune<T>(int, int, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
