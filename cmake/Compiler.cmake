# How every source is compiled and linked.

set(TRELVIK_SANITIZE "" CACHE STRING "Sanitizers, as for -fsanitize=")
option(TRELVIK_FUZZ "Instrument for libFuzzer and link the programs of fuzz/" OFF)
option(TRELVIK_BY_FOLDERS "Compile the units of a folder as one: much faster from scratch" ON)

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/bin)
# As it lies from the programs once installed, so that one relative path leads there from both.
include(GNUInstallDirs)
file(RELATIVE_PATH TRELVIK_TO_LIBRARIES ${CMAKE_INSTALL_FULL_BINDIR} ${CMAKE_INSTALL_FULL_LIBDIR})
cmake_path(SET CMAKE_LIBRARY_OUTPUT_DIRECTORY NORMALIZE
           ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/${TRELVIK_TO_LIBRARIES})

add_compile_options(-Wall -Wextra -Wnon-virtual-dtor -Wno-missing-field-initializers)
if(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
  # g++ 12 sees overlapping copies in every "literal" + std::string (its bug 105329).
  add_compile_options(-Wno-restrict)
endif()

if(TRELVIK_SANITIZE)
  add_compile_options(-O1 -g1 -fno-omit-frame-pointer -fsanitize=${TRELVIK_SANITIZE}
                      -fno-sanitize-recover=all)
  add_compile_definitions(_GLIBCXX_ASSERTIONS)
  add_link_options(-fsanitize=${TRELVIK_SANITIZE})
  if(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
    # The instrumentation makes this warning fire inside the standard library.
    add_compile_options(-Wno-maybe-uninitialized)
  endif()
else()
  if(NOT CMAKE_BUILD_TYPE)
    add_compile_options(-O2 -g)
  endif()
  # As Debian builds what reads from the network. The sanitizers check more, and get in its way.
  add_compile_options(-fstack-protector-strong -Wformat-security -U_FORTIFY_SOURCE
                      -D_FORTIFY_SOURCE=2)
endif()
add_link_options(LINKER:-z,relro,-z,now)
if(TRELVIK_FUZZ)
  add_compile_options(-fsanitize=fuzzer-no-link)
endif()

# A line tag names its file by the path below src/. ccache hands the compiler relative paths, so
# both spellings are mapped.
file(RELATIVE_PATH relative_src ${PROJECT_BINARY_DIR} ${PROJECT_SOURCE_DIR}/src)
add_compile_options(-fmacro-prefix-map=${PROJECT_SOURCE_DIR}/src/=
                    -fmacro-prefix-map=${relative_src}/=)
include_directories(${PROJECT_SOURCE_DIR}/src)

find_program(CCACHE ccache)
if(CCACHE)
  # Relative paths let all checkouts on a machine share their results.
  set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} CCACHE_NOHASHDIR=1
                                  ${CCACHE})
endif()

find_program(MOLD mold)
if(MOLD AND NOT CMAKE_CROSSCOMPILING)
  add_link_options(-fuse-ld=mold)
endif()
