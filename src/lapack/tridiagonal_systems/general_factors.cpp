#include "lapack/tridiagonal_systems/general_factors.h"

#include <algorithm>

#include "lapack/tridiagonal_systems/column_substitution.h"
#include "lapack/tridiagonal_systems/recurrence.h"

namespace qlapack {
namespace {

/// The steps of the elimination, repeated on columns of B; transposed: the transpose of each step,
/// from the last to the first. Step k completes row Row(k) and goes on with what is left of the one
/// after it.
template <Op op, class T>
class LowerSweep {
 public:
  struct Step {
    T multiplier;
    bool interchanged;

    /// Takes the row that comes in, and what is left of the row before, which becomes what is left
    /// of both. Returns the completed row.
    /// `interchanged` may be known to the compiler.
    template <class Bool>
    [[gnu::always_inline]] T Solve(T in, T& left, Bool interchanged) const {
      if constexpr (op == Op::None) {
        const T first = interchanged ? in : left;
        const T second = interchanged ? left : in;
        // A row that takes no part must not catch an infinity from the one above.
        left = multiplier == T(0) ? second : SubtractProduct(second, multiplier, first);
        return first;
      } else {
        const T reduced = SubtractProduct(in, multiplier, left);
        const T completed = interchanged ? reduced : left;
        left = interchanged ? left : reduced;
        return completed;
      }
    }
  };

  explicit LowerSweep(const GeneralFactors<T>& factors) : f_(factors) {}

  int Steps() const { return f_.n - 1; }
  std::int64_t Row(std::int64_t k) const { return op == Op::None ? k : f_.n - 1 - k; }
  Step At(std::int64_t k) const {
    const std::int64_t i = op == Op::None ? k : f_.n - 2 - k;
    return {op == Op::ConjTranspose ? Conj(f_.dl[i]) : f_.dl[i], f_.ipiv[i] != i + 1};
  }

 private:
  const GeneralFactors<T>& f_;
};

/// Runs the sweep on neighbouring columns of B.
template <int width, class Sweep, class T>
void ApplyElimination(const Sweep& sweep, T* b, std::int64_t ldb) {
  T left[width];
  for (int j = 0; j < width; ++j) left[j] = b[sweep.Row(0) + j * ldb];
  for (std::int64_t k = 0; k < sweep.Steps(); ++k) {
    const auto step = sweep.At(k);
    T* const row = b + sweep.Row(k);
    const T* const next = b + sweep.Row(k + 1);
    const auto solve = [&](auto interchanged) __attribute__((always_inline)) {
      for (int j = 0; j < width; ++j) {
        row[j * ldb] = step.Solve(next[j * ldb], left[j], interchanged);
      }
    };
    step.interchanged ? solve(std::true_type()) : solve(std::false_type());
  }
  for (int j = 0; j < width; ++j) b[sweep.Row(sweep.Steps()) + j * ldb] = left[j];
}

/// The same on one column, as a recurrence that threads can share.
template <class Sweep, class T>
struct OneColumn {
  const Sweep& sweep;
  T* const b;

  int Steps() const { return sweep.Steps(); }
  T Start(std::int64_t k) const { return b[sweep.Row(k)]; }
  T Read(std::int64_t k) const { return b[sweep.Row(k + 1)]; }
  T Solve(std::int64_t k, T in, T& left) const {
    // Whether rows were interchanged is as good as random in some matrices: here it selects values,
    // not a branch.
    const auto step = sweep.At(k);
    return step.Solve(in, left, step.interchanged);
  }
  void Write(std::int64_t k, T completed) const { b[sweep.Row(k)] = completed; }
};

template <class Sweep, class T>
[[gnu::noinline]] void EliminateColumns(const Sweep& sweep, int nrhs, T* b, int ldb) {
  OnWorkers(ThreadsForColumns(sweep.Steps(), nrhs), [&](int member, int members) {
    InBlocks(Share(nrhs, members, member),
             [&](auto width, std::int64_t j) { ApplyElimination<width>(sweep, b + j * ldb, ldb); });
  });
}

template <Op op, class T>
void SolveWithLower(const GeneralFactors<T>& factors, int nrhs, T* b, int ldb) {
  const LowerSweep<op, T> sweep(factors);
  if (nrhs != 1) return EliminateColumns(sweep, nrhs, b, ldb);
  const T last = Run(OneColumn<LowerSweep<op, T>, T>{sweep, b});
  b[sweep.Row(sweep.Steps())] = last;
}

template <Op op, class T>
void SolveWithUpper(const GeneralFactors<T>& factors, int nrhs, T* b, int ldb) {
  if (nrhs != 1) return SolveColumns(UpperSweep<op, T, SharedDivisor<T>>(factors), nrhs, b, ldb);
  SolveColumn(UpperSweep<op, T, Divisor<T>>(factors), b);
}

/// A^H = U^H (P L)^H, and the same with the transpose.
template <Op op, class T>
void SolveAdjoint(const GeneralFactors<T>& factors, int nrhs, T* b, int ldb) {
  SolveWithUpper<op>(factors, nrhs, b, ldb);
  SolveWithLower<op>(factors, nrhs, b, ldb);
}

}  // namespace

template <class T>
void SolveLower(const GeneralFactors<T>& factors, int nrhs, T* b, int ldb) {
  SolveWithLower<Op::None>(factors, nrhs, b, ldb);
}

template <class T>
void SolveUpper(const GeneralFactors<T>& factors, int nrhs, T* b, int ldb) {
  SolveWithUpper<Op::None>(factors, nrhs, b, ldb);
}

template <class T>
[[gnu::flatten]] void SolveGeneral(Op op, const GeneralFactors<T>& factors, int nrhs, T* b,
                                   int ldb) {
  if (op == Op::None) {
    SolveWithLower<Op::None>(factors, nrhs, b, ldb);
    SolveWithUpper<Op::None>(factors, nrhs, b, ldb);
  } else if (kIsComplex<T> && op == Op::ConjTranspose) {
    SolveAdjoint<kAdjoint<T>>(factors, nrhs, b, ldb);
  } else {
    SolveAdjoint<Op::Transpose>(factors, nrhs, b, ldb);
  }
}

#define QLAPACK_DEFINE(letter, T)                                         \
  template void SolveGeneral(Op, const GeneralFactors<T>&, int, T*, int); \
  template void SolveLower(const GeneralFactors<T>&, int, T*, int);       \
  template void SolveUpper(const GeneralFactors<T>&, int, T*, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
