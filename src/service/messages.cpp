#include <cstdio>

#include "service/service.h"

namespace {

constexpr int kNullArgument = 100000;

char Upper(char letter) { return letter >= 'a' && letter <= 'z' ? letter - 'a' + 'A' : letter; }

}  // namespace

void OrvInform(const char* text) { std::fputs(text, stderr); }

void Xerbla(const char* name, const int* code, int nameLength) {
  if (*code > kNullArgument) {
    std::fprintf(stderr, " ** On entry to %.*s parameter number %d was NULL\n", nameLength, name,
                 *code - kNullArgument);
  } else {
    std::fprintf(stderr, " ** On entry to %.*s parameter number %d had an illegal value\n",
                 nameLength, name, *code);
  }
}

int Lsame(const char* a, const char* b) { return Upper(*a) == Upper(*b); }
