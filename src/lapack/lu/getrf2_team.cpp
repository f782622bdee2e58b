#include "lapack/lu/getrf2_team.h"

#include "frame/lapack.h"
#include "frame/reference.h"

namespace qlapack {

template <class T>
int Getrf2Alone(const LuPanel<T>& panel) {
  return lapack::Getrf2(panel.rows, panel.columns, panel.a, panel.lda, panel.ipiv);
}

template <class T>
int Getrf2TeamRecursive(const LuPanel<T>& panel, int /*leafWidth*/, const Team& team,
                        PivotSlots<T>& /*slots*/) {
  team.Wait();
  const int info = team.IsLeader() ? Getrf2Alone(panel) : 0;
  team.Wait();
  return info;
}

template <class T>
int Getrf2TeamThread(const LuPanel<T>& panel, ThreadBudget) {
  return Getrf2Alone(panel);
}

#define QLAPACK_DEFINE(letter, T)                                                        \
  template int Getrf2Alone(const LuPanel<T>&);                                           \
  template int Getrf2TeamRecursive(const LuPanel<T>&, int, const Team&, PivotSlots<T>&); \
  template int Getrf2TeamThread(const LuPanel<T>&, ThreadBudget);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
