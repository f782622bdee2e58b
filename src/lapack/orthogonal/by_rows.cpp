#include "lapack/orthogonal/by_rows.h"

#include <algorithm>

#include "frame/buffer.h"
#include "frame/units.h"
#include "householder/block_reflector.h"
#include "householder/few_reflectors.h"
#include "threads/waiting_team.h"

namespace qlapack {
namespace {

/// So many rows are worked on at a time.
constexpr int kRows = kFewRows;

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
    return members * (sums.parts * sums.part + width * kRows) + sums.TotalsOf(members) * sums.total;
  }

  RowsOfMember(const Team& team, const View<const T>& v, bool isBackward, const T* tau, int width,
               Lines lines, T* room)
      : team_(team),
        v_(v),
        isBackward_(isBackward),
        tau_(tau),
        width_(width),
        sums_(width, lines),
        copy_(room + std::int64_t{team.rank} * width * kRows),
        parts_(room + std::int64_t{team.members} * width * kRows),
        total_(parts_ + team.members * sums_.parts * sums_.part +
               (sums_.areShared ? 0 : team.rank * sums_.total)) {}

  void Apply(Op op, const View<T>& c) {
    for (int turn = 0; turn < Panels(); ++turn) {
      const Panel panel = PanelAt(op == Op::None ? Panels() - 1 - turn : turn);
      const int k = panel.count;
      const View<T> s = AddUpProducts(panel, c);
      const View<T> y = s.Block(0, k, k, c.columns);
      ApplyTToMine(op, panel, s, y);
      ForMyRows(panel, RowsAtOnce(c),
                [&](Range rows) { Subtract(Reflectors(panel, rows), y, RowsOf(c, rows)); });
    }
  }

  /// Columns begin as those of the identity, when the panel comes whose place they take.
  void Form(const View<T>& q) {
    for (int p = Panels() - 1; p >= 0; --p) {
      const Panel panel = PanelAt(p);
      const int k = panel.count;
      const int end = p == Panels() - 1 ? q.columns : panel.before + k;
      const int fresh = end - panel.before;
      const View<T> old = Columns(q, end, q.columns - end);
      const View<T> own = Columns(q, panel.before, fresh);
      const View<T> s = AddUpProducts(panel, old);
      const View<T> y = s.Block(0, k, k, old.columns), z = s.Block(0, k + old.columns, k, fresh);
      // V^H times the identity
      const std::int64_t unit = isBackward_ ? q.rows - panel.before - fresh : panel.before;
      if (team_.IsLeader() || !sums_.areShared) {
        for (int i = 0; i < fresh; i += kRows) {
          const int rows = std::min(kRows, fresh - i);
          const Range piece = {unit + i, std::min<std::int64_t>(unit + i + kRows, q.rows)};
          Copy(Copied(panel, piece).Block(0, 0, rows, k).Adjoint(), z.Block(0, i, k, rows));
        }
      }
      team_.Wait();
      ApplyTToMine(Op::None, panel, s, s.Block(0, k, k, old.columns + fresh));
      const bool isInPlace = fresh <= kFewReflectors;
      ForMyRows(panel, isInPlace ? RowsAtOnce(q) : kRows, [&](Range rows) {
        const View<const T> v = isInPlace ? Reflectors(panel, rows) : Copied(panel, rows);
        if (old.columns > 0) Subtract(v, y, RowsOf(old, rows));
        const Range corner = Common(rows, CornerOf(panel));
        LeaveOutUnits(panel, rows.begin, corner);
        const View<T> mine = RowsOf(own, rows);
        AreFew() ? SubtractFew(v, z, mine, true) : FormFresh(v, z, mine);
        AddUnits(corner, CornerOf(panel).begin, Common(rows, {unit, unit + fresh}), unit, z, own);
      });
      ForMine(isBackward_ ? Range{q.rows - panel.before, q.rows} : Range{0, panel.before}, kRows,
              [&](Range rows) { Clear(RowsOf(own, rows)); });
    }
  }

 private:
  /// Reflectors are counted from the end where the longest ones are.
  struct Panel {
    int before;
    int count;
  };

  int Panels() const { return (v_.columns + width_ - 1) / width_; }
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
    forPart(team_.rank);
    if (parts > 1) forPart(parts - 1 - team_.rank);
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
    return AreFew() && !v_.isAdjoint && !c.isAdjoint ? kRowsOfSum : kRows;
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
      Copy(stored, copy);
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

