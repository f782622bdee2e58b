/* LAPACK routines with the Fortran calling convention: every argument by reference, matrices
 * column-major, the status in INFO. They take the place of the reference routines of the same name,
 * so most programs need no header at all: link this library ahead of the reference LAPACK.
 *
 * lapacke.h and other lapack.h declare the same functions in another way: a source file includes
 * either them or this.
 *
 * A NULL argument is refused as a bad one, even where nothing would be read. Only a workspace query
 * needs no matrices. */
#ifndef QLAPACK_H_
#define QLAPACK_H_

#ifdef __cplusplus
#include <complex>
/* std::complex and C's _Complex both store the real part and then the imaginary part, so one
   compiled library serves callers in either language through the same prototypes. */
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
  /* The texts are stored in the record itself, so the caller owns them and has nothing to free.
     The lengths are part of the binary interface: changing one moves the fields after it in
     programs already compiled. */
  char productName[100];
  char productVersion[100];
  char componentName[100];
  char componentVersion[100];
} VersionRecord;

/* Fills the record with four texts. Returns 0, or 1 when the pointer is NULL. */
int QLAPACKGetVersion(VersionRecord* version);

/* ---- general systems ---- */

void sgetrf_(const int* m, const int* n, float* a, const int* lda, int* ipiv, int* info);
/* IPIV has min(M, N) row numbers, counted from 1, for exchanges made one after the other. {3, 3,
   3} swaps rows 1 and 3, then 2 and 3, which leaves the original rows in the order 3, 1, 2; it is
   not itself the permutation. */
void dgetrf_(const int* m, const int* n, double* a, const int* lda, int* ipiv, int* info);
/* A positive INFO = k means that the k-th diagonal element of U is exactly zero. The factors are
   complete all the same, but solving with them would divide by zero. */
void cgetrf_(const int* m, const int* n, qlapack_complex_float* a, const int* lda, int* ipiv,
             int* info);
/* A negative INFO names the bad argument by its position: LDA is the fourth here, so M = 3 with
   LDA = 2 gives -4. Element (i, j), counted from 0, is a[i + j * lda]. */
void zgetrf_(const int* m, const int* n, qlapack_complex_double* a, const int* lda, int* ipiv,
             int* info);

/* Takes A and IPIV as sgetrf_ left them and replaces the factors with the inverse. LWORK = -1 only
   asks for the workspace: the best length comes back in WORK(1), as a floating-point number. */
void sgetri_(const int* n, float* a, const int* lda, const int* ipiv, float* work, const int* lwork,
             int* info);
/* A positive INFO reports a zero on the diagonal of U; there is then no inverse. */
void dgetri_(const int* n, double* a, const int* lda, const int* ipiv, double* work,
             const int* lwork, int* info);
/* The answer to a workspace query is in the real part of the first element of WORK. */
void cgetri_(const int* n, qlapack_complex_float* a, const int* lda, const int* ipiv,
             qlapack_complex_float* work, const int* lwork, int* info);
void zgetri_(const int* n, qlapack_complex_double* a, const int* lda, const int* ipiv,
             qlapack_complex_double* work, const int* lwork, int* info);

/* Factors and solves in one call: A receives the factors and B, of N rows and NRHS columns, the
   solution. Keep copies if the original system is needed later, for example to compute a residual. */
void sgesv_(const int* n, const int* nrhs, float* a, const int* lda, int* ipiv, float* b,
            const int* ldb, int* info);
/* When INFO is positive the matrix is singular and B does not contain a solution, so look at INFO
   before using it. */
void dgesv_(const int* n, const int* nrhs, double* a, const int* lda, int* ipiv, double* b,
            const int* ldb, int* info);
/* A and IPIV end up as after cgetrf_, so cgetri_ can go on from them. */
void cgesv_(const int* n, const int* nrhs, qlapack_complex_float* a, const int* lda, int* ipiv,
            qlapack_complex_float* b, const int* ldb, int* info);
