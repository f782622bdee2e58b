#include "lapack/reduction/sb2st.h"

#include "frame/units.h"
#include "householder/reflector.h"

namespace qlapack {
namespace {

/// So many neighbouring columns are worked on at once: what they have in common is read once. With
/// long vectors, the corners that don't fill any take longest, and are smaller.
template <class T>
constexpr int kAtOnce = kVectorBytes == 16 ? kBandUnit / kParts<T> : 4;

/// Factors that are the conjugates of a vector's elements, each multiplied by that number.
template <class T>
ColumnFactors<T, kAtOnce<T>> ConjugateFactors(T scale, const T* x) {
  T factors[kAtOnce<T>];
  std::transform(x, x + kAtOnce<T>, factors, [&](T element) { return scale * Conj(element); });
  return ColumnFactors<T, kAtOnce<T>>(factors);
}

/// One thread's part of the chase. Its vectors are some elements longer than the band is wide, and
/// those are zero.
template <class T>
class Chase {
 public:
  /// The elements of a vector, and of a reflector, which is a vector and its tau. They are whole
  /// cache lines: no two threads write to the same one, and all vectors are aligned alike, on which
  /// the rounding of norms depends.
  static std::int64_t Length(int band) {
    constexpr std::int64_t kLine = 128 / sizeof(T);
    return RoundUp(RoundUp(band, kBandUnit) + kElements<T> + 1, kLine);
  }

  /// `arriving` has a place for each part of the way, where it leaves the sweep's reflector for the
  /// next one; `room` takes two vectors.
  Chase(const BandMatrix<T>& a, const SweepReflectors<T>& kept, T* arriving, T* room)
      : a_(a),
        band_(a.Band()),
        length_(Length(band_)),
        kept_(kept),
        arriving_(arriving),
        w_(room),
        next_(room + length_) {
    std::fill_n(room, 2 * length_, T(0));
  }

  void Run(const SweepTask& task) {
    T* const v = arriving_ + task.part * length_;
    T& tau = v[length_ - 1];
    if (task.part > 0) {
      std::copy_n(v - length_, length_, v);
    } else {
      std::fill_n(v, length_, T(0));
      tau = Eliminate(a_.At(task.sweep + 1, task.sweep), v);
    }
    for (int k = task.first; k < task.end; ++k) {
      const std::int64_t begin = task.sweep + 1 + std::int64_t{k} * band_;
      std::copy_n(v, SizeAt(begin), kept_.Vector(task.sweep, k));
      kept_.Tau(task.sweep, k) = tau;
      ApplyToSquare(begin, v, tau);
      if (begin + band_ < a_.Order()) {
        tau = ApplyBelow(begin, v, tau);
        std::copy_n(next_, band_, v);
      }
    }
  }

 private:
  /// The rows of a square that begins in that one: fewer at the end of the matrix.
  int SizeAt(std::int64_t begin) const { return std::min<std::int64_t>(band_, a_.Order() - begin); }

  /// Makes the reflector that leaves one element of the column, a real one. Returns its tau.
  T Eliminate(T* column, T* v) const {
    std::copy_n(column, band_, v);
    const T tau = Larfg(band_, v[0], v + 1, 1);
    column[0] = std::exchange(v[0], T(1));
    std::fill_n(column + 1, band_ - 1, T(0));
    return tau;
  }

  /// D := H^H D H = D - w v^H - v w^H, with p = tau D v and w = p - (tau^H v^H p / 2) v, for the
  /// square D on the diagonal that begins in row `begin`.
  void ApplyToSquare(std::int64_t begin, const T* v, T tau) {
    const int size = SizeAt(begin);
    std::fill_n(w_, length_, T(0));
    MultiplySquare(begin, size, v);
    T product = 0;
    for (int i = 0; i < size; ++i) {
      w_[i] *= tau;
      product += Conj(v[i]) * w_[i];
    }
    const T half = -Conj(tau) * product / Real<T>(2);
    for (int i = 0; i < size; ++i) w_[i] += half * v[i];
    std::fill(w_ + size, w_ + length_, T(0));

    for (int j = 0; j < size; j += kAtOnce<T>) {
      AddTwoProducts(size - j, a_.At(begin + j, begin + j), a_.Stride(), v + j,
                     ConjugateFactors<T>(-1, w_ + j), w_ + j, ConjugateFactors<T>(-1, v + j));
    }
  }

  /// w := w + D v, where each element below the diagonal counts for its column, too. Vectors reach
  /// into the rows below D: there v is zero, and w is cleared afterwards.
  void MultiplySquare(std::int64_t begin, int size, const T* v) {
    for (int j = 0; j < size; j += kAtOnce<T>) {
      T* const corner = a_.At(begin + j, begin + j);
      for (int c = 0; c < kAtOnce<T>; ++c) {
        w_[j + c] += std::real(corner[c + c * a_.Stride()]) * v[j + c];
        for (int r = c + 1; r < kAtOnce<T>; ++r) {
          const T element = corner[r + c * a_.Stride()];
          w_[j + r] += element * v[j + c];
          w_[j + c] += Conj(element) * v[j + r];
        }
      }
      const int below = j + kAtOnce<T>;
      DotProducts<T, kAtOnce<T>> products;
      AddProductOfRows({0, size - below}, corner + kAtOnce<T>, {a_.Stride(), kElements<T>},
                       ColumnFactors<T, kAtOnce<T>>(v + j), NoChange<T>(), v + below, w_ + below,
                       products);
      products.AddTo(w_ + j);
    }
  }

