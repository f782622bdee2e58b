// The reduction Q^H A Q = T by one thread. For c = n-1, n-2, ..., 1:
//
//     x = column c of what is left
//     H = I - tau v v^H, the reflector that leaves of x only the elements c and c-1
//     w = tau A v - (|tau|^2 v^H A v / 2) v
//     A = H^H A H = A - v w^H - w v^H
//
// The matrix stays in the processor's caches, and each step goes over it once: it makes the change
// of the step before, and multiplies by the new v.

#include "lapack/reduction/sytrd_alone.h"

#include <utility>

#include "householder/reflector.h"

namespace qlapack {
namespace {

template <class R, int Lanes = kLanes<R>>
R SumOfLanes(Wide<R> x) {
  if constexpr (Lanes == 1) {
    return x[0];
  } else {
    return SumOfLanes<R, Lanes / 2>(x + Shuffle<R>(x, x, [](int i) { return i ^ (Lanes / 2); }));
  }
}

template <class T>
class Reduction {
  using R = Real<T>;

 public:
  Reduction(const PackedTriangle<T>& a, int order, R unit, const TridiagonalForm<T>& result,
            T* room)
      : a_(a),
        order_(order),
        unit_(unit),
        result_(result),
        length_(RoomToReduceAlone<T>(order) / 5),
        v_(room),
        w_(v_ + length_),
        next_(w_ + length_),
        ofRows_(next_ + length_),
        ofColumns_(ofRows_ + length_) {
    std::fill_n(v_, 2 * length_, T(0));
  }

  void Run() {
    TakeColumn(order_ - 1);
    for (int c = order_ - 1; c > 0; --c) {
      if (c == 1 && std::imag(next_[0]) == 0) {  // nothing is left to do
        result_.SetBeside(1, next_[0], 0, unit_);
      } else {
        const T tau = MakeReflector(c);
        a_.SubtractAndMultiply(c, v_, w_, next_, ofRows_, ofColumns_);
        std::swap(v_, next_);
        CompleteW(c, tau);
      }
      TakeColumn(c - 1);
    }
  }

 private:
  /// x := column c of A - v w^H - w v^H. Its last element is final.
  void TakeColumn(std::int64_t c) {
    const Factor<T> ofV(-Conj(w_[c])), ofW(-Conj(v_[c]));
    Wide<R> squares = {};
    for (std::int64_t i = 0; i <= c; i += kElements<T>) {
      const auto change = Addend<T>(w_ + i).AddTo(a_.Elements(i, c), ofW);
      const auto x = Addend<T>(v_ + i).AddTo(change, ofV);
      StoreElements(next_ + i, x);
      const auto eliminated = FirstElements<T>(x, c - 1 - i);
      squares = Fma(eliminated, eliminated, squares);
    }
    squares_ = SumOfLanes<R>(squares);
    result_.SetDiagonal(c, next_[c], unit_);
  }

  /// Replaces x by v, and returns tau. Clears the product A v.
  T MakeReflector(std::int64_t c) {
    const auto [beta, tau, scale] = ScalarsOfReflector(c);
    const Factor<T> factor(scale);
    for (std::int64_t i = 0; i < RoundUp(c, kUnit); i += kElements<T>) {
      const Addend<T> eliminated(FirstElements<T>(LoadElements(next_ + i), c - 1 - i));
      StoreElements(next_ + i, eliminated.AddTo(UnitVector<T>(c - 1 - i), factor));
      StoreElements(ofRows_ + i, Wide<R>{});
      StoreElements(ofColumns_ + i, Wide<R>{});
    }
    result_.SetBeside(c, beta, tau, unit_);
    result_.stored.SetColumn(c, {0, c - 1}, next_);
    return tau;
  }

  ReflectorScalars<T> ScalarsOfReflector(std::int64_t c) {
    // Smaller sums have lost what matters on the way.
    constexpr R kRounding = std::numeric_limits<R>::epsilon();
    constexpr R kSmallest = std::numeric_limits<R>::min() / (kRounding * kRounding);
    T pivot = next_[c - 1];
    if (!(squares_ > kSmallest)) {
      const T tau = Larfg(c, pivot, next_, 1);
      return {std::real(pivot), tau, 1};
    }
    return ReflectorFromSquares(pivot, squares_);
  }

  void CompleteW(std::int64_t c, T tau) const {
    Wide<R> products = {};
    for (std::int64_t i = 0; i < c; i += kElements<T>) {
      const Wide<R> av = LoadElements(ofRows_ + i) + LoadElements(ofColumns_ + i);
      StoreElements(w_ + i, av);
      products = Fma(LoadElements(v_ + i), av, products);
    }
    const Factor<T> ofAv(tau), ofV(-std::norm(tau) * SumOfLanes<R>(products) / 2);
    for (std::int64_t i = 0; i < c; i += kElements<T>) {
      const Wide<R> w = Addend<T>(w_ + i).Times(ofAv);
      StoreElements(w_ + i, Addend<T>(v_ + i).AddTo(w, ofV));
    }
  }

  static constexpr std::int64_t kUnit = 128 / sizeof(T);

  const PackedTriangle<T>& a_;
  const int order_;
  const R unit_;
  const TridiagonalForm<T>& result_;
  const std::int64_t length_;
  T* v_;
  T* const w_;
  T* next_;          ///< x, then the next v
  T* const ofRows_;  ///< A v, in two parts
  T* const ofColumns_;
  R squares_;  ///< the sum of those of the elements that have to go
};

}  // namespace

template <class T>
void ReduceAlone(const PackedTriangle<T>& a, int order, Real<T> unit,
                 const TridiagonalForm<T>& result, T* room) {
  if (order > 0) Reduction<T>(a, order, unit, result, room).Run();
}

#define QLAPACK_DEFINE(letter, T) \
  template void ReduceAlone(const PackedTriangle<T>&, int, Real<T>, const TridiagonalForm<T>&, T*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
