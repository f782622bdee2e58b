/* Settings of the library that an application may change: how many threads a call may use, and
 * how a routine chooses among them. They hold for the whole process from the next call on. */
#ifndef QSERVICE_H_
#define QSERVICE_H_

#ifdef __cplusplus
extern "C" {
#endif
#pragma GCC visibility push(default)

/* Beside a BLAS with threads of its own, short calls stay on the calling thread under all but the
 * first. Triangular and tridiagonal solves go by their size under each. */
enum {
  ThreadPolicyAll = 0,   /* every thread that the problem can be cut for, though it may not pay */
  ThreadPolicyAuto = 1,  /* every thread, or one where threads don't pay */
  ThreadPolicyTuned = 2, /* the count that measured best for the size; the default */
};

/* The number of threads a call may use: as set, else the OpenMP runtime's maximum. 1 inside a
 * parallel region that can't open another. */
int OrvGetMaxThreads(void);

/* count < 1 goes back to the OpenMP runtime's maximum. */
void OrvSetMaxThreads(int count);

int OrvGetThreadUsingPolicy(void);

/* A value that is none of the three policies sets the default. */
void OrvSetThreadUsingPolicy(int policy);

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif
#endif
