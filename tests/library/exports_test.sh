#!/usr/bin/env bash
# The library exports what its public header declares, and nothing else.
# usage: exports_test.sh COMPILER NM HEADER LIBRARY
set -euo pipefail

declared() {  # the words before a parenthesis, once comments and directives are gone
  "$1" -x c++ -fpreprocessed -E -P "$2" | grep -v '^#' | grep -oE '\w+ *\(' | tr -d ' (' | sort
}
exported() { "$1" --dynamic --defined-only --format=just-symbols "$2" | sort; }

diff <(declared "$1" "$3") <(exported "$2" "$4") ||
  { echo "'<' is declared only, '>' exported only"; exit 1; }
