#pragma once

#include <cstdio>
#include <optional>
#include <string>

namespace qlapack::bench {

/// The size of a matrix, written as 20000x200, or as 500 if it is square.
struct Shape {
  int rows;
  int columns;

  Shape(int order) : Shape(order, order) {}
  Shape(int rows, int columns) : rows(rows), columns(columns) {}

  bool IsSquare() const { return rows == columns; }
  std::string Text() const {
    std::string text = std::to_string(rows);
    if (!IsSquare()) text.append(1, 'x').append(std::to_string(columns));
    return text;
  }
};

/// None for text that names no shape.
inline std::optional<Shape> ReadShape(const std::string& text) {
  int rows = 0, columns = 0, used = 0;
  const int length = text.size();
  if (std::sscanf(text.c_str(), "%dx%d%n", &rows, &columns, &used) < 2) {
    if (std::sscanf(text.c_str(), "%d%n", &rows, &used) < 1) return std::nullopt;
    columns = rows;
  }
  if (used != length || rows < 1 || columns < 1) return std::nullopt;
  return Shape(rows, columns);
}

}  // namespace qlapack::bench
