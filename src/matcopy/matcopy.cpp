/*
 * Checks the arguments of a matrix copy and hands the work to CopyOutOfPlace or CopyInPlace, which
 * know storage by columns only. The forms that take values turn their codes into letters and call
 * the pointer forms. These gather the pointers in a Request, which Serve examines before alpha or
 * a matrix is read. Nothing is kept between calls.
 */
#include "matcopy/matcopy.h"

#include <string_view>

#include "frame/arguments.h"
#include "frame/options.h"
#include "matcopy/in_place.h"
#include "matcopy/out_of_place.h"

namespace qlapack {
namespace {

/// The arguments that say what to do, as the caller passed them. Calls without a running team have
/// no members and no member.
struct Request {
  // The public forms fill these by position. Rows, cols, lda and ldb share a type, so a changed
  // order would still compile and mix them up.
  const char* ordering;
  const char* trans;
  const int* rows;
  const int* cols;
  const int* lda;
  const int* ldb;
  const int* members = nullptr;
  const int* member = nullptr;

  bool IsByRows() const { return IsOneOf(ordering, "R"); }
  // "T" gives {true, false}, "R" {false, true}, "C" {true, true} and "N" {false, false}. An
  // unknown letter would pass for "N", so BadArgument looks at trans before it uses this.
  CopyMode Mode() const { return {IsOneOf(trans, "TC"), IsOneOf(trans, "RC")}; }
  Crew Workers() const { return members == nullptr ? Crew() : Crew(*members, *member); }

