// Triangular band systems with at most two off-diagonals, solved by substitution.
//
// A sweep is such a system in the order of its solution: step k gives the unknown of row Row(k)
// from its right-hand side b and from the unknowns x1 and x2 of the last and the last but one step,
// as At(k).Solve(b, x1, x2). Steps 0 and 1 take no notice of unknowns before the first. A step
// reads kBytesPerStep bytes of the factors. A Pivot is what unknowns are divided by: a Divisor or a
// SharedDivisor. LeastFactor(k) is the least that step k multiplies x1 or x2 by, in the end or on
// the way, leaving zeros aside; at most 1.
#pragma once

#include <algorithm>
#include <cstdint>

#include "lapack/tridiagonal_systems/arithmetic.h"
#include "lapack/tridiagonal_systems/general_factors.h"

namespace qlapack {

/// The size of x, at most `most`. A zero, whose products lose nothing, counts as that much.
template <class T>
Real<T> SizeUpTo(Real<T> most, T x) {
  return x == T(0) ? most : std::min(Abs1(x), most);
}

/// op(U) X = B, with U the upper factor of a general tridiagonal matrix.
template <Op op, class T, class Pivot>
class UpperSweep {
 public:
  static constexpr int kBytesPerStep = 3 * sizeof(T);

  struct Step {
    Pivot pivot;
    T first, second;
    std::int64_t solved;

    /// Takes x1 last: it is the one that the step has to wait for.
    [[gnu::always_inline]] T Solve(T b, T x1, T x2) const {
      if (solved > 1) b = SubtractProduct(b, second, x2);
      if (solved > 0) b = SubtractProduct(b, first, x1);
      return b / pivot;
    }
  };

  explicit UpperSweep(const GeneralFactors<T>& factors) : f_(factors) {}

  int Steps() const { return f_.n; }
  std::int64_t Row(std::int64_t k) const { return op == Op::None ? f_.n - 1 - k : k; }
  [[gnu::always_inline]] Step At(std::int64_t k) const {
    const std::int64_t i = Row(k);
    constexpr int kLag = op == Op::None ? 0 : 1;  // U(i, i + 1) is du[i]
    return {Pivot(Coefficient(f_.d[i])), k > 0 ? Coefficient(f_.du[i - kLag]) : T(0),
            k > 1 ? Coefficient(f_.du2[i - 2 * kLag]) : T(0), k};
  }
  Real<T> LeastFactor(std::int64_t k) const {
    const Step step = At(k);
    const Real<T> divisor = std::max<Real<T>>(Abs1(f_.d[Row(k)]), 1);
    return std::min(SizeUpTo(divisor, step.first), SizeUpTo(divisor, step.second)) / divisor;
  }

 private:
  static T Coefficient(T x) { return op == Op::ConjTranspose ? Conj(x) : x; }

  const GeneralFactors<T>& f_;
};

/// L X = B, with L the unit lower factor of a positive definite tridiagonal matrix, or its
/// conjugate.
template <class T, bool conjugated>
class PositiveForwardSweep {
 public:
  static constexpr int kBytesPerStep = sizeof(Real<T>) + sizeof(T);

  struct Step {
    T first;

    [[gnu::always_inline]] T Solve(T b, T x1, T) const { return SubtractProduct(b, first, x1); }
  };

  PositiveForwardSweep(int n, const T* e) : n_(n), e_(e) {}

  int Steps() const { return n_; }
  std::int64_t Row(std::int64_t k) const { return k; }
  Step At(std::int64_t k) const {
    return {k == 0 ? T(0) : conjugated ? Conj(e_[k - 1]) : e_[k - 1]};
  }
  Real<T> LeastFactor(std::int64_t k) const { return SizeUpTo(1, At(k).first); }

 private:
  int n_;
  const T* e_;
};

/// D L^H X = B, or D L^T X = B when conjugated, with the factors of a positive definite tridiagonal
/// matrix.
template <class T, bool conjugated, class Pivot>
class PositiveBackwardSweep {
 public:
  static constexpr int kBytesPerStep = sizeof(Real<T>) + sizeof(T);

  struct Step {
    Pivot pivot;
    T first;

    [[gnu::always_inline]] T Solve(T b, T x1, T) const {
      return SubtractProduct(b / pivot, first, x1);
    }
  };

  PositiveBackwardSweep(int n, const Real<T>* d, const T* e) : n_(n), d_(d), e_(e) {}

  int Steps() const { return n_; }
  std::int64_t Row(std::int64_t k) const { return n_ - 1 - k; }
  Step At(std::int64_t k) const {
    const std::int64_t i = Row(k);
    return {Pivot(d_[i]), k == 0 ? T(0) : conjugated ? e_[i] : Conj(e_[i])};
  }
  Real<T> LeastFactor(std::int64_t k) const { return SizeUpTo(1, At(k).first); }

 private:
  int n_;
  const Real<T>* d_;
  const T* e_;
};

}  // namespace qlapack
