#pragma once

#include <cstdint>

#include "frame/arguments.h"
#include "lapack/eigen/syev_steps.h"

namespace qlapack {

/// The caller's arguments. Real matrices have neither RWORK nor LRWORK.
template <class T>
struct SyevdArguments {
  const char* jobz;
  const char* uplo;
  const int* n;
  T* a;
  const int* lda;
  Real<T>* w;
  T* work;
  const int* lwork;
  Real<T>* rwork;
  const int* lrwork;
  int* iwork;
  const int* liwork;
  int* info;

  bool IsQuery() const {
    return IsQueryLength(lwork) || IsQueryLength(lrwork) || IsQueryLength(liwork);
  }
};

/// Solves by divide and conquer, with the matrix reduced as planned. Works in `work` with its
/// `lwork` elements, which may be more than an int counts.
template <class T>
void SolveByDivideAndConquer(const SyevdArguments<T>& x, const Reduction& plan, T* work,
                             std::int64_t lwork);

}  // namespace qlapack
