#include "lapack/lu/getrf_tuning.h"

#include "frame/element.h"

namespace qlapack {

template <class T>
int GetrfTune(int m, int, int threads, int kind) {
  switch (kind) {
    case kGetrfThreads:
      return threads;
    case kGetrfPanelTeam:
      return 1;
    case kGetrfUpdateTeam:
      return 1;
    case kGetrfBlockSize:
      return m < 1000 ? 32 : m < 3000 ? 64 : 128;
    case kGetrfPackedPanels:
      return 1;
    case kGetrfMinimalSize:
      return 200;
    default:
      return -1;
  }
}
#define QLAPACK_DEFINE(letter, T) template int GetrfTune<T>(int, int, int, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