  static void Clear(const View<T>& a) {
    const View<T> stored = a.isAdjoint ? a.Adjoint() : a;
    for (int j = 0; j < stored.columns; ++j) {
      std::fill_n(stored.data + j * std::int64_t{stored.ld}, stored.rows, T(0));
    }
  }

  void Subtract(const View<const T>& v, const View<T>& y, const View<T>& c) const {
    SuitFew(c) ? SubtractFew(v, y, c) : SubtractProduct(v, y, c);
  }

  /// Q := -V Z, where the columns that V belongs to need a triangle of Z.
  void FormFresh(const View<const T>& v, const View<T>& z, const View<T>& q) const {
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

  /// Returns S and W side by side: all of S, and the own columns of W. There is more room behind.
  View<T> AddUpProducts(const Panel& panel, const View<T>& c) {
    const int k = panel.count;
    const auto partOf = [&](int member) {
      return parts_ + (member * sums_.parts + round_) * sums_.part;
    };
    const std::int64_t count = std::int64_t{k} * (k + c.columns);
    const View<T> s = {partOf(team_.rank), k, k, k}, w = {s.data + k * k, k, c.columns, k};
    std::fill_n(s.data, count, T(0));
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
    team_.Wait();
    const Range mine = sums_.areShared ? Share(count, team_.members, team_.rank) : Range{0, count};
    std::copy(partOf(0) + mine.begin, partOf(0) + mine.end, total_ + mine.begin);
    for (int member = 1; member < team_.members; ++member) {
      const T* const part = partOf(member);
      for (std::int64_t i = mine.begin; i < mine.end; ++i) total_[i] += part[i];
    }
    round_ = (round_ + 1) % sums_.parts;
    if (sums_.areShared) team_.Wait();
    return {total_, k, k, k};
  }

  void ApplyTToMine(Op op, const Panel& panel, const View<T>& s, const View<T>& y) const {
    const Range mine =
        sums_.areShared ? Share(y.columns, team_.members, team_.rank) : Range{0, y.columns};
    ApplyT(op, isBackward_, s, TauOf(panel), y.Block(0, mine.begin, y.rows, mine.Count()));
    if (sums_.areShared) team_.Wait();
  }

  const Team team_;
  const View<const T> v_;
  const bool isBackward_;
  const T* const tau_;
  const int width_;
  const Sums sums_;
  T* const copy_;
  T* const parts_;
  T* const total_;
  const T* copied_ = nullptr;  ///< what the copy is of
  int copiedRows_ = 0;
  int round_ = 0;
};

/// A single row without gaps is a column of the same numbers, but for conjugates.
template <class T>
View<T> Straightened(const View<T>& a) {
  const bool isStraight = !kIsComplex<std::remove_const_t<T>> && a.columns == 1 && a.ld == 1;
  return a.isAdjoint && isStraight ? View<T>{a.data, a.rows, 1, a.rows} : a;
}

/// Reflectors one by one, for so few that anything else would take longer to begin. They are
/// counted from the end where the longest ones are, and so are columns of Q.
template <class T>
class OneByOne {
 public:
  static bool IsFor(const PanelPlan& plan, int reflectors, const View<const T>& c) {
    const int most = reflectors == 1 ? kFewColumns : 4 / reflectors;
    return plan.threads == 1 && c.columns <= most && !c.isAdjoint;
  }

  OneByOne(const View<const T>& v, bool isBackward, const T* tau)
      : v_(v), isBackward_(isBackward), tau_(tau) {}

  void Apply(Op op, const View<T>& c) const {
    const int k = v_.columns;
    for (int turn = 0; turn < k; ++turn) Apply(op, op == Op::None ? k - 1 - turn : turn, c);
  }

