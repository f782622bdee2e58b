#include "lapack/lu/getrf2_tuning.h"

#include <algorithm>

#include "frame/element.h"

namespace qlapack {

template <class T>
int Getrf2Tune(int, int, int threads, int kind) {
  switch (kind) {
    case kGetrf2TeamSize:
      return std::min(threads, 8);
    case kGetrf2LeafWidth:
      return 4;
    default:
      return -1;
  }
}

#define QLAPACK_DEFINE(letter, T) template int Getrf2Tune<T>(int, int, int, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
