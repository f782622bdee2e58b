// How the library calls Fortran routines that exist once for each precision.
#pragma once

#include <cstddef>

#include "frame/element.h"

namespace qlapack::fortran {

/// The length of a character argument, which gfortran passes after all others.
using Length = std::size_t;

}  // namespace qlapack::fortran

/// Declares the four routines s, d, c, z, all of the type Signature<element>, and `name<T>`, the
/// one for T. The symbol gets its trailing underscore here, by an assembler name: so the
/// declarations never clash with those of a public header, which leave out the hidden lengths. Each
/// call goes by the symbol, so the process's definition serves.
#define QLAPACK_FORTRAN(name, Signature, s, d, c, z) \
  Signature<float> s asm(#s "_");                    \
  Signature<double> d asm(#d "_");                   \
  Signature<std::complex<float>> c asm(#c "_");      \
  Signature<std::complex<double>> z asm(#z "_");     \
  template <class T>                                 \
  inline constexpr Signature<T>* name = PerPrecision<T>(&s, &d, &c, &z);

/// The same for routines that are named alike but for the precision letter.
#define QLAPACK_FORTRAN_ALIKE(name, Signature) \
  QLAPACK_FORTRAN(name, Signature, s##name, d##name, c##name, z##name)