void zgesv_(const int* n, const int* nrhs, qlapack_complex_double* a, const int* lda, int* ipiv,
            qlapack_complex_double* b, const int* ldb, int* info);

/* ---- positive definite and triangular systems ---- */

void spotrf_(const char* uplo, const int* n, float* a, const int* lda, int* info);
/* UPLO selects the triangle that is read and overwritten; the other one is left alone. For the
   rows (1, 2) and (2, 1) the second pivot is 1 - 2 * 2 = -3, so INFO is 2: the leading block of
   that order is not positive definite. */
void dpotrf_(const char* uplo, const int* n, double* a, const int* lda, int* info);
/* The diagonal of a Hermitian matrix is real, so imaginary parts stored there are not taken into
   account. */
void cpotrf_(const char* uplo, const int* n, qlapack_complex_float* a, const int* lda, int* info);
/* Of a character argument only the first letter counts, in either case. These prototypes pass no
   hidden string lengths, which some Fortran compilers add. */
void zpotrf_(const char* uplo, const int* n, qlapack_complex_double* a, const int* lda, int* info);

/* Expects the factor from spotrf_ with the same UPLO, not the matrix itself, and returns only that
   triangle of the symmetric inverse. */
void spotri_(const char* uplo, const int* n, float* a, const int* lda, int* info);
/* With N = 1 and A = 4, dpotrf_ leaves 2 and this routine turns it into 1 / (2 * 2) = 0.25. */
void dpotri_(const char* uplo, const int* n, double* a, const int* lda, int* info);
void cpotri_(const char* uplo, const int* n, qlapack_complex_float* a, const int* lda, int* info);
void zpotri_(const char* uplo, const int* n, qlapack_complex_double* a, const int* lda, int* info);

/* AP holds one triangle column by column in N * (N + 1) / 2 elements, so there is no LDA. With "U"
   element (i, j), counted from 0, is at i + j * (j + 1) / 2: for N = 3, element (0, 2) is ap[3]. */
void sppsv_(const char* uplo, const int* n, const int* nrhs, float* ap, float* b, const int* ldb,
            int* info);
/* With "L" element (i, j) is at i + j * (2 * N - j - 1) / 2: for N = 3, element (2, 1) is ap[4]. */
void dppsv_(const char* uplo, const int* n, const int* nrhs, double* ap, double* b, const int* ldb,
            int* info);
/* AP is overwritten with the factor in the same packed form. A positive INFO means that the matrix
   is not positive definite and B has not been solved. */
void cppsv_(const char* uplo, const int* n, const int* nrhs, qlapack_complex_float* ap,
            qlapack_complex_float* b, const int* ldb, int* info);
void zppsv_(const char* uplo, const int* n, const int* nrhs, qlapack_complex_double* ap,
            qlapack_complex_double* b, const int* ldb, int* info);

/* Solves in place in B and leaves A unchanged. With DIAG = "U" the diagonal is taken to be ones
   and is not read, so it may hold something else, such as the diagonal of another factor. */
void strtrs_(const char* uplo, const char* trans, const char* diag, const int* n, const int* nrhs,
             const float* a, const int* lda, float* b, const int* ldb, int* info);
/* A zero on the diagonal is looked for before the solution starts; INFO then gives its position
   and B is still the right-hand side. */
void dtrtrs_(const char* uplo, const char* trans, const char* diag, const int* n, const int* nrhs,
             const double* a, const int* lda, double* b, const int* ldb, int* info);
/* For complex matrices TRANS = "T" and "C" differ, as only "C" conjugates. For real ones they mean
   the same. */
void ctrtrs_(const char* uplo, const char* trans, const char* diag, const int* n, const int* nrhs,
             const qlapack_complex_float* a, const int* lda, qlapack_complex_float* b,
             const int* ldb, int* info);
void ztrtrs_(const char* uplo, const char* trans, const char* diag, const int* n, const int* nrhs,
             const qlapack_complex_double* a, const int* lda, qlapack_complex_double* b,
             const int* ldb, int* info);

/* ---- orthogonal factorizations ---- */

