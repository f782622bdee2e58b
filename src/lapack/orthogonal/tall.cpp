/*
 * Applies H = I - V T V^H to a matrix, or forms Q in the place of V, with a team that divides the
 * rows. Each member multiplies V^H by its own rows, the team adds these small products up, and T
 * comes from the sum V^H V and tau. Then each member updates its own rows from the shared result.
 * ApplyByRows and FormByRows allocate the memory before the team starts, so a failure leaves the
 * matrices untouched.
 */
#include "lapack/orthogonal/tall.h"

#include "frame/buffer.h"
#include "householder/block_reflector.h"
#include "householder/team_sums.h"
#include "threads/waiting_team.h"

namespace qlapack {
namespace {

/// The rows that are copied at a time where a product takes the place of a factor.
constexpr int kCopiedRows = 256;

/// H = I - V T V^H as one member of a team sees it. The square block of V with the unit elements is
/// written out by everyone; what matrices have there is the leader's. The other rows are shared.
template <class T>
class RowsOfMember {
 public:
  // Behind the room for the sums, each member has a square, a factor and a copy of rows. With k =
  // 32 and 100 lines, that is 32 * 132 + 256 * 32 = 12416 elements.
  static std::int64_t Room(int k, int lines, int members) {
    const std::int64_t products = std::int64_t{k} * (k + lines);
    return TeamSums<T>::Room(products, members) + members * (products + kCopiedRows * k);
  }

  // The private areas are counted from the end of the room: rank 0 has the last one. V must have
  // at least as many rows as columns.
  RowsOfMember(const Team& team, const View<const T>& v, bool isBackward, const T* tau, int lines,
               T* room)
      : k_(v.columns),
        isLeader_(team.IsLeader()),
        firstOfSquare_(isBackward ? v.rows - k_ : 0),
        firstOfOthers_(isBackward ? 0 : k_),
        others_(TeamSlice(v.rows - k_, 64 / sizeof(T), team)),
        sums_(team, team.members, std::int64_t{k_} * (k_ + lines), room),
        square_(room + Room(k_, lines, team.members) -
                (team.rank + 1) * std::int64_t{k_} * (k_ + lines + kCopiedRows)),
        v_(v),
        isBackward_(isBackward),
        tau_(tau) {
    // Later steps read this copy instead of the matrix, so in Form the leader can overwrite the
    // square there.
    WriteOutReflectors<T>(Square(v), isBackward, square_);
  }

  void Apply(Op op, const View<T>& c) {
    const int lines = c.columns;
    T* const part = sums_.MyPart();
    const View<T> coupling = {part, k_, k_, k_}, product = {part + k_ * k_, k_, lines, k_};
    Multiply(1, Others(v_).Adjoint(), Others(v_), 0, coupling);
    Multiply(1, Others(v_).Adjoint(), Others(c), 0, product);
    // Only the leader adds the square's share, or the sum would hold it once per member. The 1
    // keeps what the other rows gave.
    if (isLeader_) {
      Multiply(1, SquareOfV().Adjoint(), SquareOfV(), 1, coupling);
      Multiply(1, SquareOfV().Adjoint(), Square(c), 1, product);
    }
    T* const total = sums_.AddUp(std::int64_t{k_} * (k_ + lines));
    const View<T> t = {total, k_, k_, k_}, factor = {square_ + k_ * k_, k_, lines, k_};
    // T takes the place of V^H V; the sum V^H C behind it is still needed.
    FormT(k_, tau_, isBackward_, total);
    Multiply(1, op == Op::None ? t : t.Adjoint(), View<T>{total + k_ * k_, k_, lines, k_}, 0,
             factor);
    SubtractProduct(Others(v_), factor, Others(c));
    if (isLeader_) SubtractProduct(SquareOfV(), factor, Square(c));
  }

  /// The columns of H where the unit elements of V stand, in the place of V.
  void Form(const View<T>& q) {
    const View<T> coupling = {sums_.MyPart(), k_, k_, k_};
    Multiply(1, Others(v_).Adjoint(), Others(v_), 0, coupling);
    if (isLeader_) Multiply(1, SquareOfV().Adjoint(), SquareOfV(), 1, coupling);
    T* const total = sums_.AddUp(std::int64_t{k_} * k_);
    const View<T> t = {total, k_, k_, k_}, factor = {square_ + k_ * k_, k_, k_, k_};
    FormT(k_, tau_, isBackward_, total);
    // Applied to the identity's columns at the square, V^H gives just the adjoint of the square.
    Multiply(1, t, SquareOfV().Adjoint(), 0, factor);

    const View<T> mine = Others(q);
    for (int i = 0; i < mine.rows; i += kCopiedRows) {
      const int rows = std::min(kCopiedRows, mine.rows - i);
      // The product overwrites its own operand, so each block is copied first, behind the factor:
      // 600 rows go as 256, 256 and 88.
      const View<T> copy = {factor.data + k_ * k_, rows, k_, rows},
                    block = mine.Block(i, 0, rows, k_);
      Copy(block, copy);
      Multiply(-1, copy, factor, 0, block);
    }
    if (!isLeader_) return;
    const View<T> square = Square(q);
    Multiply(-1, SquareOfV(), factor, 0, square);
    for (int i = 0; i < k_; ++i) *square.Block(i, i, 1, 1).data += T(1);
  }

 private:
  template <class U>
  View<U> Square(const View<U>& a) const {
    return a.Block(firstOfSquare_, 0, k_, a.columns);
  }
  template <class U>
  View<U> Others(const View<U>& a) const {
    return a.Block(firstOfOthers_ + others_.begin, 0, others_.Count(), a.columns);
  }
  View<const T> SquareOfV() const { return {square_, k_, k_, k_}; }

  const int k_;
  const bool isLeader_;
  const int firstOfSquare_;
  const int firstOfOthers_;
  const Range others_;
  TeamSums<T> sums_;
  T* const square_;
  const View<const T> v_;
  const bool isBackward_;
  const T* const tau_;
};

}  // namespace

template <class T>
bool ApplyByRows(Op op, const Operand<T>& reflectors, bool isBackward, const T* tau,
                 const View<T>& c, int threads) {
  // Members lay the room out by team.members, so the team must not be larger than `threads`.
  const Buffer<T> room =
      AllocateBuffer<T>(RowsOfMember<T>::Room(reflectors.columns, c.columns, threads));
  if (!room) return false;
  OnWaitingTeam(threads, [&](const Team& team) {
    RowsOfMember<T>(team, reflectors, isBackward, tau, c.columns, room.get()).Apply(op, c);
  });
  return true;
}

template <class T>
bool FormByRows(const View<T>& q, bool isBackward, const T* tau, int threads) {
  // Form's factor is k by k, so the columns count as lines, too.
  const Buffer<T> room = AllocateBuffer<T>(RowsOfMember<T>::Room(q.columns, q.columns, threads));
  if (!room) return false;
  OnWaitingTeam(threads, [&](const Team& team) {
    RowsOfMember<T>(team, q, isBackward, tau, q.columns, room.get()).Form(q);
  });
  return true;
}

#define QLAPACK_DEFINE(letter, T)                                                        \
  template bool ApplyByRows(Op, const Operand<T>&, bool, const T*, const View<T>&, int); \
  template bool FormByRows(const View<T>&, bool, const T*, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
