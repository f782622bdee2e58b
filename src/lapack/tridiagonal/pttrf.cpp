// ?PTTRF: the factors L D L^H of a positive definite tridiagonal matrix.

#include <limits>

#include "frame/arguments.h"
#include "frame/buffer.h"
#include "frame/threads.h"
#include "lapack/tridiagonal/arithmetic.h"
#include "lapack/tridiagonal/planning.h"
#include "qlapack.h"

namespace qlapack {
namespace {

/// x - Re(a conj(b)).
template <class T>
Real<T> SubtractInner(Real<T> x, T a, T b) {
  if constexpr (kIsComplex<T>) {
    return Fma(-a.imag(), b.imag(), Fma(-a.real(), b.real(), x));
  } else {
    return Fma(-a, b, x);
  }
}

/// Factors on the calling thread. Returns the first row whose pivot is not positive, or 0.
template <class T>
int FactorSerially(int n, Real<T>* d, T* e) {
  Real<T> pivot = d[0];
  for (int i = 0; i < n - 1; ++i) {
    if (pivot <= 0) return i + 1;
    const T multiplier = e[i] / pivot;
    pivot = SubtractInner(d[i + 1], e[i], multiplier);
    e[i] = multiplier;
    d[i + 1] = pivot;
  }
  return pivot <= 0 ? n : 0;
}

/// Makes the factors of a matrix those of the same matrix with d(1) changed, as far as that is
/// felt. Returns the first row whose pivot is no longer positive, or 0.
template <class T>
int ChangeFirstElement(int n, Real<T>* d, T* e, Real<T> change) {
  for (int i = 0; i < n; ++i) {
    const Real<T> old = d[i];
    const Real<T> pivot = old + change;
    if (pivot == old) return 0;
    d[i] = pivot;
    if (pivot <= 0) return i + 1;
    if (i == n - 1) return 0;
    const T multiplier = e[i];
    e[i] *= old / pivot;
    change = -SubtractInner<T>(0, change * multiplier, e[i]);
  }
  return 0;
}

/// Whether the pivots, some rows on, feel nothing of where the elimination began.
template <class T>
bool SoonForgets(int rows, const Real<T>* d, const T* e) {
  Real<T> pivot = d[0];
  Real<T> influence = 1;
  for (int i = 0; i < rows && pivot > 0; ++i) {
    const T multiplier = e[i] / pivot;
    influence *= -SubtractInner<T>(0, multiplier, multiplier);
    if (influence < std::numeric_limits<Real<T>>::epsilon()) return true;
    pivot = SubtractInner(d[i + 1], e[i], multiplier);
  }
  return false;
}

/// Factors blocks of rows at the same time, each as a matrix of its own, and then joins them from
/// the top: the block above takes something from the first diagonal element of the one below. In
/// well-conditioned matrices that is felt by a few rows only.
template <class T>
int FactorBlocks(int n, Real<T>* d, T* e, int blocks, int* failures) {
  OnTeam(blocks, [&](int member, int members) {
    for (int block = member; block < blocks; block += members) {
      const Range rows = Share(n, blocks, block);
      failures[block] = FactorSerially<T>(rows.Count(), d + rows.begin, e + rows.begin);
    }
  });
  for (int block = 0; block < blocks; ++block) {
    const auto [begin, end] = Share(n, blocks, block);
    int failure = 0;
    if (block > 0) {
      T& link = e[begin - 1];
      const T multiplier = link / d[begin - 1];
      const Real<T> change = SubtractInner<T>(0, link, multiplier);
      link = multiplier;
      failure = ChangeFirstElement<T>(end - begin, d + begin, e + begin, change);
    }
    if (failure == 0) failure = failures[block];
    if (failure != 0) return begin + failure;
  }
  return 0;
}

template <class T>
int Factor(int n, Real<T>* d, T* e) {
  constexpr int kLongestMemory = 1000;
  const int blocks = ThreadsFor(n, {5120, 10240, 51200, 1048576});
  const int memory = std::min(n / blocks / 4, kLongestMemory);
  if (blocks == 1 || !SoonForgets<T>(memory, d + n / 2, e + n / 2)) return FactorSerially(n, d, e);
  const Buffer<int> failures = AllocateBuffer<int>(blocks);
  return failures ? FactorBlocks(n, d, e, blocks, failures.get()) : FactorSerially(n, d, e);
}

template <class T>
void Pttrf(const int* n, Real<T>* d, T* e, int* info) {
  const bool isValid = CheckArguments<T>("PTTRF", info, {n, d, e}, [&] { return *n < 0 ? 1 : 0; });
  if (isValid && *n > 0) *info = Factor(*n, d, e);
}

}  // namespace
}  // namespace qlapack

#define QLAPACK_DEFINE(letter, T)                                           \
  void letter##pttrf_(const int* n, qlapack::Real<T>* d, T* e, int* info) { \
    qlapack::Pttrf(n, d, e, info);                                          \
  }
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
