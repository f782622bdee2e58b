// What a call of one of the programs here asks for.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "shape.h"

namespace qlapack::bench {

struct Selection {
  std::vector<std::string> routines;
  std::vector<Shape> sizes;  ///< empty: each routine's own
  std::vector<int> threads;
  std::string precisions = "sdcz";
};

/// An option that only one of the programs has.
struct Option {
  std::string name;
  std::string values;  ///< as `--help` shows them
  std::string meaning;
  std::function<bool(const std::string& value)> set;  ///< returns false if it makes no sense
};

/// Reads the arguments; those that aren't given select all of the known routines, and as many
/// threads as OpenMP offers. Ends the program after `--help`, and when it can't make sense of them.
///
/// `usage` tells how to call the program, up to the options.
Selection Select(const std::string& usage, const std::vector<std::string>& arguments,
                 const std::vector<std::string>& known, const std::vector<Option>& more = {});

/// The names by which a map knows its routines.
template <class Map>
std::vector<std::string> NamesIn(const Map& routines) {
  std::vector<std::string> names;
  for (const auto& [name, routine] : routines) names.push_back(name);
  return names;
}

}  // namespace qlapack::bench
