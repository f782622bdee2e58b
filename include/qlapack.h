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

/* ---- general systems ---- */

void sgetrf_(const int* m, const int* n, float* a, const int* lda, int* ipiv, int* info);
void dgetrf_(const int* m, const int* n, double* a, const int* lda, int* ipiv, int* info);
void cgetrf_(const int* m, const int* n, qlapack_complex_float* a, const int* lda, int* ipiv,
             int* info);
void zgetrf_(const int* m, const int* n, qlapack_complex_double* a, const int* lda, int* ipiv,
             int* info);

void sgetri_(const int* n, float* a, const int* lda, const int* ipiv, float* work, const int* lwork,
             int* info);
void dgetri_(const int* n, double* a, const int* lda, const int* ipiv, double* work,
             const int* lwork, int* info);
void cgetri_(const int* n, qlapack_complex_float* a, const int* lda, const int* ipiv,
             qlapack_complex_float* work, const int* lwork, int* info);
void zgetri_(const int* n, qlapack_complex_double* a, const int* lda, const int* ipiv,
             qlapack_complex_double* work, const int* lwork, int* info);

void sgesv_(const int* n, const int* nrhs, float* a, const int* lda, int* ipiv, float* b,
            const int* ldb, int* info);
void dgesv_(const int* n, const int* nrhs, double* a, const int* lda, int* ipiv, double* b,
            const int* ldb, int* info);
void cgesv_(const int* n, const int* nrhs, qlapack_complex_float* a, const int* lda, int* ipiv,
            qlapack_complex_float* b, const int* ldb, int* info);
void zgesv_(const int* n, const int* nrhs, qlapack_complex_double* a, const int* lda, int* ipiv,
            qlapack_complex_double* b, const int* ldb, int* info);

/* ---- positive definite and triangular systems ---- */

void spotrf_(const char* uplo, const int* n, float* a, const int* lda, int* info);
void dpotrf_(const char* uplo, const int* n, double* a, const int* lda, int* info);
void cpotrf_(const char* uplo, const int* n, qlapack_complex_float* a, const int* lda, int* info);
void zpotrf_(const char* uplo, const int* n, qlapack_complex_double* a, const int* lda, int* info);

void spotri_(const char* uplo, const int* n, float* a, const int* lda, int* info);
void dpotri_(const char* uplo, const int* n, double* a, const int* lda, int* info);
void cpotri_(const char* uplo, const int* n, qlapack_complex_float* a, const int* lda, int* info);
void zpotri_(const char* uplo, const int* n, qlapack_complex_double* a, const int* lda, int* info);

void sppsv_(const char* uplo, const int* n, const int* nrhs, float* ap, float* b, const int* ldb,
            int* info);
void dppsv_(const char* uplo, const int* n, const int* nrhs, double* ap, double* b, const int* ldb,
            int* info);
void cppsv_(const char* uplo, const int* n, const int* nrhs, qlapack_complex_float* ap,
            qlapack_complex_float* b, const int* ldb, int* info);
void zppsv_(const char* uplo, const int* n, const int* nrhs, qlapack_complex_double* ap,
            qlapack_complex_double* b, const int* ldb, int* info);

void strtrs_(const char* uplo, const char* trans, const char* diag, const int* n, const int* nrhs,
             const float* a, const int* lda, float* b, const int* ldb, int* info);
void dtrtrs_(const char* uplo, const char* trans, const char* diag, const int* n, const int* nrhs,
             const double* a, const int* lda, double* b, const int* ldb, int* info);
void ctrtrs_(const char* uplo, const char* trans, const char* diag, const int* n, const int* nrhs,
             const qlapack_complex_float* a, const int* lda, qlapack_complex_float* b,
             const int* ldb, int* info);
void ztrtrs_(const char* uplo, const char* trans, const char* diag, const int* n, const int* nrhs,
             const qlapack_complex_double* a, const int* lda, qlapack_complex_double* b,
             const int* ldb, int* info);

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif
#endif