void sgeqrf_(const int* m, const int* n, float* a, const int* lda, float* tau, float* work,
             const int* lwork, int* info);
/* R replaces the upper triangle, and the reflectors lie below it without their leading ones. A
   matrix of 5 by 3 has three, with 4, 3 and 2 stored elements, and their factors are the min(M, N)
   elements of TAU. */
void dgeqrf_(const int* m, const int* n, double* a, const int* lda, double* tau, double* work,
             const int* lwork, int* info);
/* WORK needs at least N elements here, one for each column; more allow larger blocks. The routines
   that work on rows, LQ and RQ, need M instead. */
void cgeqrf_(const int* m, const int* n, qlapack_complex_float* a, const int* lda,
             qlapack_complex_float* tau, qlapack_complex_float* work, const int* lwork, int* info);
void zgeqrf_(const int* m, const int* n, qlapack_complex_double* a, const int* lda,
             qlapack_complex_double* tau, qlapack_complex_double* work, const int* lwork,
             int* info);

/* The triangle is at the bottom: for 5 by 3, L occupies rows 3 to 5 and the reflectors lie above
   it. Code that reads R of a QR factorization from the top does not carry over. */
void sgeqlf_(const int* m, const int* n, float* a, const int* lda, float* tau, float* work,
             const int* lwork, int* info);
void dgeqlf_(const int* m, const int* n, double* a, const int* lda, double* tau, double* work,
             const int* lwork, int* info);
void cgeqlf_(const int* m, const int* n, qlapack_complex_float* a, const int* lda,
             qlapack_complex_float* tau, qlapack_complex_float* work, const int* lwork, int* info);
void zgeqlf_(const int* m, const int* n, qlapack_complex_double* a, const int* lda,
             qlapack_complex_double* tau, qlapack_complex_double* work, const int* lwork,
             int* info);

/* Works on rows: L is on and below the diagonal, and the reflectors are stored to the right of it,
   one a row. */
void sgelqf_(const int* m, const int* n, float* a, const int* lda, float* tau, float* work,
             const int* lwork, int* info);
void dgelqf_(const int* m, const int* n, double* a, const int* lda, double* tau, double* work,
             const int* lwork, int* info);
/* The rows hold the conjugates of the reflectors' elements, which matters to code that reads them
   directly and not through cunglq_ or cunmlq_. */
void cgelqf_(const int* m, const int* n, qlapack_complex_float* a, const int* lda,
             qlapack_complex_float* tau, qlapack_complex_float* work, const int* lwork, int* info);
void zgelqf_(const int* m, const int* n, qlapack_complex_double* a, const int* lda,
             qlapack_complex_double* tau, qlapack_complex_double* work, const int* lwork,
             int* info);

/* The triangle is at the right end: for 3 by 5, R occupies columns 3 to 5, with the reflectors in
   the rows to its left. */
void sgerqf_(const int* m, const int* n, float* a, const int* lda, float* tau, float* work,
             const int* lwork, int* info);
/* The four factorizations store their reflectors in different places and orders, so Q has to be
   made or applied by the routine of the same kind: dorgrq_ or dormrq_ after this one. */
void dgerqf_(const int* m, const int* n, double* a, const int* lda, double* tau, double* work,
             const int* lwork, int* info);
void cgerqf_(const int* m, const int* n, qlapack_complex_float* a, const int* lda,
             qlapack_complex_float* tau, qlapack_complex_float* work, const int* lwork, int* info);
void zgerqf_(const int* m, const int* n, qlapack_complex_double* a, const int* lda,
             qlapack_complex_double* tau, qlapack_complex_double* work, const int* lwork,
             int* info);

/* ---- tridiagonal systems ---- */

void sgttrf_(const int* n, float* dl, float* d, float* du, float* du2, int* ipiv, int* info);
/* For N = 1000, DL and DU have 999 elements, D has 1000, and DU2 998: the second superdiagonal,
   which row exchanges fill. IPIV has N, where entry i is i or i + 1, as only neighbours change
   places. */
