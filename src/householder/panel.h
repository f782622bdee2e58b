// Q R of some neighbouring columns: those of a panel, or of a matrix that fits the cache.
#pragma once

#include <algorithm>
#include <cstdint>

#include "threads/shared_steps.h"
#include "threads/team.h"
#include "tiles/view.h"

namespace qlapack {

/// Into how many shares so many rows are cut, at most `most`. The first one has all rows of R, and
/// the others have as many at least.
template <class T>
int SharesOfRows(std::int64_t rows, int columns, int most);

/// The rows of one of them: whole lines of the cache, but in the last one. None from `shares` on.
template <class T>
Range ShareOfRows(std::int64_t rows, int shares, int share);

template <class T>
class PanelShare;

/// Factors A = Q R where it is stored, and leaves R, the reflectors and TAU as LAPACK does. The
/// work is done in steps, in each of which every share of the rows has its part, whoever does it:
///
///     SharedPanel<T> panel(...);      // for every member of a team
///     next([&](int share) { panel.Begin(share, rows, first); });
///     panel.Factor(next);
template <class T>
class SharedPanel {
 public:
  /// The elements of work memory that it takes.
  static std::int64_t Room(std::int64_t rows, int columns, int shares);

  /// `marks` are `columns` numbers that nothing else may use until all members have left.
  SharedPanel(int shares, std::int64_t rows, int columns, int reflectors, T* tau, T* marks,
              T* room);

  /// The rows of a share, of which the first one has the number `first`.
  void Begin(int share, const View<T>& rows, std::int64_t first) const;

  void Factor(SharedSteps::Member& next);
  /// By a team with a member for each share at least. All wait after each step, the last one too.
  void Factor(TeamBarrierArea* barrier, const Team& team);
  /// Where there is one share, the calling thread needs no others.
  void FactorAlone() {
    FactorBySteps([](auto work) { work(0); });
  }

 private:
  template <class Steps>
  void FactorBySteps(Steps&& next);
  template <class Steps>
  void FactorLeaf(Steps& next, int first);
  template <class Steps>
  void ApplyToRight(Steps& next, int first);
  template <class Steps, class Work>
  void Together(Steps& next, const Work& work);

  void BeginLeaf(int share, int first) const;
  void PassOverLeaf(int share, int first, int i) const;
  void EqualizeColumns(int share) const;

  PanelShare<T>& At(int share) const;
  T* Part(int share, int round) const;
  const T* Totals(int share, int count) const;
  Range ColumnsFrom(int j) const;
  int WidthOfLeaf(int first) const;

  const int shares_;
  const std::int64_t rows_;
  const int columns_;
  const int reflectors_;
  T* const tau_;
  T* const marks_;  ///< not 0 for the columns that take a second pass
  T* const room_;
  int round_ = 0;  ///< which of the parts are written; the others are read
};

/// The same by the calling thread alone.
template <class T>
void FactorColumns(const View<T>& a, int reflectors, T* tau, T* room);
template <class T>
std::int64_t RoomAlone(std::int64_t rows, int columns) {
  return SharedPanel<T>::Room(rows, columns, 1) + columns;
}

/// Factors a panel, of no more columns than rows, in the same way, and makes Q = H(1) H(2) ... =
/// I - V T V^H ready to be applied to other blocks: V takes the place of the panel, with its unit
/// diagonal and the zeros above written out. R and T are squares without gaps, with zeros below the
/// diagonal; that of T is TAU.
template <class T>
void FactorWithT(const View<T>& v, T* r, T* t, T* room);

/// The elements of work memory that it takes.
template <class T>
std::int64_t QrPanelRoom(std::int64_t rows, int columns);

}  // namespace qlapack
