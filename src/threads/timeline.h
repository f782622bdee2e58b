// What each thread does when: recorded by the program that `make timeline` builds, and by no other.
#pragma once

namespace qlapack {

/// What a thread does, as a letter.
namespace activity {
inline constexpr char kNothing = ' ';  ///< it isn't part of the call yet, or no longer
inline constexpr char kWaiting = '.';
inline constexpr char kOther = '+';  ///< work that is no task
inline constexpr char kPanel = 'P';  ///< a step on the diagonal, for which others wait
inline constexpr char kSolve = 's';
inline constexpr char kUpdate = 'u';
}  // namespace activity

#ifdef QLAPACK_TIMELINE

/// From now on the calling thread does this. Returns what it did before.
char Switch(char activity);

/// What the calling thread does to the end of a scope.
class Activity {
 public:
  explicit Activity(char letter) : before_(Switch(letter)) {}
  template <class Task>
  explicit Activity(const Task& task) : Activity(LetterOf(task)) {}
  ~Activity() { Switch(before_); }
  Activity(const Activity&) = delete;

 private:
  /// Tasks have a kind of work, or are steps k on a block (i, j) or a block column j.
  template <class Task>
  static char LetterOf(const Task& task) {
    if constexpr (requires { task.work; }) {
      return 'a' + static_cast<int>(task.work);
    } else if constexpr (requires { task.tile; }) {
      return 'a' + static_cast<int>(task.phase);
    } else if constexpr (requires { task.k == task.j; }) {
      if (task.k == task.j) return activity::kPanel;
      if constexpr (requires { task.i; }) {
        if (task.k == task.i) return activity::kSolve;
      }
      return activity::kUpdate;
    } else {
      return 'a';
    }
  }

  const char before_;
};

#else

struct Activity {
  template <class Anything>
  explicit Activity(const Anything&) {}
};

#endif

}  // namespace qlapack