void dgttrf_(const int* n, double* dl, double* d, double* du, double* du2, int* ipiv, int* info);
/* INFO = k > 0 says that the k-th diagonal element of U is zero; the factors are complete but
   unfit for cgttrs_. */
void cgttrf_(const int* n, qlapack_complex_float* dl, qlapack_complex_float* d,
             qlapack_complex_float* du, qlapack_complex_float* du2, int* ipiv, int* info);
void zgttrf_(const int* n, qlapack_complex_double* dl, qlapack_complex_double* d,
             qlapack_complex_double* du, qlapack_complex_double* du2, int* ipiv, int* info);

/* The factors are read only, so one sgttrf_ serves for as many calls as there are right-hand sides
   to come. B is overwritten with the solution. */
void sgttrs_(const char* trans, const int* n, const int* nrhs, const float* dl, const float* d,
             const float* du, const float* du2, const int* ipiv, float* b, const int* ldb,
             int* info);
void dgttrs_(const char* trans, const int* n, const int* nrhs, const double* dl, const double* d,
             const double* du, const double* du2, const int* ipiv, double* b, const int* ldb,
             int* info);
/* "C" solves with the conjugate transpose, "T" with the plain transpose, both from the same
   factors. */
void cgttrs_(const char* trans, const int* n, const int* nrhs, const qlapack_complex_float* dl,
             const qlapack_complex_float* d, const qlapack_complex_float* du,
             const qlapack_complex_float* du2, const int* ipiv, qlapack_complex_float* b,
             const int* ldb, int* info);
void zgttrs_(const char* trans, const int* n, const int* nrhs, const qlapack_complex_double* dl,
             const qlapack_complex_double* d, const qlapack_complex_double* du,
             const qlapack_complex_double* du2, const int* ipiv, qlapack_complex_double* b,
             const int* ldb, int* info);

/* Overwrites all three diagonals and returns no pivots, so its factors cannot be used again. For
   further right-hand sides later, take sgttrf_ and sgttrs_. */
void sgtsv_(const int* n, const int* nrhs, float* dl, float* d, float* du, float* b, const int* ldb,
            int* info);
/* After a positive INFO a pivot was exactly zero and B holds no solution. */
void dgtsv_(const int* n, const int* nrhs, double* dl, double* d, double* du, double* b,
            const int* ldb, int* info);
void cgtsv_(const int* n, const int* nrhs, qlapack_complex_float* dl, qlapack_complex_float* d,
            qlapack_complex_float* du, qlapack_complex_float* b, const int* ldb, int* info);
void zgtsv_(const int* n, const int* nrhs, qlapack_complex_double* dl, qlapack_complex_double* d,
            qlapack_complex_double* du, qlapack_complex_double* b, const int* ldb, int* info);

/* Makes L D L^T without square roots or row exchanges. D = {4, 5} and E = {2} become E = {2 / 4} =
   {0.5} and D = {4, 5 - 0.5 * 2} = {4, 4}. */
void spttrf_(const int* n, float* d, float* e, int* info);
void dpttrf_(const int* n, double* d, double* e, int* info);
/* D is real in the complex routines too, being the diagonal of a Hermitian matrix. A positive INFO
   gives the order of the leading block that is not positive definite. */
void cpttrf_(const int* n, float* d, qlapack_complex_float* e, int* info);
void zpttrf_(const int* n, double* d, qlapack_complex_double* e, int* info);

void spttrs_(const int* n, const int* nrhs, const float* d, const float* e, float* b,
             const int* ldb, int* info);
/* With the factors D = {4, 4} and E = {0.5}, B = {8, 9} goes forward to {8, 5}, and then back to 5
   / 4 = 1.25 and 8 / 4 - 0.5 * 1.25 = 1.375. */
void dpttrs_(const int* n, const int* nrhs, const double* d, const double* e, double* b,
             const int* ldb, int* info);
/* Only the complex routines need UPLO: it says whether E is the superdiagonal or the subdiagonal,
   which are conjugates of each other. The wrong letter solves with the conjugate matrix and
   reports no error. */
