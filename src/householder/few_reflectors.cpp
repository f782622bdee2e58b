/*
 * Multiplies up to four reflectors with each other and with other columns, and subtracts their
 * multiples from such columns. The two public entry points choose an instance by whether V and C
 * are adjoint views, so that only those instances carry buffers for copies. An instance brings V
 * into columns once, then goes through C in blocks of columns, copying each block if needed.
 * Within a block, small kernels from a table, chosen by the number of reflectors and columns, do
 * the arithmetic. Results for an adjoint C reach the matrix only when its block is written back.
 */
#include "householder/few_reflectors.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <type_traits>
#include <utility>

#include "threads/threads.h"
#include "vectors/products.h"
#include "vectors/vector_tile.h"

namespace qlapack {
namespace {

/// The columns that meet the reflectors at a time: their products stay in registers.
constexpr int kTile = 2;

/// Neighbouring columns, for vectors to work on.
template <class T>
struct Columns {
  T* first;
  std::int64_t next;  ///< how far it is from one to the next

  Columns From(int j) const { return {first + j * next, next}; }
  operator Columns<const T>() const { return {first, next}; }
};

/// Columns as they are seen. Those of an adjoint view lie in rows: they are copied, if there may be
/// any. Without them, a small call is over before it would have touched the room for copies.
template <class T, int Most>
class SeenColumns {
  using Element = std::remove_const_t<T>;

 public:
  // Keeps a reference, so the view has to outlive this object; callers give each block a name for
  // that reason.
  explicit SeenColumns(const View<T>& a) : a_(a) {}

  /// Where they are, or will be.
  Columns<T> Place() {
    // For a copied view the room holds nothing yet: this alone is enough only where every element
    // is written before it is read.
    return !IsCopied() ? Columns<T>{a_.data, a_.ld} : Columns<T>{Copy(), kFewRows};
  }
  Columns<T> Read() {
    if (IsCopied()) CopyRows();
    return Place();
  }
  // Without a copy there is nothing to do, since the kernels have then worked in the matrix
  // itself.
  void Write() {
    if (IsCopied()) WriteRows();
  }

 private:
  void CopyRows() { CopyFew<Element>(a_, Copy(), kFewRows); }
  // Conjugates the copy in place, so the copy no longer holds the columns as seen once this is
  // done.
  [[gnu::noinline]] void WriteRows() {
    Conjugate();
    if (a_.columns == 1) {
      for (int i = 0; i < a_.rows; ++i) a_.data[i * std::int64_t{a_.ld}] = Copy()[i];
    } else {
      // The counts describe the source as it lies in memory: here the copy, with a_.rows elements
      // in each column. CopyFew passes them the other way round.
      TransposeBlock<Element, kVectorBytes>(a_.rows, a_.columns, Copy(), kFewRows, a_.data, a_.ld);
    }
  }

  // Where Most is 0 this is false at compile time, so the one byte of room is never used as a
  // copy.
  bool IsCopied() const { return Most > 0 && a_.isAdjoint; }
  Element* Copy() { return reinterpret_cast<Element*>(copy_); }
  void Conjugate() {
    if constexpr (kIsComplex<Element>) {
      for (int j = 0; j < a_.columns; ++j) {
        Element* const column = Copy() + j * kFewRows;
        std::transform(column, column + a_.rows, column, Conj<Element>);
      }
    }
  }

  const View<T>& a_;
  alignas(64) unsigned char copy_[std::max<int>(1, Most* kFewRows * sizeof(T))];
};

/// x itself, which the compiler then doesn't load again for each product.
template <class R>
Wide<R> InRegister(Wide<R> x) {
#if defined(__x86_64__)
  // The empty statement claims to change x in a vector register, so the compiler must keep that
  // value instead of folding the load into each use.
  asm("" : "+v"(x));
#endif
  return x;
}

template <class T>
Wide<Real<T>> LoadRows(const T* from) {
  return LoadInHalves(reinterpret_cast<const Real<T>*>(from));
}
template <class T>
Wide<Real<T>> LoadRows(const T* from, int count) {
  return LoadElements(from, count);
}

/// Calls work(i) for whole vectors of rows, and work(i, count) for the first ones, `before` of them
/// and fewer than these take, and for the rest.
template <class T, class Work>
[[gnu::always_inline]] inline void ForVectors(Range rows, std::int64_t before, Work work) {
  // Whole vectors come first and both ends last, so work must not depend on the order of rows.
  // With rows 0 to 20, before = 3 and 8 elements to a vector, the calls are work(3), work(11),
  // work(0, 3) and work(19, 2). `before` must not exceed the number of rows.
  std::int64_t i = rows.begin + before;
  for (; i + kElements<T> <= rows.end; i += kElements<T>) work(i);
  for (const Range end : {Range{rows.begin, rows.begin + before}, Range{i, rows.end}}) {
    if (end.Count() > 0) work(end.begin, static_cast<int>(end.Count()));
  }
}

/// The rows before the first one from which on vectors of a column fill lines of the cache: others
/// take much longer to write.
template <class T>
std::int64_t RowsBeforeLine(std::int64_t rows, const T* column) {
  // The minus applies before the remainder and wraps, as the number is unsigned. With 8 elements
  // to a vector and an address 13 elements from zero, -13 modulo 8 gives 3, and 13 + 3 is a
  // multiple of 8.
  const std::int64_t before =
      -(reinterpret_cast<std::uintptr_t>(column) / sizeof(T)) % kElements<T>;
  // Short columns start at once. This also keeps the result below the number of rows, as
  // ForVectors needs.
  return rows < 16 * kElements<T> ? 0 : before;
}

/// The products v(i)^H v(j) for i < j, column by column, if they are wanted; then v(i)^H c(j).
template <class T, int Reflectors, int Others, bool Couples>
[[gnu::flatten]] void MultiplyTile(int rows, Columns<const T> v, Columns<const T> c, T* products) {
  // Products of pairs take the first places: (0,1), (0,2), (1,2), (0,3) and so on. Four reflectors
  // have 6 pairs, so their products with the first other column begin at place 6.
  constexpr int kPairs = Couples ? Reflectors * (Reflectors - 1) / 2 : 0;
  // A single reflector without other columns has no products, and `products` stays untouched.
  if constexpr (kPairs + Others == 0) return;
  using Products = DotProducts<T, std::max(1, kPairs + Reflectors * Others)>;
  Products totals;
  // Each piece has sums of its own that go into the totals, so that long columns don't pile up
  // rounding errors in one sum.
  for (std::int64_t begin = 0, end; begin < rows; begin = end) {
    end = std::min<std::int64_t>(begin + 2 * kElementsOfSum<T>, rows);
    Products sums;
    ForVectors<T>(
        {begin, end}, 0, [&](std::int64_t i, auto... count) __attribute__((always_inline)) {
          Wide<Real<T>> x[Reflectors];
          Unroll<Reflectors>([&](auto j) __attribute__((always_inline)) {
            x[j] = InRegister<Real<T>>(LoadRows(v.first + i + j * v.next, count...));
            if constexpr (Couples) {
              const typename Products::Partner partner(x[j]);
              // Only the reflectors before j are paired with it; they are already in x, so each is
              // loaded once per vector of rows.
              Unroll<j>([&](auto k) __attribute__((always_inline)) {
                sums.template Add<j*(j - 1) / 2 + k>(x[k], partner);
              });
            }
          });
          Unroll<Others>([&](auto j) __attribute__((always_inline)) {
            const typename Products::Partner partner(LoadRows(c.first + i + j * c.next, count...));
            Unroll<Reflectors>([&](auto k) __attribute__((always_inline)) {
              sums.template Add<kPairs + j * Reflectors + k>(x[k], partner);
            });
          });
        });
    totals.Add(sums);
  }
  totals.StoreTo(products);
}

/// C := C - V Y.
template <class T, int Reflectors, int Others, bool IsFresh>
[[gnu::flatten]] void SubtractTile(int rows, Columns<const T> v, const T* y, std::int64_t ldy,
                                   Columns<T> c) {
  // Negated here, so that the loop below only has to add. The factors lie without gaps, whatever
  // ldy is: with 3 reflectors, J = 4 takes row 1 of column 1.
  const auto factors = [&]<int... J>(std::integer_sequence<int, J...>) {
    return std::array{Factor<T>(-y[J % Reflectors + J / Reflectors * ldy])...};
  }
  (std::make_integer_sequence<int, Reflectors * Others>());
  // Only the first column of C decides where whole vectors start; the others follow its rows.
  ForVectors<T>(
      {0, rows}, RowsBeforeLine(rows, c.first),
      [&](std::int64_t i, auto... count) __attribute__((always_inline)) {
        Wide<Real<T>> x[Reflectors];
        Unroll<Reflectors>([&](auto k) __attribute__((always_inline)) {
          x[k] = LoadRows(v.first + i + k * v.next, count...);
        });
        Unroll<Others>([&](auto j) __attribute__((always_inline)) {
          T* const to = c.first + i + j * c.next;
          SumOfMultiples<T> sum;
          // A fresh C is never loaded, so it may hold anything before, even NaN.
          if constexpr (!IsFresh) sum = SumOfMultiples<T>(LoadRows(to, count...));
          Unroll<Reflectors>([&](auto k) __attribute__((always_inline)) {
            sum.Add(x[k], factors[j * Reflectors + k]);
          });
          StoreElements(to, count..., sum.Total());
        });
      });
}

/// Both for each number of reflectors and columns.
template <class T>
struct Tiles {
  using Multiply = void (*)(int, Columns<const T>, Columns<const T>, T*);
  using Subtract = void (*)(int, Columns<const T>, const T*, std::int64_t, Columns<T>);

  template <int... I>
  static constexpr auto All(std::integer_sequence<int, I...>) {
    struct {
      // The entries are written out for kTile = 2 and kFewReflectors = 4. If either constant
      // grows, these lists must grow too, or the places left over hold null pointers. Here the
      // second index is the number of other columns itself, as it may be 0; in the other tables it
      // is one less.
      Multiply couple[kFewReflectors][kTile + 1] = {{&MultiplyTile<T, I + 1, 0, true>,
                                                     &MultiplyTile<T, I + 1, 1, true>,
                                                     &MultiplyTile<T, I + 1, 2, true>}...};
      Multiply multiply[kFewReflectors][kTile] = {
          {&MultiplyTile<T, I + 1, 1, false>, &MultiplyTile<T, I + 1, 2, false>}...};
      Subtract subtract[kFewReflectors][kTile] = {
          {&SubtractTile<T, I + 1, 1, false>, &SubtractTile<T, I + 1, 2, false>}...};
      // Fresh columns need no loads of their own, and up to four are formed at a time.
      Subtract form[kFewReflectors][kFewReflectors] = {
          {&SubtractTile<T, I + 1, 1, true>, &SubtractTile<T, I + 1, 2, true>,
           &SubtractTile<T, I + 1, 3, true>, &SubtractTile<T, I + 1, 4, true>}...};
    } tiles;
    return tiles;
  }
};
template <class T>
constexpr auto kTiles = Tiles<T>::All(std::make_integer_sequence<int, kFewReflectors>());

/// Calls work(first, count) for as many columns at a time as are copied.
template <class Work>
void ForColumns(int columns, Work work) {
  // 30 columns give (0, 12), (12, 12) and (24, 6); no columns give no call at all.
  for (int j = 0; j < columns; j += kFewColumns) work(j, std::min(kFewColumns, columns - j));
}

/// The first columns also give those of the reflectors with each other.
template <bool CopiesV, bool CopiesC, class T>
[[gnu::noinline]] void AddProducts(const View<const T>& v, const View<const T>& c, const View<T>& s,
                                   const View<T>& w) {
  // Must be from 1 to kFewReflectors, since k - 1 picks the row of the tables.
  const int k = v.columns;
  SeenColumns<const T, CopiesV ? kFewReflectors : 0> ofV(v);
  const Columns<const T> reflectors = ofV.Read();
  // At most 14 places are filled: 6 pairs of four reflectors and 4 products with each of two
  // columns.
  alignas(64) T products[kFewReflectors * (kFewReflectors + kTile)];
  // Adds the pairs to S in the order in which the kernel stored them, and returns where the
  // products with C begin.
  const auto couple = [&](int count, const Columns<const T>& others) {
    kTiles<T>.couple[k - 1][count](v.rows, reflectors, others, products);
    const T* next = products;
    for (int j = 1; j < k; ++j) {
      for (int i = 0; i < j; ++i) s.data[i + j * std::int64_t{s.ld}] += *next++;
    }
    return next;
  };
  // ForColumns would do nothing here, but S still needs its products.
  if (c.columns == 0) couple(0, {});
  ForColumns(c.columns, [&](int first, int columns) {
    const View<const T> some = c.Block(0, first, c.rows, columns);
    SeenColumns<const T, CopiesC ? kFewColumns : 0> ofC(some);
    const Columns<const T> others = ofC.Read();
    for (int j = 0; j < columns; j += kTile) {
      const int count = std::min(kTile, columns - j);
      const T* next = products;
      // Only the very first tile takes the pairs; a second time would add them to S twice.
      if (first + j == 0) {
        next = couple(count, others);
      } else {
        kTiles<T>.multiply[k - 1][count - 1](v.rows, reflectors, others.From(j), products);
      }
      for (int l = first + j; l < first + j + count; ++l) {
        for (int i = 0; i < k; ++i) w.data[i + l * std::int64_t{w.ld}] += *next++;
      }
    }
  });
}

template <bool CopiesV, bool CopiesC, class T>
[[gnu::noinline]] void Subtract(const View<const T>& v, const View<const T>& y, const View<T>& c,
                                bool isFresh) {
  SeenColumns<const T, CopiesV ? kFewReflectors : 0> ofV(v);
  const Columns<const T> reflectors = ofV.Read();
  // This has to match the table chosen below: 7 columns go as 4 and 3 if fresh, otherwise as 2, 2,
  // 2 and 1.
  const int tile = isFresh ? kFewReflectors : kTile;
  ForColumns(c.columns, [&](int first, int columns) {
    const View<T> some = c.Block(0, first, c.rows, columns);
    SeenColumns<T, CopiesC ? kFewColumns : 0> ofC(some);
    const Columns<T> others = isFresh ? ofC.Place() : ofC.Read();
    for (int j = 0; j < columns; j += tile) {
      const int count = std::min(tile, columns - j);
      const auto subtract = isFresh ? kTiles<T>.form[v.columns - 1][count - 1]
                                    : kTiles<T>.subtract[v.columns - 1][count - 1];
      // Y is read directly by its ld, without regard to an adjoint view, so it has to lie in
      // columns.
      subtract(v.rows, reflectors, y.data + (first + j) * std::int64_t{y.ld}, y.ld, others.From(j));
    }
    ofC.Write();
  });
}

/// What make(ofV, ofC) gives for each, by whether V and C are copied.
template <class Make>
constexpr auto ForCopies(Make make) {
  // The constants are passed as types, so that make can use them as template arguments. False
  // comes first, to let a bool serve as the index.
  constexpr std::false_type no;
  constexpr std::true_type yes;
  return std::array{std::array{make(no, no), make(no, yes)},
                    std::array{make(yes, no), make(yes, yes)}};
}

}  // namespace

template <class T>
void CopyFew(const Operand<T>& a, T* copy, int ld) {
  // The view is taken as adjoint without a check: its column j is row j of the data, and `rows`
  // counts elements along that row.
  const auto [data, rows, columns, lda, isAdjoint, packed] = a;
  if (columns == 1 && lda == 1) {
    std::copy_n(data, rows, copy);
  } else if (columns == 1) {
    for (int i = 0; i < rows; ++i) copy[i] = data[i * std::int64_t{lda}];
  } else {
    TransposeBlock<T, kVectorBytes>(columns, rows, data, lda, copy, ld);
  }
  if constexpr (kIsComplex<T>) {
    for (int j = 0; j < columns; ++j) {
      // Works on whole vectors, even past the last row: 10 rows with 4 elements to a vector touch
      // elements 0 to 11. So ld and the room behind the last column must allow for rows rounded
      // up.
      for (int i = 0; i < rows; i += kElements<T>) {
        T* const elements = copy + i + j * ld;
        StoreElements(elements, Conjugated<T>(LoadElements(elements)));
      }
    }
  }
}

template <class T>
void AddProductsOfFew(const Operand<T>& v, const Operand<T>& c, const View<T>& s,
                      const View<T>& w) {
  static constexpr auto kEach =
      ForCopies([](auto ofV, auto ofC) { return &AddProducts<ofV, ofC, T>; });
  // The first index stands for V, the second for C, as in ForCopies.
  kEach[v.isAdjoint][c.isAdjoint](v, c, s, w);
}

template <class T>
void SubtractFew(const Operand<T>& v, const Operand<T>& y, const View<T>& c, bool isFresh) {
  static constexpr auto kEach =
      ForCopies([](auto ofV, auto ofC) { return &Subtract<ofV, ofC, T>; });
  kEach[v.isAdjoint][c.isAdjoint](v, y, c, isFresh);
}

// The templates are defined only in this source, so each precision that others call has to be
// instantiated here, or linking fails.
#define QLAPACK_DEFINE(letter, T)                                                              \
  template void AddProductsOfFew(const View<const T>&, const View<const T>&, const View<T>&,   \
                                 const View<T>&);                                              \
  template void SubtractFew(const View<const T>&, const View<const T>&, const View<T>&, bool); \
  template void CopyFew(const View<const T>&, T*, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
