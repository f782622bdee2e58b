#include "frame/arguments.h"

#include "frame/lapack.h"
#include "service/service.h"

namespace qlapack {

void ReportNull(std::string_view name, int position) {
  const int code = kNullArgument + position;
  Xerbla(name.data(), &code, static_cast<int>(name.size()));
}

void ReportValue(std::string_view name, int position) {
  fortran::xerbla_(name.data(), &position, name.size());
}

int CheckPointers(std::string_view name, std::initializer_list<const void*> arguments) {
  int position = 0;
  for (const void* argument : arguments) {
    ++position;
    if (argument != nullptr) continue;
    ReportNull(name, position);
    return -position;
  }
  return 0;
}

}  // namespace qlapack