void cpttrs_(const char* uplo, const int* n, const int* nrhs, const float* d,
             const qlapack_complex_float* e, qlapack_complex_float* b, const int* ldb, int* info);
void zpttrs_(const char* uplo, const int* n, const int* nrhs, const double* d,
             const qlapack_complex_double* e, qlapack_complex_double* b, const int* ldb, int* info);

/* The bare solution step behind spttrs_. Without INFO it cannot report a bad argument, so the
   caller has to see to them. */
void sptts2_(const int* n, const int* nrhs, const float* d, const float* e, float* b,
             const int* ldb);
void dptts2_(const int* n, const int* nrhs, const double* d, const double* e, double* b,
             const int* ldb);
/* IUPLO is a number and not a letter: 1 stands for "U" and 0 for "L". */
void cptts2_(const int* iuplo, const int* n, const int* nrhs, const float* d,
             const qlapack_complex_float* e, qlapack_complex_float* b, const int* ldb);
void zptts2_(const int* iuplo, const int* n, const int* nrhs, const double* d,
             const qlapack_complex_double* e, qlapack_complex_double* b, const int* ldb);

/* D and E are left as spttrf_ leaves them, so spttrs_ can solve for more right-hand sides
   afterwards. */
void sptsv_(const int* n, const int* nrhs, float* d, float* e, float* b, const int* ldb, int* info);
void dptsv_(const int* n, const int* nrhs, double* d, double* e, double* b, const int* ldb,
            int* info);
/* E is the subdiagonal, so to go on with the factors call cpttrs_ with "L". */
void cptsv_(const int* n, const int* nrhs, float* d, qlapack_complex_float* e,
            qlapack_complex_float* b, const int* ldb, int* info);
void zptsv_(const int* n, const int* nrhs, double* d, qlapack_complex_double* e,
            qlapack_complex_double* b, const int* ldb, int* info);

/* ---- orthogonal matrices from their reflectors ---- */

void sorgqr_(const int* m, const int* n, const int* k, float* a, const int* lda, const float* tau,
             float* work, const int* lwork, int* info);
/* Replaces the reflectors with the first N columns of Q, where M >= N >= K. After dgeqrf_ on 5 by
   3, N = 3 gives a basis of the columns, and N = 5 the whole Q if A has room for five. R is lost,
   so copy it first. */
void dorgqr_(const int* m, const int* n, const int* k, double* a, const int* lda, const double* tau,
             double* work, const int* lwork, int* info);
/* The complex routines say "un", for unitary, where the real ones say "or", for orthogonal; the
   arguments are the same. */
void cungqr_(const int* m, const int* n, const int* k, qlapack_complex_float* a, const int* lda,
             const qlapack_complex_float* tau, qlapack_complex_float* work, const int* lwork,
             int* info);
void zungqr_(const int* m, const int* n, const int* k, qlapack_complex_double* a, const int* lda,
             const qlapack_complex_double* tau, qlapack_complex_double* work, const int* lwork,
             int* info);

/* Gives the last N columns of Q, and expects the reflectors in the last K columns of A, where
   sgeqlf_ puts them. */
void sorgql_(const int* m, const int* n, const int* k, float* a, const int* lda, const float* tau,
             float* work, const int* lwork, int* info);
void dorgql_(const int* m, const int* n, const int* k, double* a, const int* lda, const double* tau,
             double* work, const int* lwork, int* info);
void cungql_(const int* m, const int* n, const int* k, qlapack_complex_float* a, const int* lda,
             const qlapack_complex_float* tau, qlapack_complex_float* work, const int* lwork,
             int* info);
void zungql_(const int* m, const int* n, const int* k, qlapack_complex_double* a, const int* lda,
             const qlapack_complex_double* tau, qlapack_complex_double* work, const int* lwork,
             int* info);

/* Gives rows, not columns: the first M rows of Q, with N >= M >= K. WORK accordingly needs at
   least M elements. */
