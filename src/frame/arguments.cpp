/*
 * Turns a fault into one error call: a NULL becomes kNullArgument plus the position, a bad value
 * keeps its bare position.
 */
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

}  // namespace qlapack
