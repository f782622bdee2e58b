// What ?SYEV and ?SYEVD have in common: the matrix is brought into a safe range and reduced to
// tridiagonal form, in one stage or in two.
#pragma once

#include <cstdint>
#include <optional>

#include "frame/lapack.h"

namespace qlapack {

/// The stages in which a matrix is reduced: 2, by way of a band matrix, where that is faster.
template <class T>
int SyevPathSelect(bool wantsVectors, int n, int threads);

/// The most threads that an eigenproblem of order n is worth, if several pay from that order on.
int MostThreadsForEigenproblem(bool wantsVectors, int n, int smallestForSeveral);

/// How a matrix is reduced, and the room that takes.
struct Reduction {
  int stages;
  std::int64_t reflectors = 0;  ///< of the second stage, or all of Q; for two stages only
  std::int64_t work = 0;
};

/// Two stages, with the room that the exported routine asks for; none where that doesn't fit its
/// arguments.
template <class T>
std::optional<Reduction> PlanTwoStageReduction(const char* jobz, const char* uplo, int n);

/// The faster way that there is.
template <class T>
Reduction PlanReduction(const char* jobz, const char* uplo, int n);

/// Where the vectors of T = Q^H A Q are, and what is left of the workspace. Complex matrices have
/// their real ones in RWORK.
template <class T>
struct TridiagonalVectors {
  Real<T>* d;
  Real<T>* e;
  T* tau;
  T* rest;

  static constexpr int kVectorsInWork = kIsComplex<T> ? 1 : 2;

  TridiagonalVectors(int n, Real<T>* w, T* work, Real<T>* rwork) : d(w) {
    if constexpr (kIsComplex<T>) {
      e = rwork;
      tau = work;
    } else {
      e = work;
      tau = work + n;
    }
    rest = tau + n;
  }
};

/// A = Q T Q^H in two stages. `vect` tells where Q goes: nowhere ('N'), in the place of A ('V') or
/// into the reflectors' room at `t.rest` ('U'). Behind that room, there are `length` elements.
template <class T>
void ReduceByWayOfBand(char vect, const char* uplo, int n, T* a, int lda,
                       const TridiagonalVectors<T>& t, int length, const Reduction& plan);

/// Scales a matrix whose largest entry is so small or so large that its square leaves the range of
/// numbers. Returns the factor.
template <class T>
Real<T> ScaleIntoRange(Triangle triangle, int n, T* a, int lda);

/// Undoes that for the eigenvalues that were found.
template <class R>
void ScaleBack(R factor, int n, int info, R* w);

}  // namespace qlapack