void sorglq_(const int* m, const int* n, const int* k, float* a, const int* lda, const float* tau,
             float* work, const int* lwork, int* info);
void dorglq_(const int* m, const int* n, const int* k, double* a, const int* lda, const double* tau,
             double* work, const int* lwork, int* info);
void cunglq_(const int* m, const int* n, const int* k, qlapack_complex_float* a, const int* lda,
             const qlapack_complex_float* tau, qlapack_complex_float* work, const int* lwork,
             int* info);
void zunglq_(const int* m, const int* n, const int* k, qlapack_complex_double* a, const int* lda,
             const qlapack_complex_double* tau, qlapack_complex_double* work, const int* lwork,
             int* info);

/* Gives the last M rows of Q from reflectors in the last K rows of A. */
void sorgrq_(const int* m, const int* n, const int* k, float* a, const int* lda, const float* tau,
             float* work, const int* lwork, int* info);
void dorgrq_(const int* m, const int* n, const int* k, double* a, const int* lda, const double* tau,
             double* work, const int* lwork, int* info);
void cungrq_(const int* m, const int* n, const int* k, qlapack_complex_float* a, const int* lda,
             const qlapack_complex_float* tau, qlapack_complex_float* work, const int* lwork,
             int* info);
void zungrq_(const int* m, const int* n, const int* k, qlapack_complex_double* a, const int* lda,
             const qlapack_complex_double* tau, qlapack_complex_double* work, const int* lwork,
             int* info);

/* Multiplies C by Q without ever forming Q. The order of Q is M with SIDE = "L" and N with "R";
   the reflectors must have that length and K must not exceed it. */
void sormqr_(const char* side, const char* trans, const int* m, const int* n, const int* k,
             const float* a, const int* lda, const float* tau, float* c, const int* ldc,
             float* work, const int* lwork, int* info);
/* WORK needs at least N elements from the left and M from the right. After dgeqrf_, this with "L"
   and "T" and then dtrtrs_ with R solve a least squares problem of full rank. */
void dormqr_(const char* side, const char* trans, const int* m, const int* n, const int* k,
             const double* a, const int* lda, const double* tau, double* c, const int* ldc,
             double* work, const int* lwork, int* info);
/* TRANS is "N" or "C" here and "N" or "T" in the real routines; a complex caller who passes "T"
   gets an error in INFO. */
void cunmqr_(const char* side, const char* trans, const int* m, const int* n, const int* k,
             const qlapack_complex_float* a, const int* lda, const qlapack_complex_float* tau,
             qlapack_complex_float* c, const int* ldc, qlapack_complex_float* work,
             const int* lwork, int* info);
void zunmqr_(const char* side, const char* trans, const int* m, const int* n, const int* k,
             const qlapack_complex_double* a, const int* lda, const qlapack_complex_double* tau,
             qlapack_complex_double* c, const int* ldc, qlapack_complex_double* work,
             const int* lwork, int* info);

/* A starts at the first of the K reflectors' columns. After sgeqlf_ on 3 by 5, where K = 3, these
   are the last three, so pass a + 2 * lda. */
void sormql_(const char* side, const char* trans, const int* m, const int* n, const int* k,
             const float* a, const int* lda, const float* tau, float* c, const int* ldc,
             float* work, const int* lwork, int* info);
void dormql_(const char* side, const char* trans, const int* m, const int* n, const int* k,
             const double* a, const int* lda, const double* tau, double* c, const int* ldc,
             double* work, const int* lwork, int* info);
void cunmql_(const char* side, const char* trans, const int* m, const int* n, const int* k,
             const qlapack_complex_float* a, const int* lda, const qlapack_complex_float* tau,
             qlapack_complex_float* c, const int* ldc, qlapack_complex_float* work,
             const int* lwork, int* info);
void zunmql_(const char* side, const char* trans, const int* m, const int* n, const int* k,
             const qlapack_complex_double* a, const int* lda, const qlapack_complex_double* tau,
             qlapack_complex_double* c, const int* ldc, qlapack_complex_double* work,
             const int* lwork, int* info);

