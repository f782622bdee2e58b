// How every routine checks its arguments: pointers first, INFO before all others, then the values
// in the order LAPACK tests them. The first fault is reported, once.
//
//   bool CheckGetrf(const int* m, const int* n, const T* a, const int* lda, const int* ipiv,
//                   int* info) {
//     return CheckArguments<T>("GETRF", info, {m, n, a, lda, ipiv}, [&] {
//       return *m < 0 ? 1 : *n < 0 ? 2 : *lda < std::max(1, *m) ? 4 : 0;
//     });
//   }
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

#include "frame/element.h"

namespace qlapack {

/// "GETRF" becomes "DGETRF" for double. Only reports need it: a small call has no time for names.
template <class T>
std::string RoutineName(std::string_view name) {
  return std::string(1, ElementTraits<T>::kLetter).append(name);
}

/// Reports argument `position` of `name` as NULL, through the service library.
void ReportNull(std::string_view name, int position);

/// Reports argument `position` of `name` as a bad value, through the process's xerbla_.
void ReportValue(std::string_view name, int position);

/// The same for a routine whose name lacks its letter. Kept apart from the checks, they cost a
/// small call nothing.
template <class T>
[[gnu::cold, gnu::noinline]] void RefuseNull(std::string_view routine, int position) {
  ReportNull(RoutineName<T>(routine), position);
}
template <class T>
[[gnu::cold, gnu::noinline]] void RefuseValue(std::string_view routine, int position) {
  ReportValue(RoutineName<T>(routine), position);
}

/// For routines without INFO: reports the first NULL of the arguments 1, 2, ... and returns minus
/// its position, or returns 0.
template <class T>
[[gnu::always_inline]] inline int CheckPointers(std::string_view routine,
                                                std::initializer_list<const void*> arguments) {
  int position = 0;
  for (const void* argument : arguments) {
    ++position;
    if (argument != nullptr) continue;
    RefuseNull<T>(routine, position);
    return -position;
  }
  return 0;
}

/// Checks a LAPACK routine whose last argument is INFO. `arguments` are all the others in order;
/// `badValue` returns the position of the first bad value, or 0, and runs when no pointer is NULL.
/// Sets INFO to 0 or minus the position of the fault, and returns whether the routine may go on.
template <class T, class BadValue>
[[gnu::always_inline]] inline bool CheckArguments(std::string_view routine, int* info,
                                                  std::initializer_list<const void*> arguments,
                                                  BadValue badValue) {
  if (info == nullptr) {
    RefuseNull<T>(routine, static_cast<int>(arguments.size()) + 1);
    return false;
  }
  *info = CheckPointers<T>(routine, arguments);
  if (*info != 0) return false;
  const int position = badValue();
  *info = -position;
  if (position != 0) RefuseValue<T>(routine, position);
  return position == 0;
}

/// An argument and its position, where the order of tests is not that of the arguments.
struct NumberedArgument {
  int position;
  const void* value;
};

/// Whether the length of a work array is that of a query.
inline bool IsQueryLength(const int* length) { return length != nullptr && *length == -1; }

/// The same for a routine with workspace. A query leaves `data` alone, so those may be NULL then.
/// `others`, the lengths of workspace among them, and `data` are tested in the order given;
/// `badValue(isQuery)` is as above.
template <class T, class BadValue>
[[gnu::always_inline]] inline bool CheckWithWorkspace(
    std::string_view routine, bool isQuery, std::initializer_list<NumberedArgument> others,
    std::initializer_list<NumberedArgument> data, int* info, BadValue badValue) {
  const auto isComplete = [&](std::initializer_list<NumberedArgument> arguments) {
    for (const auto& [position, value] : arguments) {
      if (value != nullptr) continue;
      *info = -position;
      RefuseNull<T>(routine, position);
      return false;
    }
    return true;
  };
  if (info == nullptr) {
    RefuseNull<T>(routine, static_cast<int>(others.size() + data.size()) + 1);
    return false;
  }
  if (!isComplete(others)) return false;
  if (!isQuery && !isComplete(data)) return false;
  const int position = badValue(isQuery);
  *info = -position;
  if (position != 0) RefuseValue<T>(routine, position);
  return position == 0;
}

/// The same where LWORK = -1 makes a query.
template <class T, class BadValue>
[[gnu::always_inline]] inline bool CheckWithWorkspace(
    std::string_view routine, const int* lwork, std::initializer_list<NumberedArgument> others,
    std::initializer_list<NumberedArgument> data, int* info, BadValue badValue) {
  return CheckWithWorkspace<T>(routine, IsQueryLength(lwork), others, data, info, badValue);
}

}  // namespace qlapack
