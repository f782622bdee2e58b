/*
 * Turns a command line into a Selection, or ends the program. Read walks through the arguments and
 * sorts them into routine names and pairs of option and value; SetOption passes lists on to Shapes
 * and Numbers, and whatever fails to parse ends in Refuse. Defaults are filled in last, once it is
 * clear what was left out.
 */
#include "selection.h"

#include <omp.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <sstream>

namespace qlapack::bench {
namespace {

class Reader {
 public:
  Reader(const std::string& usage, const std::vector<std::string>& known,
         const std::vector<Option>& more)
      : usage_(usage), known_(known), more_(more) {}

  Selection Read(const std::vector<std::string>& arguments) const {
    Selection selection;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
      const std::string& argument = arguments[i];
      if (argument == "--help") {
        PrintUsage(stdout);
        std::exit(0);
      } else if (std::find(known_.begin(), known_.end(), argument) != known_.end()) {
        selection.routines.push_back(argument);
      } else if (i + 1 < arguments.size()) {
        // Whatever is not a routine counts as an option and takes the next argument as its value,
        // even one that names a routine. An unknown last argument has no value and is refused.
        SetOption(argument, arguments[++i], selection);
      } else {
        Refuse(argument);
      }
    }
    // Sizes stay empty here, which leaves the choice to each routine.
    if (selection.routines.empty()) selection.routines = known_;
    if (selection.threads.empty()) selection.threads = {omp_get_max_threads()};
    return selection;
  }

 private:
  void PrintUsage(FILE* to) const {
    std::fprintf(
        to, "usage: %s [--threads T,...] [--sizes N|MxN,...] [--precisions sdcz] [ROUTINE ...]\n",
        usage_.c_str());
    for (const Option& option : more_) {
      std::fprintf(to, "  %-30s %s\n", (option.name + " " + option.values).c_str(),
                   option.meaning.c_str());
    }
    std::fputs("routines:", to);
    for (const std::string& name : known_) std::fprintf(to, " %s", name.c_str());
    std::fputs("\n", to);
  }

  // Being noreturn, it lets callers go on as if their check had passed, as Shapes does when it
  // dereferences the optional.
  [[noreturn]] void Refuse(const std::string& argument) const {
    std::fprintf(stderr, "can't make sense of '%s'\n", argument.c_str());
    PrintUsage(stderr);
    std::exit(1);
  }

  // "500,20000x200" gives two shapes. One bad piece, such as the empty one in "500,,200", refuses
  // the whole list; an empty list gives no shapes.
  std::vector<Shape> Shapes(const std::string& list) const {
    std::vector<Shape> shapes;
    std::stringstream stream(list);
    for (std::string text; std::getline(stream, text, ',');) {
      const std::optional<Shape> shape = ReadShape(text);
      if (!shape) Refuse(list);
      shapes.push_back(*shape);
    }
    return shapes;
  }

  // A plain number reads as a square shape, so 4 and 4x4 both give 4, while 4x2 is refused.
  // ReadShape already rules out numbers below 1.
  std::vector<int> Numbers(const std::string& list) const {
    std::vector<int> numbers;
    for (const Shape& shape : Shapes(list)) {
      if (!shape.IsSquare()) Refuse(list);
      numbers.push_back(shape.rows);
    }
    return numbers;
  }

  // A repeated built-in option replaces the earlier value. The program's own options are looked up
  // last, so they can't override the three built-in names.
  void SetOption(const std::string& option, const std::string& value, Selection& selection) const {
    if (option == "--threads") {
      selection.threads = Numbers(value);
    } else if (option == "--sizes") {
      selection.sizes = Shapes(value);
    } else if (option == "--precisions") {
      if (value.find_first_not_of("sdcz") != std::string::npos) Refuse(value);
      selection.precisions = value;
    } else {
      const auto known = std::find_if(more_.begin(), more_.end(),
                                      [&](const Option& one) { return one.name == option; });
      if (known == more_.end()) Refuse(option);
      if (!known->set(value)) Refuse(value);
    }
  }

  const std::string usage_;
  const std::vector<std::string> known_;
  const std::vector<Option> more_;
};

}  // namespace

Selection Select(const std::string& usage, const std::vector<std::string>& arguments,
                 const std::vector<std::string>& known, const std::vector<Option>& more) {
  return Reader(usage, known, more).Read(arguments);
}

}  // namespace qlapack::bench
