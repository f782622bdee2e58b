#pragma once

namespace qlapack {

/// Measured settings for forming Q by panels of reflectors.
struct OrgSettings {
  int blockSize;      ///< the reflectors of a panel
  int threads;        ///< the thread count that suits the size, at most those available
  int slots;          ///< how many panels may be ready at once
  bool packs;         ///< keeps reflectors packed for the matrix product
  bool isTransposed;  ///< forms the adjoint of Q, and turns it over at the end
};

/// Those for `columns` columns (of a row factorization: rows) of the given length. They decide the
/// answer to a workspace query.
template <class T>
OrgSettings OrgTune(bool isRow, int length, int columns, int threads);

/// How many reflectors make the best panel in fact, to form or to change so many lines: columns, or
/// for a row factorization and from the right, rows. As `qlapack-bench orgqr ormqr` measured on 8
/// x86-64 cores.
template <class T>
int PanelWidth(int reflectors, int lines);

}  // namespace qlapack
