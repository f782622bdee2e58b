#include "teams/apply_reflectors.h"

#include "teams/blas.h"
#include "teams/gemm_team.h"
#include "teams/slices.h"

namespace qlapack {
namespace {

/// V or C, cut into the k lines of the triangle and the others.
template <class T>
struct Parts {
  View<T> first;
  View<T> second;
};

template <class T>
Parts<T> Cut(const View<T>& x, bool intoRows, int k, bool isBackward) {
  const int others = (intoRows ? x.rows : x.columns) - k;
  const auto lines = [&](int begin, int count) {
    return intoRows ? x.Block(begin, 0, count, x.columns) : x.Block(0, begin, x.rows, count);
  };
  return {lines(isBackward ? others : 0, k), lines(isBackward ? 0 : k, others)};
}

template <class T>
Parts<const T> PartsOfV(Direction direction, int order, int k, const T* v, int ldv) {
  const bool isRow = direction.isRow;
  return Cut<const T>({v, isRow ? k : order, isRow ? order : k, ldv}, !isRow, k,
                      direction.isBackward);
}

OrvGemmPackParam OperandOn(Side side) { return side == Side::Left ? kPackedA : kPackedB; }

}  // namespace

template <class T>
void BlockReflectorPack(Side side, Direction direction, int order, int k, const T* v, int ldv,
                        const PackedReflector<T>& packed) {
  const View<const T> v2 = PartsOfV(direction, order, k, v, ldv).second;
  GemmPackWrapper(OperandOn(side), kNoTrans, v2.rows, v2.columns, v2.data, ldv, packed.plain);
  GemmPackWrapper(OperandOn(side), kTrans, v2.columns, v2.rows, v2.data, ldv, packed.transposed);
}

// From the left, with reflectors in columns:
//
//     W  = op(T) (V1^H C1 + V2^H C2)
//     C2 = C2 - V2 W
//     C1 = C1 - V1 W
//
// From the right each factor stands on the other side. That makes V and V^H change places, and so
// do reflectors in rows.
template <class T>
void BlockReflectorApply(Side side, Direction direction, Op op, int m, int n, int k, const T* v,
                         int ldv, const T* t, int ldt, T* c, int ldc, T* w, int ldw,
                         const PackedReflector<T>* packed) {
  const bool isLeft = side == Side::Left;
  const Parts<T> ofC = Cut<T>({c, m, n, ldc}, isLeft, k, direction.isBackward);
  const View<T> work = {w, ofC.first.rows, ofC.first.columns, ldw};
  const Parts<const T> ofV = PartsOfV(direction, isLeft ? m : n, k, v, ldv);

  const auto multiplyByV1 = [&](bool isAdjoint) {
    blas::Trmm(side, direction.isRow != direction.isBackward ? Triangle::Upper : Triangle::Lower,
               isAdjoint ? kAdjoint<T> : Op::None, Diagonal::Unit, work.rows, work.columns, T(1),
               packed ? v : ofV.first.data, ldv, w, ldw);
  };
  const auto addProductWithV2 = [&](bool isAdjoint, T sign, const View<T>& x, const View<T>& sum) {
    View<const T> v2 = isAdjoint ? ofV.second.Adjoint() : ofV.second;
    if (packed) {
      v2.data = isAdjoint ? packed->transposed : packed->plain;
      v2.packed = OperandOn(side);
    }
    isLeft ? Multiply(sign, v2, x, 1, sum) : Multiply(sign, x, v2, 1, sum);
  };

  const bool isAdjointFirst = isLeft != direction.isRow;
  Copy(ofC.first, work);
  multiplyByV1(isAdjointFirst);
  addProductWithV2(isAdjointFirst, 1, ofC.second, work);
  blas::Trmm(side, direction.isBackward ? Triangle::Lower : Triangle::Upper, op, Diagonal::NonUnit,
             work.rows, work.columns, T(1), t, ldt, w, ldw);
  addProductWithV2(!isAdjointFirst, -1, work, ofC.second);
  multiplyByV1(!isAdjointFirst);
  for (std::int64_t j = 0; j < work.columns; ++j) {
    for (int i = 0; i < work.rows; ++i) ofC.first.data[i + j * ldc] -= w[i + j * ldw];
  }
}

// The same with W^H in the place of W. Each step is shared in another way, so all wait after it.
template <class T>
void BlockReflectorApplyTeam(TeamBarrierArea* barrier, const Team& team, Op op, int m, int n, int k,
                             const T* v, int ldv, const T* t, int ldt, T* c, int ldc, T* w, int ldw,
                             T* room, int ldRoom) {
  const auto wait = [&] { BarrierWait(barrier, team.rank); };
  const auto multiplyW = [&](Triangle triangle, Op ofX, Diagonal diagonal, const T* x, int ld) {
    TrmmSliceTeam(team, Side::Right, triangle, ofX, diagonal, n, k, T(1), x, ld, w, ldw);
    wait();
  };
  const Range mine = TeamSliceRule(k, kInnerUnit<T>, team);  // rows of C1

  for (std::int64_t i = mine.begin; i < mine.end; ++i) {  // W = C1^H
    for (std::int64_t j = 0; j < n; ++j) w[j + i * ldw] = Conj(c[i + j * ldc]);
  }
  wait();
  multiplyW(Triangle::Lower, Op::None, Diagonal::Unit, v, ldv);  // W = W V1
  if (m > k) {                                                   // W = W + C2^H V2
    GemmSplitKTeam(barrier, team, kAdjoint<T>, Op::None, n, k, m - k, T(1), c + k, ldc, v + k, ldv,
                   T(1), w, ldw, room, ldRoom);
    wait();
  }
  const Op adjointOfOp = op == Op::None ? kAdjoint<T> : Op::None;
  multiplyW(Triangle::Upper, adjointOfOp, Diagonal::NonUnit, t, ldt);  // W = W op(T)^H
  if (m > k) {                                                         // C2 = C2 - V2 W^H
    GemmSliceTeam(team, Op::None, kAdjoint<T>, m - k, n, k, T(-1), v + k, ldv, w, ldw, T(1), c + k,
                  ldc);
    wait();
  }
  multiplyW(Triangle::Lower, kAdjoint<T>, Diagonal::Unit, v, ldv);  // W = W V1^H
  for (std::int64_t i = mine.begin; i < mine.end; ++i) {            // C1 = C1 - W^H
    for (std::int64_t j = 0; j < n; ++j) c[i + j * ldc] -= Conj(w[j + i * ldw]);
  }
}

#define QLAPACK_DEFINE(letter, T)                                   \
  template decltype(BlockReflectorPack<T>) BlockReflectorPack<T>;   \
  template decltype(BlockReflectorApply<T>) BlockReflectorApply<T>; \
  template decltype(BlockReflectorApplyTeam<T>) BlockReflectorApplyTeam<T>;
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
