#include "householder/panel.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "gemm/gemm.h"
#include "householder/column_pass.h"
#include "householder/reflector.h"
#include "householder/team_sums.h"
#include "vectors/vector.h"

namespace qlapack {
namespace {

/// Parts of up to so many columns are factored column by column.
constexpr int kLeafWidth = kPassWidth;

/// The elements of the largest product V^H C.
std::int64_t ProductSize(int columns) {
  const std::int64_t half = (columns + 1) / 2;
  return std::max<std::int64_t>(half * half, 2 * kLeafWidth);
}

/// The products V^H C and V^H V are sums over all rows, to which each member adds its own ones.
/// What follows from them is small: everyone computes it for itself, in a T of its own.
///
/// As V has all its zeros written out, and rows of R leave the panel at once, products need not
/// care for triangles.
template <class T>
class Factorization {
  using R = Real<T>;

 public:
  Factorization(const Team& team, int working, const QrPanel<T>& panel, T* room)
      : isLeader_(team.IsLeader()),
        n_(panel.columns),
        panel_(panel),
        mine_(team.rank < working ? TeamSliceRule(panel.rows, 64 / sizeof(T), working, team.rank)
                                  : Range{panel.rows, panel.rows}),
        sums_(team, working, ProductSize(n_), room),
        t_(panel.t),
        product_(room + TeamSums<T>::Room(ProductSize(n_), team.members) +
                 team.rank * (ProductSize(n_) + std::int64_t{n_} * n_)) {
    if (!isLeader_) t_ = product_ + ProductSize(n_);
  }

  void Run() {
    std::fill_n(t_, std::int64_t{n_} * n_, T(0));
    if (isLeader_) std::fill_n(panel_.r, std::int64_t{n_} * n_, T(0));
    Factor(0, n_);
  }

 private:
  /// The columns first, ..., end - 1, which have been given all reflectors before, and their part
  /// of T.
  void Factor(int first, int end) {
    if (end - first <= kLeafWidth) return FactorLeaf(first, end);
    const int middle = first + (end - first + 1) / 2;
    Factor(first, middle);
    ApplyToRight(first, middle, end);
    Factor(middle, end);
    JoinT(first, middle, end);
  }

  /// C := C - V T^H V^H C, for the columns V before `middle` and C from there on.
  void ApplyToRight(int first, int middle, int end) {
    const int k = middle - first, columns = end - middle;
    const T* const w = MultiplyWithAdjoint(first, middle, end);
    Multiply(kConjTrans, k, columns, k, 1, TAt(first, first), n_, w, k, 0, product_, k);
    const Range rows = MyRowsFrom(first);
    Multiply(kNoTrans, rows.Count(), columns, k, -1, At(rows.begin, first), panel_.ldv, product_, k,
             1, At(rows.begin, middle), panel_.ldv);
    for (int i = first; i < middle; ++i) MoveRowToR(i, middle, end);
  }

  /// The coupling of the two parts: T12 = -T1 V1^H V2 T2.
  void JoinT(int first, int middle, int end) {
    const int k = middle - first, columns = end - middle;
    const T* const w = MultiplyWithAdjoint(first, middle, end);
    Multiply(kNoTrans, k, columns, columns, 1, w, k, TAt(middle, middle), n_, 0, product_, k);
    Multiply(kNoTrans, k, columns, k, -1, TAt(first, first), n_, product_, k, 0, TAt(first, middle),
             n_);
  }

  /// V^H C for the same columns.
  T* MultiplyWithAdjoint(int first, int middle, int end) {
    const int k = middle - first, columns = end - middle;
    const Range rows = MyRowsFrom(first);
    Multiply(kConjTrans, k, columns, rows.Count(), 1, At(rows.begin, first), panel_.ldv,
             At(rows.begin, middle), panel_.ldv, 0, sums_.MyPart(), k);
    return sums_.AddUp(std::int64_t{k} * columns);
  }

  /// Column by column. One pass over all of them applies a reflector and gives the products for the
  /// next one: those of its column x, below the diagonal, with each column.
  void FactorLeaf(int first, int end) {
    const int count = end - first;
    T row[kLeafWidth];  // row i, which has left the columns
    const T* products = MultiplyWithColumn(nullptr, first, first, count, row);
    for (int i = first; i < end; ++i) {
      const int column = i - first;
      const auto [beta, tau, scale] =
          IsSafe(products, count, column)
              ? LarfgFromNormSq(row[column], std::real(products[column]))
              : MakeReflectorAlone(i, first, count, row[column]);

      PassReflector<T> reflector = {column, scale, {}};
      T couplings[kLeafWidth];  // a(j)^H v with v = (1, scale x)
      for (int j = 0; j < count; ++j) {
        couplings[j] = Conj(row[j]) + scale * products[j];
        reflector.factors[j] = Conj(tau * couplings[j]);
      }
      CoupleInT(i, first, tau, couplings);
      if (isLeader_) {
        *RAt(i, i) = beta;
        for (int j = i + 1; j < end; ++j)
          *RAt(i, j) = row[j - first] - reflector.factors[j - first];
        for (int j = i; j < end; ++j) *At(i, j) = T(i == j);
      }
      if (i + 1 < end) {
        products = MultiplyWithColumn(&reflector, i + 1, first, count, row);
      } else {
        const Range rows = MyRowsFrom(i + 1);
        const int rowCount = rows.Count(), unit = 1;
        VectorScale(&rowCount, &scale, At(rows.begin, i), &unit);
      }
    }
  }

