// A program that loads the library, uses it and lets it go. It has no OpenMP of its own, which
// would keep the runtime in place. usage: library_unload_test LIBRARY

#include <dlfcn.h>
#include <unistd.h>

#include <cstdio>
#include <vector>

int main(int, char** values) {
  void* const library = dlopen(values[1], RTLD_NOW);
  using Potrf = void(const char*, const int*, double*, const int*, int*);
  const auto potrf = library ? reinterpret_cast<Potrf*>(dlsym(library, "dpotrf_")) : nullptr;
  if (potrf == nullptr) {
    std::fprintf(stderr, "%s\n", dlerror());
    return 1;
  }
  const int n = 1000;  // large enough for threads
  std::vector<double> a(n * n, 1);
  for (int i = 0; i < n; ++i) a[i * (n + 1)] = 2 * n;
  int info = 1;
  potrf("L", &n, a.data(), &n, &info);
  dlclose(library);
  usleep(100000);  // the threads still wait for work, wherever their code is
  return info;
}