/* The reflectors are rows, so LDA has to be at least K, not the order of Q. */
void sormlq_(const char* side, const char* trans, const int* m, const int* n, const int* k,
             const float* a, const int* lda, const float* tau, float* c, const int* ldc,
             float* work, const int* lwork, int* info);
void dormlq_(const char* side, const char* trans, const int* m, const int* n, const int* k,
             const double* a, const int* lda, const double* tau, double* c, const int* ldc,
             double* work, const int* lwork, int* info);
void cunmlq_(const char* side, const char* trans, const int* m, const int* n, const int* k,
             const qlapack_complex_float* a, const int* lda, const qlapack_complex_float* tau,
             qlapack_complex_float* c, const int* ldc, qlapack_complex_float* work,
             const int* lwork, int* info);
void zunmlq_(const char* side, const char* trans, const int* m, const int* n, const int* k,
             const qlapack_complex_double* a, const int* lda, const qlapack_complex_double* tau,
             qlapack_complex_double* c, const int* ldc, qlapack_complex_double* work,
             const int* lwork, int* info);

/* A starts at the first of the K reflectors' rows. After sgerqf_ on 5 by 3 these are the last
   three, so pass a + 2 with the same LDA. */
void sormrq_(const char* side, const char* trans, const int* m, const int* n, const int* k,
             const float* a, const int* lda, const float* tau, float* c, const int* ldc,
             float* work, const int* lwork, int* info);
void dormrq_(const char* side, const char* trans, const int* m, const int* n, const int* k,
             const double* a, const int* lda, const double* tau, double* c, const int* ldc,
             double* work, const int* lwork, int* info);
void cunmrq_(const char* side, const char* trans, const int* m, const int* n, const int* k,
             const qlapack_complex_float* a, const int* lda, const qlapack_complex_float* tau,
             qlapack_complex_float* c, const int* ldc, qlapack_complex_float* work,
             const int* lwork, int* info);
void zunmrq_(const char* side, const char* trans, const int* m, const int* n, const int* k,
             const qlapack_complex_double* a, const int* lda, const qlapack_complex_double* tau,
             qlapack_complex_double* c, const int* ldc, qlapack_complex_double* work,
             const int* lwork, int* info);

/* ---- eigenvalues and eigenvectors ---- */

void slasr_(const char* side, const char* pivot, const char* direct, const int* m, const int* n,
            const float* c, const float* s, float* a, const int* lda);
/* Applies a chain of plane rotations, M - 1 of them from the left or N - 1 from the right. With
   "R", "V", "F" and N = 4, columns 1 and 2 are turned first, then 2 and 3, then 3 and 4. There is
   no INFO argument for errors. */
void dlasr_(const char* side, const char* pivot, const char* direct, const int* m, const int* n,
            const double* c, const double* s, double* a, const int* lda);
/* The cosines and sines are real for complex matrices as well. */
void clasr_(const char* side, const char* pivot, const char* direct, const int* m, const int* n,
            const float* c, const float* s, qlapack_complex_float* a, const int* lda);
void zlasr_(const char* side, const char* pivot, const char* direct, const int* m, const int* n,
            const double* c, const double* s, qlapack_complex_double* a, const int* lda);

/* W receives the eigenvalues in ascending order: 1 and 3 for the rows (2, 1) and (1, 2). With JOBZ
   = "V" the eigenvectors replace A, column by column in the same order; with "N" the given
   triangle is still destroyed. */
void ssyev_(const char* jobz, const char* uplo, const int* n, float* a, const int* lda, float* w,
            float* work, const int* lwork, int* info);
/* A positive INFO means that the iteration did not converge, so W and A are not a full result. */
void dsyev_(const char* jobz, const char* uplo, const int* n, double* a, const int* lda, double* w,
            double* work, const int* lwork, int* info);
/* RWORK has no length argument and so cannot be checked: it needs 3 * N - 2 elements, 298 for N =
   100. */
void cheev_(const char* jobz, const char* uplo, const int* n, qlapack_complex_float* a,
            const int* lda, float* w, qlapack_complex_float* work, const int* lwork, float* rwork,
            int* info);