  /// T(first:i, i) = -tau T(first:i, first:i) V^H v.
  void CoupleInT(int i, int first, T tau, const T* couplings) {
    for (int j = first; j < i; ++j) {
      T sum = 0;
      for (int l = j; l < i; ++l) sum += *TAt(j, l) * couplings[l - first];
      *TAt(j, i) = -tau * sum;
    }
    *TAt(i, i) = tau;
  }

  /// Applies the reflector of the column before, if there is one. Then takes row i out of the
  /// columns, and returns the products of column i with all of them.
  const T* MultiplyWithColumn(const PassReflector<T>* reflector, int i, int first, int count,
                              T* row) {
    T* const part = sums_.MyPart();
    if (isLeader_) {
      T* const rowOfPanel = At(i, first);
      if (reflector != nullptr) {
        T& v = rowOfPanel[reflector->column * std::int64_t{panel_.ldv}];
        v *= reflector->scale;
        for (int j = reflector->column + 1; j < count; ++j) {
          rowOfPanel[j * std::int64_t{panel_.ldv}] -= reflector->factors[j] * v;
        }
      }
      for (int j = 0; j < count; ++j) part[count + j] = rowOfPanel[j * std::int64_t{panel_.ldv}];
    }
    const Range rows = MyRowsFrom(i + 1);
    PassOverColumns(reflector, i - first, count, rows.Count(), At(rows.begin, first),
                    std::int64_t{panel_.ldv}, part);
    const T* const products = sums_.AddUp(count);
    std::copy_n(sums_.LastPartOfLeader() + count, count, row);
    return products;
  }

  /// Whether the plain products tell the truth. Squares of very small numbers don't, nor do sums
  /// that were too large.
  static bool IsSafe(const T* products, int count, int i) {
    static const R kLeast = std::sqrt(std::numeric_limits<R>::min());
    const auto isFinite = [](T x) {
      return std::isfinite(std::real(x)) && std::isfinite(std::imag(x));
    };
    return std::real(products[i]) >= kLeast && std::all_of(products, products + count, isFinite);
  }

  /// The reflector by a method that works for all columns: the leader makes it alone. Afterwards
  /// the products are those with x as it stands in v, which are not too large.
  ReflectorScalars<T> MakeReflectorAlone(int i, int first, int count, T alpha) {
    if (isLeader_) {
      T* const part = sums_.MyPart();
      part[1] = Larfg(panel_.rows - i, alpha, At(i, i) + 1, 1);
      part[0] = alpha;
    }
    sums_.AddUp(0);
    const T beta = sums_.LastPartOfLeader()[0], tau = sums_.LastPartOfLeader()[1];
    T row[kLeafWidth];
    MultiplyWithColumn(nullptr, i, first, count, row);
    return {beta, tau, 1};
  }

  /// Row i of the columns from `begin` on is final: it leaves the panel, where V has zeros.
  void MoveRowToR(int i, int begin, int end) {
    if (!isLeader_) return;
    for (int j = begin; j < end; ++j) *RAt(i, j) = std::exchange(*At(i, j), T(0));
  }

  static void Multiply(int transA, int m, int n, int k, T alpha, const T* a, int lda, const T* b,
                       int ldb, T beta, T* c, int ldc) {
    GemmComputeWrapper(kPackedNone, transA, kNoTrans, m, n, k, a, lda, b, ldb, c, ldc, alpha, beta);
  }

  Range MyRowsFrom(std::int64_t first) const { return {std::max(first, mine_.begin), mine_.end}; }
  T* At(std::int64_t i, std::int64_t j) const { return panel_.v + i + j * panel_.ldv; }
  T* RAt(std::int64_t i, std::int64_t j) const { return panel_.r + i + j * n_; }
  T* TAt(std::int64_t i, std::int64_t j) const { return t_ + i + j * n_; }

  const bool isLeader_;  ///< who has the rows of R
  const int n_;
  const QrPanel<T>& panel_;
  const Range mine_;
  TeamSums<T> sums_;
  T* t_;
  T* const product_;
};

}  // namespace

std::int64_t QrPanelRoom(int columns, int members) {
  return members * (4 * ProductSize(columns) + std::int64_t{columns} * columns);
}

template <class T>
void GeqrtTeam(const Team& team, const QrPanel<T>& panel, T* room) {
  // The leader's rows hold all of R.
  const int working =
      std::clamp<int>(panel.rows / (panel.columns + 64 / sizeof(T)), 1, team.members);
  if (working > 1) {
    Factorization<T>(team, working, panel, room).Run();
  } else if (team.IsLeader()) {
    Factorization<T>(kAlone, 1, panel, room).Run();
  }
}

#define QLAPACK_DEFINE(letter, T) template void GeqrtTeam(const Team&, const QrPanel<T>&, T*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
