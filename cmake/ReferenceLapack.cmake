# libqlapack-reference.so: the reference routines that this library falls back to.
#
# The exported names (dgetrf_, ...) belong to this library, so its fall-backs need names of their
# own: each routine is taken from the installed reference archive and renamed to
# <routine>_netlib_. What those routines call keeps its name and comes from the process's LAPACK.
# ?GEQRF is the exception: its fall-back is an internal routine, <routine>_reference_.

set(families getri potri ppsv gelqf geqlf gerqf sytrd gttrf
    orgqr orgql orglq orgrq ormqr ormlq ormql ormrq)

set(renamed)  # <routine>=<new name>
foreach(family IN LISTS families)
  string(REGEX REPLACE "^or" "un" complex_family ${family})
  string(REGEX REPLACE "^sy" "he" complex_family ${complex_family})
  foreach(routine s${family} d${family} c${complex_family} z${complex_family})
    list(APPEND renamed ${routine}=${routine}_netlib)
  endforeach()
endforeach()
foreach(letter s d c z)
  list(APPEND renamed ${letter}geqrf=${letter}geqrf_reference)
endforeach()

find_library(REFERENCE_LAPACK_ARCHIVE liblapack_pic.a REQUIRED)

set(folder ${CMAKE_CURRENT_BINARY_DIR}/reference)
set(members)
set(commands)
foreach(pair IN LISTS renamed)
  string(REPLACE "=" ";" names ${pair})
  list(GET names 0 routine)
  list(GET names 1 new_name)
  list(APPEND members ${routine}.o)
  list(APPEND commands COMMAND ${CMAKE_OBJCOPY} --redefine-sym ${routine}_=${new_name}_ ${routine}.o)
endforeach()
list(TRANSFORM members PREPEND ${folder}/ OUTPUT_VARIABLE objects)

file(MAKE_DIRECTORY ${folder})
add_custom_command(
  OUTPUT ${objects}
  COMMAND ${CMAKE_AR} x ${REFERENCE_LAPACK_ARCHIVE} ${members}
  ${commands}
  DEPENDS ${REFERENCE_LAPACK_ARCHIVE}
  WORKING_DIRECTORY ${folder}
  COMMENT "Renaming the reference LAPACK routines"
  VERBATIM)
set_source_files_properties(${objects} PROPERTIES EXTERNAL_OBJECT ON GENERATED ON)

add_library(qlapack-reference SHARED ${objects})
set_target_properties(qlapack-reference PROPERTIES LINKER_LANGUAGE CXX)
target_link_libraries(qlapack-reference PRIVATE qlapack-lapack)
set_version(qlapack-reference)
