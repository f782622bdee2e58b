/* LAPACK routines with the Fortran calling convention: every argument by reference, matrices
 * column-major, the status in INFO. They take the place of the reference routines of the same name,
 * so most programs need no header at all: link this library ahead of the reference LAPACK. */
#ifndef QLAPACK_H_
#define QLAPACK_H_

#ifdef __cplusplus
#include <complex>
typedef std::complex<float> qlapack_complex_float;
typedef std::complex<double> qlapack_complex_double;
extern "C" {
#else
#include <complex.h>
typedef float _Complex qlapack_complex_float;
typedef double _Complex qlapack_complex_double;
#endif
#pragma GCC visibility push(default)

/* ---- version ---- */

typedef struct VersionRecord {
  char productName[100];
  char productVersion[100];
  char componentName[100];
  char componentVersion[100];
} VersionRecord;

/* Fills the record with four texts. Returns 0, or 1 when the pointer is NULL. */
int QLAPACKGetVersion(VersionRecord* version);

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif
#endif