  void Form(const View<T>& q) const {
    const int k = v_.columns;
    for (int j = q.columns - 1; j >= 0; --j) {
      T* const own = q.data + (isBackward_ ? q.columns - 1 - j : j) * std::int64_t{q.ld};
      const auto [unit, others] = RowsOf(j);
      T factor = 0;
      if (j < k) {
        factor = TauOf(j);
        const int behind = q.columns - 1 - j;
        if (behind > 0) Apply(Op::None, j, q.Block(0, isBackward_ ? 0 : j + 1, q.rows, behind));
        const View<T> x = {own + others.begin, static_cast<int>(others.Count()), 1, q.ld};
        SubtractFew(x, View<T>{&factor, 1, 1, 1}, x, true);
      } else {
        std::fill(own + others.begin, own + others.end, T(0));
      }
      std::fill(own + (isBackward_ ? unit + 1 : 0), own + (isBackward_ ? q.rows : unit), T(0));
      own[unit] = T(1) - factor;
    }
  }

 private:
  struct Rows {
    std::int64_t unit;
    Range others;
  };
  Rows RowsOf(int i) const {
    const std::int64_t unit = isBackward_ ? v_.rows - 1 - i : i;
    return {unit, isBackward_ ? Range{0, unit} : Range{unit + 1, v_.rows}};
  }
  T TauOf(int i) const { return tau_[isBackward_ ? v_.columns - 1 - i : i]; }

  void Apply(Op op, int i, const View<T>& c) const {
    const auto [unit, others] = RowsOf(i);
    const int rows = others.Count();
    const View<const T> x = v_.Block(others.begin, isBackward_ ? v_.columns - 1 - i : i, rows, 1);
    const View<T> below = c.Block(others.begin, 0, rows, c.columns);
    T products[kFewColumns];
    const View<T> y = {products, 1, c.columns, 1};
    for (int j = 0; j < c.columns; ++j) products[j] = c.data[unit + j * std::int64_t{c.ld}];
    AddProductsOfFew(x, below, y, y);
    const T tau = op == Op::None ? TauOf(i) : Conj(TauOf(i));
    for (int j = 0; j < c.columns; ++j) {
      products[j] *= tau;
      c.data[unit + j * std::int64_t{c.ld}] -= products[j];
    }
    SubtractFew(x, y, below);
  }

  const View<const T> v_;
  const bool isBackward_;
  const T* const tau_;
};

/// Calls work(team, room) on every member of a team. Returns false, with nothing done, when memory
/// is short.
template <class T, class Work>
bool OnTeamWithRoom(std::int64_t size, int threads, Work work) {
  return WithRoom<T>(size, [&](T* room) {
    if (room == nullptr) return false;
    const auto run = [&](const Team& team) { work(team, room); };
    threads == 1 ? run(kAlone) : OnWaitingTeam(threads, run);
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
  if (OneByOne<T>::IsFor(plan, reflectors.columns, c) && !reflectors.isAdjoint) {
    OneByOne<T>(reflectors, isBackward, tau).Apply(op, c);
    return true;
  }
  const int threads = plan.threads, width = WidthOfPanels(reflectors.columns, plan.width);
  const typename RowsOfMember<T>::Lines met = {c.columns, c.columns};
  const std::int64_t size = RowsOfMember<T>::Room(width, met, threads);
  return OnTeamWithRoom<T>(size, threads, [&](const Team& team, T* room) {
    RowsOfMember<T>(team, reflectors, isBackward, tau, width, met, room).Apply(op, c);
  });
}

template <class T>
bool FormByRows(const View<T>& lines, int reflectors, bool isBackward, const T* tau,
                const PanelPlan& plan) {
  const View<T> q = Straightened(lines);
  const View<T> v = q.Block(0, isBackward ? q.columns - reflectors : 0, q.rows, reflectors);
  if (OneByOne<T>::IsFor(plan, reflectors, q)) {
    OneByOne<T>(v, isBackward, tau).Form(q);
    return true;
  }
  const int threads = plan.threads, width = WidthOfPanels(reflectors, plan.width);
  const typename RowsOfMember<T>::Lines met = {width < reflectors ? q.columns - width : 0,
                                               q.columns};
  const std::int64_t size = RowsOfMember<T>::Room(width, met, threads);
  return OnTeamWithRoom<T>(size, threads, [&](const Team& team, T* room) {
    RowsOfMember<T>(team, v, isBackward, tau, width, met, room).Form(q);
  });
}

#define QLAPACK_DEFINE(letter, T)                                                     \
  template bool ApplyByRows(Op, const View<const T>&, bool, const T*, const View<T>&, \
                            const PanelPlan&);                                        \
  template bool FormByRows(const View<T>&, int, bool, const T*, const PanelPlan&);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
