/*
 * Prints messages and argument errors to stderr; a code above kNullArgument is cut back to its
 * position, so 100003 reads as parameter number 3 that was NULL.
 */
#include <cstdio>
#include <string_view>

#include "service/service.h"

void OrvInform(const char* text) {
  std::fprintf(stderr, std::string_view(text).ends_with('\n') ? "%s" : "%s\n", text);
}

void Xerbla(const char* name, const int* code, int nameLength) {
  const bool isNull = *code > kNullArgument;
  std::fprintf(stderr, " ** On entry to %.*s parameter number %d %s\n", nameLength, name,
               isNull ? *code - kNullArgument : *code,
               isNull ? "was NULL" : "had an illegal value");
}