  /// What the report of a bad argument says, which isn't its position in every routine; or 0.
  int BadArgument() const {
    if (!IsOneOf(ordering, "CR")) return 1;
    if (!IsOneOf(trans, "NRTC")) return 2;
    if (*rows < 0) return 3;
    if (*cols < 0) return 4;
    if (members != nullptr && *members < 1) return 11;
    if (members != nullptr && (*member < 0 || *member >= *members)) return 12;
    const bool isTransposed = Mode().isTransposed;
    // A leading dimension spans a column, or a row if stored by rows: a 2 x 5 matrix needs an lda
    // of at least 2 by columns and 5 by rows.
    if (*lda < (IsByRows() ? *cols : *rows)) return 7;
    // Storage by rows and transposition each exchange the sides of B, and together they cancel
    // out. For a 2 x 5 matrix and "T", B is 5 x 2: by columns it needs 5, by rows 2.
    if (*ldb < (IsByRows() != isTransposed ? *cols : *rows)) return 9;
    return 0;
  }
};

/// Calls work(rows, cols) when there is something to do and every argument is good. A matrix stored
/// by rows is the transpose of one stored by columns, so rows and columns are exchanged for it.
template <class T, class Work>
void Serve(std::string_view routine, const Request& request, Work work) {
  // This comes before the checks, so a call with rows = 0 returns without a report even if its
  // trans is unknown. After the checks, work gets at least 1 for both sizes.
  if (*request.rows == 0 || *request.cols == 0) return;
  if (const int badArgument = request.BadArgument()) {
    return ReportValue(RoutineName<T>(routine), badArgument);
  }
  // Only the sizes change places. A 2 x 5 matrix by rows with lda 5 goes on as 5 x 2 by columns
  // with lda 5; op stays, since transposing both sides of B = alpha op(A) leaves it the same.
  request.IsByRows() ? work(*request.cols, *request.rows) : work(*request.rows, *request.cols);
}

template <class T>
void ServeOutOfPlace(std::string_view routine, const Request& request, const T* alpha, const T* a,
                     T* b) {
  Serve<T>(routine, request, [&](int rows, int cols) {
    CopyOutOfPlace(request.Mode(), {rows, cols, a, *request.lda}, *alpha, b, *request.ldb,
                   request.Workers());
  });
}

template <class T>
void ServeInPlace(std::string_view routine, const Request& request, const T* alpha, T* ab) {
  Serve<T>(routine, request, [&](int rows, int cols) {
    // The sizes widen to 64 bits here: with an lda of 50000, the offset of column 49999 no longer
    // fits an int. A running team whose lda and ldb differ is turned away only in this call, and
    // not if alpha is 0.
    CopyInPlace(request.Mode(), rows, cols, *alpha, ab, *request.lda, *request.ldb,
                request.Workers());
  });
}

/// The letters of the CBLAS codes; "?" for any other code.
const char* OrderingOf(int code) {
  // "?" is no letter that BadArgument accepts, so an unknown code is reported just as a wrong
  // letter is.
  return code == kColumnMajor ? "C" : code == kRowMajor ? "R" : "?";
}
const char* TransOf(int code) {
  switch (code) {
    case kNoTrans:
      return "N";
    case kTrans:
      return "T";
    case kConjTrans:
      return "C";
    case kConjNoTrans:
      return "R";
    default:
      return "?";
  }
}

}  // namespace

template <class T>
void Omatcopy(const char* ordering, const char* trans, const int* rows, const int* cols,
              const T* alpha, const T* a, const int* lda, T* b, const int* ldb) {
  ServeOutOfPlace("OMATCOPY ", {ordering, trans, rows, cols, lda, ldb}, alpha, a, b);
}

template <class T>
void OmatcopyTeam(const char* ordering, const char* trans, const int* rows, const int* cols,
                  const T* alpha, const T* a, const int* lda, T* b, const int* ldb,
                  const int* nteam, const int* tid) {
  ServeOutOfPlace("OMATCOPY_TEAM ", {ordering, trans, rows, cols, lda, ldb, nteam, tid}, alpha, a,
                  b);
}

template <class T>
void Imatcopy(const char* ordering, const char* trans, const int* rows, const int* cols,
              const T* alpha, T* ab, const int* lda, const int* ldb) {
  ServeInPlace("IMATCOPY ", {ordering, trans, rows, cols, lda, ldb}, alpha, ab);
}

template <class T>
void ImatcopyTeam(const char* ordering, const char* trans, const int* rows, const int* cols,
                  const T* alpha, T* ab, const int* lda, const int* ldb, const int* nteam,
                  const int* tid) {
  ServeInPlace("IMATCOPY_TEAM ", {ordering, trans, rows, cols, lda, ldb, nteam, tid}, alpha, ab);
}

template <class T>
void OmatcopyByValue(int ordering, int trans, int rows, int cols, CblasScalar<T> alpha, const T* a,
                     int lda, T* b, int ldb) {
  // The addresses of the parameters are good until this call returns, and the Request that holds
  // them is gone by then.
  Omatcopy(OrderingOf(ordering), TransOf(trans), &rows, &cols, AddressOf<T>(alpha), a, &lda, b,
           &ldb);
}

template <class T>
void OmatcopyTeamByValue(int ordering, int trans, int rows, int cols, CblasScalar<T> alpha,
                         const T* a, int lda, T* b, int ldb, int nteam, int tid) {
  OmatcopyTeam(OrderingOf(ordering), TransOf(trans), &rows, &cols, AddressOf<T>(alpha), a, &lda, b,
               &ldb, &nteam, &tid);
}

template <class T>
void ImatcopyByValue(int ordering, int trans, int rows, int cols, CblasScalar<T> alpha, T* ab,
                     int lda, int ldb) {
  Imatcopy(OrderingOf(ordering), TransOf(trans), &rows, &cols, AddressOf<T>(alpha), ab, &lda, &ldb);
}

template <class T>
void ImatcopyTeamByValue(int ordering, int trans, int rows, int cols, CblasScalar<T> alpha, T* ab,
                         int lda, int ldb, int nteam, int tid) {
  ImatcopyTeam(OrderingOf(ordering), TransOf(trans), &rows, &cols, AddressOf<T>(alpha), ab, &lda,
               &ldb, &nteam, &tid);
}

// The header only declares the templates, so callers link against the instances made here. A new
// public form needs its line in this list.
#define QLAPACK_DEFINE(letter, T)                                                                  \
  template void Omatcopy(const char*, const char*, const int*, const int*, const T*, const T*,     \
                         const int*, T*, const int*);                                              \
  template void OmatcopyTeam(const char*, const char*, const int*, const int*, const T*, const T*, \
                             const int*, T*, const int*, const int*, const int*);                  \
  template void Imatcopy(const char*, const char*, const int*, const int*, const T*, T*,           \
                         const int*, const int*);                                                  \
  template void ImatcopyTeam(const char*, const char*, const int*, const int*, const T*, T*,       \
                             const int*, const int*, const int*, const int*);                      \
  template void OmatcopyByValue<T>(int, int, int, int, CblasScalar<T>, const T*, int, T*, int);    \
  template void OmatcopyTeamByValue<T>(int, int, int, int, CblasScalar<T>, const T*, int, T*, int, \
                                       int, int);                                                  \
  template void ImatcopyByValue<T>(int, int, int, int, CblasScalar<T>, T*, int, int);              \
  template void ImatcopyTeamByValue<T>(int, int, int, int, CblasScalar<T>, T*, int, int, int, int);
QLAPACK_FOR_EACH_PRECISION(QLAPACK_DEFINE)
#undef QLAPACK_DEFINE

}  // namespace qlapack