void zheev_(const char* jobz, const char* uplo, const int* n, qlapack_complex_double* a,
            const int* lda, double* w, qlapack_complex_double* work, const int* lwork,
            double* rwork, int* info);

/* Same results as ssyev_, but by divide and conquer, which needs much more workspace for the
   vectors. A query with -1 answers in WORK(1) and IWORK(1) together. */
void ssyevd_(const char* jobz, const char* uplo, const int* n, float* a, const int* lda, float* w,
             float* work, const int* lwork, int* iwork, const int* liwork, int* info);
void dsyevd_(const char* jobz, const char* uplo, const int* n, double* a, const int* lda, double* w,
             double* work, const int* lwork, int* iwork, const int* liwork, int* info);
/* Three workspaces, each with its length; -1 for one of them makes the call a query for all three. */
void cheevd_(const char* jobz, const char* uplo, const int* n, qlapack_complex_float* a,
             const int* lda, float* w, qlapack_complex_float* work, const int* lwork, float* rwork,
             const int* lrwork, int* iwork, const int* liwork, int* info);
void zheevd_(const char* jobz, const char* uplo, const int* n, qlapack_complex_double* a,
             const int* lda, double* w, qlapack_complex_double* work, const int* lwork,
             double* rwork, const int* lrwork, int* iwork, const int* liwork, int* info);

/* D receives N elements, E and TAU N - 1. The triangle named by UPLO keeps the reflectors that
   make up Q, so it no longer holds the matrix. */
void ssytrd_(const char* uplo, const int* n, float* a, const int* lda, float* d, float* e,
             float* tau, float* work, const int* lwork, int* info);
void dsytrd_(const char* uplo, const int* n, double* a, const int* lda, double* d, double* e,
             double* tau, double* work, const int* lwork, int* info);
/* D and E are real although the matrix is complex: the unitary Q takes up the phases. A real
   tridiagonal solver can therefore go on from here. */
void chetrd_(const char* uplo, const int* n, qlapack_complex_float* a, const int* lda, float* d,
             float* e, qlapack_complex_float* tau, qlapack_complex_float* work, const int* lwork,
             int* info);
void zhetrd_(const char* uplo, const int* n, qlapack_complex_double* a, const int* lda, double* d,
             double* e, qlapack_complex_double* tau, qlapack_complex_double* work, const int* lwork,
             int* info);

/* By way of a band matrix, at every order. With VECT = "V" A receives Q, with "U" HOUS2 does. What
 * else they and TAU, which has N - 32 elements, receive are the reflectors of the two stages. */
void ssytrd_2stage_(const char* vect, const char* uplo, const int* n, float* a, const int* lda,
                    float* d, float* e, float* tau, float* hous2, const int* lhous2, float* work,
                    const int* lwork, int* info);
/* TAU is shorter than for dsytrd_: 968 elements against 999 for N = 1000. HOUS2 has a length of
   its own, which a query reports in its first element beside that of WORK. */
void dsytrd_2stage_(const char* vect, const char* uplo, const int* n, double* a, const int* lda,
                    double* d, double* e, double* tau, double* hous2, const int* lhous2,
                    double* work, const int* lwork, int* info);
/* The reflectors are split between A and HOUS2, so the routines that take the output of chetrd_
   cannot use them. */
void chetrd_2stage_(const char* vect, const char* uplo, const int* n, qlapack_complex_float* a,
                    const int* lda, float* d, float* e, qlapack_complex_float* tau,
                    qlapack_complex_float* hous2, const int* lhous2, qlapack_complex_float* work,
                    const int* lwork, int* info);
void zhetrd_2stage_(const char* vect, const char* uplo, const int* n, qlapack_complex_double* a,
                    const int* lda, double* d, double* e, qlapack_complex_double* tau,
                    qlapack_complex_double* hous2, const int* lhous2, qlapack_complex_double* work,
                    const int* lwork, int* info);

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif
#endif