  /// w := B v for the rows first, ..., end - 1, for so many vectors of rows at a time as stay in
  /// registers.
  template <int Vectors>
  void MultiplyRows(std::int64_t first, std::int64_t end, const T* b, const T* v) const {
    constexpr int kStep = Vectors * kElements<T>;
    for (; first + kStep <= end; first += kStep) {
      SumOfMultiples<T> sums[2][Vectors];  // of every other column: less waiting
      const T* column = b + first;
      for (int j = 0; j < band_; j += 2) {
        Unroll<2>([&](auto k) {
          const Factor<T> factor(v[j + k]);
          Unroll<Vectors>(
              [&](auto i) { sums[k][i].Add(LoadElements(column + i * kElements<T>), factor); });
          column += a_.Stride();
        });
      }
      Unroll<Vectors>([&](auto i) {
        sums[0][i].Add(sums[1][i]);
        StoreElements(w_ + first + i * kElements<T>, sums[0][i].Total());
      });
    }
    if constexpr (Vectors > 1) MultiplyRows<Vectors / 2>(first, end, b, v);
  }

  /// B := G^H B H for the square B below D, where G is the next reflector: it eliminates the first
  /// column of B H = B + w v^H. Returns its tau.
  T ApplyBelow(std::int64_t begin, const T* v, T tau) {
    T* const b = a_.At(begin + band_, begin);
    const int size = SizeAt(begin + band_), rows = RoundUp(size, kElements<T>);
    MultiplyRows<kVectorBytes == 16 ? 8 : 4 / kPartsApart<T>>(0, rows, b, v);
    for (int i = 0; i < size; ++i) {
      w_[i] *= -tau;
      b[i] += w_[i];
    }
    const T tauOfNext = Eliminate(b, next_);
    const T last = std::exchange(b[0], T(0));
    const T wOnNext = DotProduct(rows, w_, next_);
    for (int j = 0; j < band_; j += kAtOnce<T>) {
      ApplyToColumns(rows, band_ - j, b + j * a_.Stride(), v + j, wOnNext, tauOfNext);
    }
    std::fill_n(b, band_, T(0));  // what was done to the first column was for nothing
    b[0] = last;
    return tauOfNext;
  }

  /// B := G^H (B + w v^H) for a group of columns: B + w v^H - u (B^H u + v w^H u)^H with the
  /// reflector's vector u. Only so many `columns` are left of B: those behind stay as they are.
  void ApplyToColumns(int rows, int columns, T* b, const T* v, T wOnNext, T tauOfNext) const {
    constexpr int kVectors = kVectorBytes == 16 ? 2 : 1;  // short ones would wait for their sums
    DotProducts<T, kAtOnce<T>> products[kVectors];
    const T *at = b, *x = next_;
    for (; x < next_ + rows; x += kVectors * kElements<T>, at += kVectors * kElements<T>) {
      Unroll<kVectors>([&](auto vector) {
        constexpr int kFirst = vector * kElements<T>;
        const typename DotProducts<T, kAtOnce<T>>::Partner partner(LoadElements(x + kFirst));
        Unroll<kAtOnce<T>>([&](auto j) {
          products[vector].template Add<j>(LoadElements(at + kFirst + j * a_.Stride()), partner);
        });
      });
    }
    T numbers[kAtOnce<T>];
    std::transform(v, v + kAtOnce<T>, numbers, [&](T element) { return element * wOnNext; });
    Unroll<kVectors>([&](auto vector) { products[vector].AddTo(numbers); });
    if (columns < kAtOnce<T>) std::fill(numbers + columns, numbers + kAtOnce<T>, T(0));
    AddTwoProducts(rows, b, a_.Stride(), w_, ConjugateFactors<T>(1, v), next_,
                   ConjugateFactors<T>(-Conj(tauOfNext), numbers));
  }

  const BandMatrix<T> a_;
  const int band_;
  const std::int64_t length_;
  const SweepReflectors<T> kept_;
  T* const arriving_;
  T* const w_;
  T* const next_;
};

}  // namespace

template <class T>
std::int64_t RoomToChase(int band, const Sb2stDag& graph, int threads) {
  return (graph.Parts() + 2 * threads) * Chase<T>::Length(band);
}

template <class T>
void ChaseBulges(const BandMatrix<T>& a, Sb2stDag& graph, int threads,
                 const SweepReflectors<T>& reflectors, T* room) {
  const std::int64_t length = Chase<T>::Length(a.Band());
  const int owners = std::min(threads, graph.Parts());  // others would only take work from them
  OnWorkers(owners, [&](int member, int members) {
    Chase<T> chase(a, reflectors, room, room + (graph.Parts() + 2 * member) * length);
    graph.Work(member, members, [&](const SweepTask& task) { chase.Run(task); });
  });
}

#define QLAPACK_DEFINE(letter, T)                                  \
  template std::int64_t RoomToChase<T>(int, const Sb2stDag&, int); \
  template void ChaseBulges(const BandMatrix<T>&, Sb2stDag&, int, const SweepReflectors<T>&, T*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
