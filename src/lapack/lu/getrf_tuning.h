#pragma once

namespace qlapack {

struct GetrfTuning {
  int threads;       ///< that suit the size
  int blockSize;     ///< the width of a block column
  int panelTeam;     ///< how many threads factor a panel together
  int updateTeam;    ///< how many threads update a block column together near the end
  bool packsPanels;  ///< whether packing each panel once pays
};

/// Measured settings for an m x n matrix when so many threads are there.
template <class T>
GetrfTuning GetrfTune(int m, int n, int threads);

/// How many threads pay for a tall matrix that they factor together, column by column.
template <class T>
int TeamForTall(int rows, int columns, int threads);

}  // namespace qlapack
