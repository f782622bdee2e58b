// ?PTTRF: the factors L D L^H of a positive definite tridiagonal matrix.

#include "frame/arguments.h"
#include "lapack/short_call.h"
#include "lapack/tridiagonal_systems/arithmetic.h"
#include "lapack/tridiagonal_systems/recurrence.h"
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

/// The recurrence of the pivots. It stops at the first that is not positive: what follows stays as
/// it was.
template <class T>
struct PositiveElimination {
  int n;
  Real<T>* d;
  T* e;

  struct State {
    Real<T> pivot;
    int failure;  ///< the first row whose pivot is not positive, 1-based, or 0

    friend bool operator==(const State& a, const State& b) {
      return HasSameBits(a.pivot, b.pivot) && a.failure == b.failure;
    }
  };
  struct Input {
    T beside;
    Real<T> nextDiagonal;
  };
  struct Result {
    Real<T> pivot;
    T beside;
  };

  int Steps() const { return n - 1; }
  State Start(std::int64_t i) const { return {d[i], 0}; }
  Input Read(std::int64_t i) const { return {e[i], d[i + 1]}; }

  Result Solve(std::int64_t i, const Input& in, State& state) const {
    const Real<T> pivot = state.pivot;
    if (pivot <= 0 || state.failure != 0) {
      if (state.failure == 0) state.failure = i + 1;
      state.pivot = in.nextDiagonal;
      return {pivot, in.beside};
    }
    const T multiplier = in.beside / pivot;
    state.pivot = SubtractInner(in.nextDiagonal, in.beside, multiplier);
    return {pivot, multiplier};
  }

  void Write(std::int64_t i, const Result& result) const {
    d[i] = result.pivot;
    e[i] = result.beside;
  }
};

/// Returns the first row whose pivot is not positive, or 0.
template <class T>
int Factor(int n, Real<T>* d, T* e) {
  const auto [pivot, failure] = Run(PositiveElimination<T>{n, d, e});
  d[n - 1] = pivot;
  return failure == 0 && pivot <= 0 ? n : failure;
}

template <class T>
[[gnu::flatten]] void Pttrf(const int* n, Real<T>* d, T* e, int* info) {
  const bool isValid = CheckArguments<T>("PTTRF", info, {n, d, e}, [&] { return *n < 0 ? 1 : 0; });
  if (!isValid || *n == 0) return;
  const AloneIfShort scope(WorkOnTridiagonal<T>(*n, 1));
  *info = Factor(*n, d, e);
}

}  // namespace
}  // namespace qlapack

#define QLAPACK_DEFINE(letter, T)                                           \
  void letter##pttrf_(const int* n, qlapack::Real<T>* d, T* e, int* info) { \
    qlapack::Pttrf(n, d, e, info);                                          \
  }
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE
