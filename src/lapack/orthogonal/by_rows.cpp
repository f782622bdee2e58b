#include "lapack/orthogonal/by_rows.h"

#include <algorithm>
#include <limits>

#include "frame/buffer.h"
#include "frame/units.h"
#include "householder/block_reflector.h"
#include "householder/few_reflectors.h"
#include "lapack/orthogonal/one_by_one.h"
#include "threads/shared_steps.h"
#include "threads/team.h"

namespace qlapack {
namespace {

template <class T>
T NaN() {
  return std::numeric_limits<Real<T>>::quiet_NaN();
}

template <class T>
void Fill(const View<T>& a, T x) {
  const View<T> stored = a.isAdjoint ? a.Adjoint() : a;
  for (int j = 0; j < stored.columns; ++j) {
    std::fill_n(stored.data + j * std::int64_t{stored.ld}, stored.rows, x);
  }
}

/// H = I - V T V^H for each panel of reflectors, as one member of a team sees it:
///
///     S = V^H V, W = V^H C     sums, to which each member adds those over its own rows
///     Y = T W                  of which each has some columns
///     C = C - V Y              in the own rows
template <class T>
class RowsOfMember {
 public:
  /// What the panels meet: W has so many columns, and Y as many or more.
  struct Lines {
    int met, all;
  };

  static std::int64_t Room(int width, Lines lines, int members) {
    const Sums sums(width, lines);
    return members * (sums.parts * sums.part + SizeOfCopy(width)) +
           sums.TotalsOf(members) * sums.total;
  }

  RowsOfMember(const Team& team, const View<const T>& v, bool isBackward, const T* tau, int width,
               Lines lines, T* room)
      : team_(team),
        v_(v),
        isBackward_(isBackward),
        tau_(tau),
        width_(width),
        sums_(width, lines),
        copy_(room + team.rank * SizeOfCopy(width)),
        parts_(room + team.members * SizeOfCopy(width)),
        totals_(parts_ + team.members * sums_.parts * sums_.part),
        share_(team.rank) {}

  /// In steps, since there are many where lines are few: next(step) returns when step(share) was
  /// called for each member's share, by whoever had a core. To subtract the products with one panel
  /// and to add up those with the next one is a single step.
  template <class Next>
  void Apply(Next next, Op op, const View<T>& c) {
    T* const total = totals_ + (sums_.areShared ? 0 : team_.rank * sums_.total);
    Panel last = {};
    for (int turn = 0; turn <= Panels(); ++turn) {
      const Panel panel = turn == Panels() ? Panel{} : PanelOfTurn(op, turn);
      Together(next, [&] {
        if (last.count > 0) {
          if (!sums_.areShared) ApplyTToMine(op, last, AddUp(last, c, turn - 1, total), c.columns);
          const View<T> y = {total + last.count * last.count, last.count, c.columns, last.count};
          ForMyRows(last, RowsAtOnce(c),
                    [&](Range rows) { Subtract(Reflectors(last, rows), y, RowsOf(c, rows)); });
        }
        if (panel.count > 0) AddProducts(panel, c, turn);
      });
      if (panel.count > 0 && sums_.areShared) {
        Together(next, [&] { AddUp(panel, c, turn, total); });
        Together(next, [&] {
          ApplyTToMine(op, panel, {total, panel.count, panel.count, panel.count}, c.columns);
        });
      }
      last = panel;
    }
  }

  /// Columns begin as those of the identity, when the panel comes whose place they take.
  template <class Next>
  void Form(Next next, const View<T>& q) {
    for (int p = Panels() - 1; p >= 0; --p) {
      const Panel panel = PanelAt(p);
      const int end = p == Panels() - 1 ? q.columns : panel.before + panel.count;
      FormPanel(next, panel, Columns(q, panel.before, end - panel.before),
                Columns(q, end, q.columns - end));
    }
  }

 private:
  /// So many rows are worked on at a time.
  static constexpr int kRows = 128;

  /// Reflectors are counted from the end where the longest ones are.
  struct Panel {
    int before;
    int count;
  };

  /// Q := H E for the columns E of the identity that become own ones now, and C := H C for others.
  template <class Next>
  void FormPanel(Next& next, const Panel& panel, const View<T>& own, const View<T>& c) {
    const int k = panel.count;
    const std::int64_t unit = isBackward_ ? v_.rows - panel.before - own.columns : panel.before;
    const View<T> s = {totals_, k, k, k};
    const View<T> y = s.Block(0, k, k, c.columns);
    const View<T> z = s.Block(0, k + c.columns, k, own.columns);
    const auto applyT = [&] { ApplyTToMine(Op::None, panel, s, c.columns + own.columns); };
    Together(next, [&] { AddProducts(panel, c, 0); });
    Together(next, [&] {
      if (share_ > 0 && !sums_.areShared) return;
      AddUp(panel, c, 0, totals_);
      if (share_ == 0) CopyRowsOfV(panel, unit, z);  // V^H E
      if (!sums_.areShared) applyT();
    });
    if (sums_.areShared) Together(next, applyT);
    Together(next, [&] { FormMyRows(panel, unit, y, z, own, c); });
  }
  void FormMyRows(const Panel& panel, std::int64_t unit, const View<T>& y, const View<T>& z,
                  const View<T>& own, const View<T>& c) {
    const int k = panel.count;
    const T* const products = totals_ + (isBackward_ ? (k - 1) * k : 0);
    if (k > 1 && !AreFinite(k, TauOf(panel), products, isBackward_ ? 1 : k)) {
      if (share_ == 0) FormBesideNaN(own, panel.before, k, isBackward_, TauOf(panel));
      return ForMyRows(panel, kRows, [&](Range rows) { Fill(RowsOf(c, rows), NaN<T>()); });
    }
    const bool isInPlace = AreFew() && own.columns <= kFewReflectors;
    ForMyRows(panel, isInPlace ? RowsAtOnce(own) : kRows, [&](Range rows) {
      const View<const T> v = isInPlace ? Reflectors(panel, rows) : Copied(panel, rows);
      if (c.columns > 0) Subtract(v, y, RowsOf(c, rows));
      const Range corner = Common(rows, CornerOf(panel));
      LeaveOutUnits(panel, rows.begin, corner);
      AreFew() ? SubtractFew(v, z, RowsOf(own, rows), true) : FormOwn(v, z, RowsOf(own, rows));
      AddUnits(corner, CornerOf(panel).begin, Common(rows, {unit, unit + own.columns}), unit, z,
               own);
    });
    ForMine(isBackward_ ? Range{v_.rows - panel.before, v_.rows} : Range{0, panel.before}, kRows,
            [&](Range rows) { Fill(RowsOf(own, rows), T(0)); });
  }
  void CopyRowsOfV(const Panel& panel, std::int64_t first, const View<T>& z) {
    for (int i = 0; i < z.columns; i += kRows) {
      const int rows = std::min(kRows, z.columns - i);
      const Range piece = {first + i, std::min<std::int64_t>(first + i + kRows, v_.rows)};
      Copy(Copied(panel, piece).Block(0, 0, rows, z.rows).Adjoint(), z.Block(0, i, z.rows, rows));
    }
  }

  /// Calls work() for each share of the rows.
  template <class Next, class Work>
  void Together(Next& next, Work work) {
    next([&](int share) {
      share_ = share;
      work();
    });
  }

  int Panels() const { return (v_.columns + width_ - 1) / width_; }
  Panel PanelOfTurn(Op op, int turn) const {
    return PanelAt(op == Op::None ? Panels() - 1 - turn : turn);
  }
  Panel PanelAt(int p) const { return {p * width_, std::min(width_, v_.columns - p * width_)}; }
  template <class U>
  View<U> Columns(const View<U>& a, int before, int count) const {
    return a.Block(0, isBackward_ ? a.columns - before - count : before, a.rows, count);
  }
  template <class U>
  static View<U> RowsOf(const View<U>& a, Range rows) {
    return a.Block(rows.begin, 0, rows.Count(), a.columns);
  }
  const T* TauOf(const Panel& panel) const {
    return tau_ + (isBackward_ ? v_.columns - panel.before - panel.count : panel.before);
  }
  /// The rows of the unit elements.
  Range CornerOf(const Panel& panel) const {
    const std::int64_t first = isBackward_ ? v_.rows - panel.before - panel.count : panel.before;
    return {first, first + panel.count};
  }

  /// Many sums are shared: each member adds up some. It takes less time to add up few than to wait
  /// for others, so everyone does, and one member may be a sum ahead.
  struct Sums {
    Sums(std::int64_t width, Lines lines)
        : part(width * (width + lines.met)),
          total(width * (width + lines.all)),
          areShared(total > 1024),
          parts(areShared ? 1 : 2) {}
    std::int64_t TotalsOf(int members) const { return areShared ? 1 : members; }

    std::int64_t part, total;  ///< their elements
    bool areShared;
    int parts;  ///< of each member
  };

  static std::int64_t SizeOfCopy(int width) { return std::int64_t{width} * kRows; }

  bool AreFew() const { return width_ <= kFewReflectors; }
  /// Many lines that lie in rows suit the matrix product as they are.
  bool SuitFew(const View<const T>& c) const {
    return AreFew() && (!c.isAdjoint || c.columns <= kFewColumns);
  }

  static Range Common(Range x, Range y) {
    const std::int64_t begin = std::max(x.begin, y.begin);
    return {begin, std::max(begin, std::min(x.end, y.end))};
  }

  /// Calls work(rows) for the own ones among these. They are two parts, one from each end: the rows
  /// at one end have fewer reflectors.
  template <class Work>
  void ForMine(Range all, int atOnce, Work work) const {
    const int parts = team_.members == 1 ? 1 : 2 * team_.members;
    const auto forPart = [&](int part) {
      const Range mine = ShareInUnits(v_.rows, 128 / sizeof(T), parts, part);
      const std::int64_t end = std::min(all.end, mine.end);
      for (std::int64_t i = std::max(all.begin, mine.begin); i < end; i += atOnce) {
        work(Range{i, std::min(i + atOnce, end)});
      }
    };
    forPart(share_);
    if (parts > 1) forPart(parts - 1 - share_);
  }
  /// The same for the rows where the panel isn't zero. Those by the unit elements can be copied.
  template <class Work>
  void ForMyRows(const Panel& panel, int atOnce, Work work) const {
    const auto [first, end] = CornerOf(panel);
    if (isBackward_) {
      const std::int64_t near = std::max<std::int64_t>(end - kRows, 0);
      ForMine({near, end}, kRows, work);
      ForMine({0, near}, atOnce, work);
    } else {
      const std::int64_t near = std::min<std::int64_t>(first + kRows, v_.rows);
      ForMine({first, near}, kRows, work);
      ForMine({near, v_.rows}, atOnce, work);
    }
  }
  /// More rows than fit a copy, where there is none.
  int RowsAtOnce(const View<const T>& c) const {
    return !AreFew() ? kRows : v_.isAdjoint || c.isAdjoint ? kFewRows : kRowsOfSum;
  }

  View<const T> Reflectors(const Panel& panel, Range rows) {
    const Range corner = CornerOf(panel);
    if (rows.begin < corner.end && rows.end > corner.begin) return Copied(panel, rows);
    return RowsOf(Columns(v_, panel.before, panel.count), rows);
  }
  /// Some rows of the panel, with what isn't stored written out.
  View<const T> Copied(const Panel& panel, Range rows) {
    const View<const T> stored = RowsOf(Columns(v_, panel.before, panel.count), rows);
    const View<T> copy = {copy_, stored.rows, stored.columns, kRows};
    if (stored.data == copied_ && stored.rows <= copiedRows_) return copy;
    copied_ = stored.data, copiedRows_ = stored.rows;
    if (stored.isAdjoint) {
      AreFew() ? CopyFew(stored, copy_, kRows) : Copy(stored, copy);
    } else {
      for (int j = 0; j < panel.count; ++j) {
        std::copy_n(stored.data + j * std::int64_t{stored.ld}, stored.rows, copy_ + j * kRows);
      }
    }
    const std::int64_t unit = CornerOf(panel).begin - rows.begin;  // the row of the first one
    for (int j = 0; j < panel.count; ++j) {
      T* const column = copy_ + j * kRows;
      const int diagonal = std::clamp<std::int64_t>(unit + j, -1, copy.rows);
      if (isBackward_) {
        std::fill(column + std::min(diagonal + 1, copy.rows), column + copy.rows, T(0));
      } else {
        std::fill(column, column + std::max(0, diagonal), T(0));
      }
      if (diagonal >= 0 && diagonal < copy.rows) column[diagonal] = 1;
    }
    return copy;
  }

  /// What the unit elements give is left for AddUnits: 1 - z is exact where columns of Q are long,
  /// and it has to be, for all else in them is small.
  void LeaveOutUnits(const Panel& panel, std::int64_t first, Range corner) {
    for (std::int64_t i = corner.begin; i < corner.end; ++i) {
      copy_[i - first + (i - CornerOf(panel).begin) * kRows] = 0;
      copied_ = nullptr;
    }
  }
  /// Adds 1 - Z in the rows of the corner, and 1 behind them where columns have their unit.
  static void AddUnits(Range corner, std::int64_t firstOfZ, Range units, std::int64_t unit,
                       const View<T>& z, const View<T>& q) {
    const auto add = [&q](std::int64_t i, std::int64_t j, T x) {
      *q.Block(i, j, 1, 1).data += q.isAdjoint ? Conj(x) : x;
    };
    for (std::int64_t j = 0; j < q.columns; ++j) {
      for (std::int64_t i = corner.begin; i < corner.end; ++i) {
        add(i, j, T(i - unit == j) - z.data[i - firstOfZ + j * z.ld]);
      }
    }
    for (std::int64_t i = units.begin; i < units.end; ++i) {
      if (i < corner.begin || i >= corner.end) add(i, i - unit, 1);
    }
  }

  void Subtract(const View<const T>& v, const View<T>& y, const View<T>& c) const {
    SuitFew(c) ? SubtractFew(v, y, c) : SubtractProduct(v, y, c);
  }

  /// Q := -V Z, where the columns that V belongs to need a triangle of Z.
  void FormOwn(const View<const T>& v, const View<T>& z, const View<T>& q) const {
    constexpr int kPart = 64;
    const int k = v.columns, others = q.columns - k;
    const int first = isBackward_ ? others : 0;
    for (int j = 0; j < k; j += kPart) {
      const int columns = std::min(kPart, k - j);
      const int begin = isBackward_ ? j : 0, depth = isBackward_ ? k - j : j + columns;
      Multiply(-1, v.Block(0, begin, v.rows, depth), z.Block(begin, first + j, depth, columns), 0,
               q.Block(0, first + j, q.rows, columns));
    }
    if (others == 0) return;
    const int behind = isBackward_ ? 0 : k;
    Multiply(-1, v, z.Block(0, behind, k, others), 0, q.Block(0, behind, q.rows, others));
  }

  /// S and W of a share, side by side. Those of neighbouring turns have places of their own, if
  /// one may be written while others are still added up.
  T* PartOf(int share, int turn) const {
    return parts_ + (share * sums_.parts + turn % sums_.parts) * sums_.part;
  }
  void AddProducts(const Panel& panel, const View<T>& c, int turn) {
    const int k = panel.count;
    const View<T> s = {PartOf(share_, turn), k, k, k}, w = {s.data + k * k, k, c.columns, k};
    std::fill_n(s.data, std::int64_t{k} * (k + c.columns), T(0));
    ForMyRows(panel, RowsAtOnce(c), [&](Range rows) {
      const View<const T> v = Reflectors(panel, rows), others = RowsOf(c, rows);
      if (SuitFew(c)) return AddProductsOfFew(v, others, s, w);
      if (AreFew()) {
        AddProductsOfFew(v, others.Block(0, 0, others.rows, 0), s, w);
      } else {
        MultiplyToTriangle(Triangle::Upper, 1, v.Adjoint(), v, 1, s);
      }
      if (c.columns > 0) Multiply(1, v.Adjoint(), others, 1, w);
    });
  }
  /// The sums of all shares, or the own ones of these. There is more room behind.
  View<T> AddUp(const Panel& panel, const View<T>& c, int turn, T* total) const {
    const int k = panel.count;
    const std::int64_t count = std::int64_t{k} * (k + c.columns);
    const Range mine = sums_.areShared ? Share(count, team_.members, share_) : Range{0, count};
    std::copy(PartOf(0, turn) + mine.begin, PartOf(0, turn) + mine.end, total + mine.begin);
    for (int share = 1; share < team_.members; ++share) {
      const T* const part = PartOf(share, turn);
      for (std::int64_t i = mine.begin; i < mine.end; ++i) total[i] += part[i];
    }
    return {total, k, k, k};
  }

  /// Y := op(T) Y for the columns behind S.
  void ApplyTToMine(Op op, const Panel& panel, const View<T>& s, int columns) const {
    const Range mine = sums_.areShared ? Share(columns, team_.members, share_) : Range{0, columns};
    const int k = panel.count;
    ApplyT(op, isBackward_, s, TauOf(panel), s.Block(0, k + mine.begin, k, mine.Count()));
  }

  const Team team_;
  const View<const T> v_;
  const bool isBackward_;
  const T* const tau_;
  const int width_;
  const Sums sums_;
  T* const copy_;
  T* const parts_;
  T* const totals_;
  const T* copied_ = nullptr;  ///< what the copy is of
  int copiedRows_ = 0;
  int share_;  ///< whose rows are worked on
};

/// A single row without gaps is a column of the same numbers, but for conjugates.
template <class T>
View<T> Straightened(const View<T>& a) {
  const bool isStraight = !kIsComplex<std::remove_const_t<T>> && a.columns == 1 && a.ld == 1;
  return a.isAdjoint && isStraight ? View<T>{a.data, a.rows, 1, a.rows} : a;
}

/// Calls work(team, room, next) on every member of a team, where next(step) returns when all shares
/// of a step are done. Returns false, with nothing done, when memory is short.
template <class T, class Work>
bool InSteps(int threads, std::int64_t size, Work work) {
  return WithRoom<T>(size, [&](T* room) {
    if (room == nullptr) return false;
    if (threads == 1) {
      work(kAlone, room, [](auto step) { step(0); });
      return true;
    }
    SharedSteps steps(threads);
    if (!steps.IsAllocated()) return false;
    OnWorkers(threads, [&](int member, int members) {
      work({threads, member}, room, steps.For(member, members));
    });
    return true;
  });
}

/// Equal panels, none of which has more than `most` reflectors. Few reflectors come in fours.
int WidthOfPanels(int reflectors, int most) {
  if (most <= kFewReflectors) return std::min(most, reflectors);
  const int panels = (reflectors + most - 1) / most;
  return (reflectors + panels - 1) / panels;
}

}  // namespace

template <class T>
bool ApplyByRows(Op op, const Operand<T>& stored, bool isBackward, const T* tau,
                 const View<T>& lines, const PanelPlan& plan) {
  const View<const T> reflectors = Straightened(stored);
  const View<T> c = Straightened(lines);
  if (plan.threads == 1 && OneByOne<T>::IsFor(reflectors, c)) {
    OneByOne<T>(reflectors, isBackward, tau).Apply(op, c);
    return true;
  }
  const int threads = plan.threads, width = WidthOfPanels(reflectors.columns, plan.width);
  const typename RowsOfMember<T>::Lines met = {c.columns, c.columns};
  return InSteps<T>(
      threads, RowsOfMember<T>::Room(width, met, threads),
      [&](const Team& team, T* room, auto next) {
        RowsOfMember<T>(team, reflectors, isBackward, tau, width, met, room).Apply(next, op, c);
      });
}

template <class T>
bool FormByRows(const View<T>& lines, int reflectors, bool isBackward, const T* tau,
                const PanelPlan& plan) {
  if (lines.isAdjoint && lines.columns == 1 && lines.ld == 1) {
    // Where it is stored, the row is a column made of the conjugate reflector.
    const T factor = reflectors == 1 ? Conj(*tau) : T(0);
    return FormByRows({lines.data, lines.rows, 1, lines.rows}, reflectors, isBackward, &factor,
                      plan);
  }
  const View<T>& q = lines;
  const View<T> v = q.Block(0, isBackward ? q.columns - reflectors : 0, q.rows, reflectors);
  if (plan.threads == 1 && OneByOne<T>::IsFor(v, q)) {
    OneByOne<T>(v, isBackward, tau).Form(q);
    return true;
  }
  const int threads = plan.threads, width = WidthOfPanels(reflectors, plan.width);
  const typename RowsOfMember<T>::Lines met = {width < reflectors ? q.columns - width : 0,
                                               q.columns};
  return InSteps<T>(threads, RowsOfMember<T>::Room(width, met, threads),
                    [&](const Team& team, T* room, auto next) {
                      RowsOfMember<T>(team, v, isBackward, tau, width, met, room).Form(next, q);
                    });
}

template <class T>
void FormBesideNaN(const View<T>& q, int before, int reflectors, bool isBackward, const T* tau) {
  const int rows = q.rows - before;
  const View<T> part = q.Block(isBackward ? 0 : before, 0, rows, q.columns);
  const PanelPlan narrower = {1, std::max(1, reflectors / 16), 1};
  if (!FormByRows(part, reflectors, isBackward, tau, narrower)) Fill(part, NaN<T>());
  Fill(q.Block(isBackward ? rows : 0, 0, before, q.columns), T(0));
}

#define QLAPACK_DEFINE(letter, T)                                                     \
  template bool ApplyByRows(Op, const View<const T>&, bool, const T*, const View<T>&, \
                            const PanelPlan&);                                        \
  template bool FormByRows(const View<T>&, int, bool, const T*, const PanelPlan&);    \
  template void FormBesideNaN(const View<T>&, int, int, bool, const T*);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
