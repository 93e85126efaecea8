# The vocabulary of the rooms' CMakeLists.txt files.
#
# Sources are found by their names, below the folder of the calling CMakeLists.txt:
#   *_test.cc, testing/*.cc   the folder's test program
#   main.cc, *_main.cc        a program of its own, declared with trelvik_program
#   any other *.cc            the room

include(GoogleTest)

set(trelvik_test_sources "(_test\\.cc$|(^|/)testing/)")

function(trelvik_find_sources result)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} *.cc)
  list(FILTER sources EXCLUDE REGEX "(^|[/_])main\\.cc$")
  set(${result} ${sources} PARENT_SCOPE)
endfunction()

# Most of a unit's time goes into the headers and templates that it shares with its neighbours, so
# the units of a folder are compiled as one. Their private names must therefore differ.
function(trelvik_compile_by_folders name)
  if(NOT TRELVIK_BY_FOLDERS)
    return()
  endif()
  set_target_properties(${name} PROPERTIES UNITY_BUILD ON UNITY_BUILD_MODE GROUP)
  # g++ takes every included source for a header, where a private type in a class would be a fault.
  target_compile_options(${name} PRIVATE $<$<CXX_COMPILER_ID:GNU>:-Wno-subobject-linkage>)
  foreach(source IN LISTS ARGN)
    cmake_path(GET source PARENT_PATH folder)
    string(MAKE_C_IDENTIFIER "${name}/${folder}" group)
    set_source_files_properties(${source} PROPERTIES UNITY_GROUP ${group})
  endforeach()
endfunction()

# trelvik_room(<name> STATIC|SHARED [OBJECTS] [USES <room>...] [LIBRARIES <outside library>...]
#              [FOLDERS "<folder>: <folder it uses>..."...])
#
# USES names the only rooms whose headers this one may include. FOLDERS lists the room's folders
# from the ground up: each may include those named beside it, what they use, and the headers of the
# folders that it lies in; the room's own folder has its place in that order only if it is listed,
# as ".". tests/house checks both.
# A shared room exports what is marked TRELVIK_EXPORT and nothing else. OBJECTS adds the target
# <name>_objects, for tests and other programs that include the room's private headers. They link it
# in the library's place; the objects of the rooms below that have them come with it.
function(trelvik_room name kind)
  cmake_parse_arguments(arg "OBJECTS" "" "USES;LIBRARIES;FOLDERS" ${ARGN})
  trelvik_find_sources(sources)
  list(FILTER sources EXCLUDE REGEX ${trelvik_test_sources})
  if(arg_OBJECTS)
    set(compiled ${name}_objects)
    add_library(${compiled} OBJECT ${sources})
    add_library(${name} ${kind} $<TARGET_OBJECTS:${compiled}>)
    # For a program that would hold both, CMake stops: "FORM_OF_<name> … does not agree".
    set_target_properties(${compiled} PROPERTIES POSITION_INDEPENDENT_CODE ON
                                                 INTERFACE_FORM_OF_${name} objects)
    set_target_properties(${name} PROPERTIES COMPATIBLE_INTERFACE_STRING FORM_OF_${name}
                                             INTERFACE_FORM_OF_${name} library)
  else()
    set(compiled ${name})
    add_library(${name} ${kind} ${sources})
  endif()
  # Outside the tree, a library's user needs only our other libraries.
  get_property(libraries GLOBAL PROPERTY TRELVIK_LIBRARIES)
  foreach(used IN LISTS arg_USES arg_LIBRARIES)
    if(arg_OBJECTS AND TARGET ${used}_objects)
      # By itself, CMake hands on what the objects below need, but not the objects.
      target_link_libraries(${compiled} PUBLIC ${used}_objects)
      target_sources(${compiled} INTERFACE $<TARGET_OBJECTS:${used}_objects>)
    elseif(arg_OBJECTS)
      target_link_libraries(${compiled} PUBLIC ${used})
    endif()
    if(kind STREQUAL SHARED AND NOT used IN_LIST libraries)
      set(used $<BUILD_INTERFACE:${used}>)
    endif()
    target_link_libraries(${name} PUBLIC ${used})
  endforeach()
  trelvik_compile_by_folders(${compiled} ${sources})
  if(kind STREQUAL SHARED)
    set_property(GLOBAL APPEND PROPERTY TRELVIK_LIBRARIES ${name})
    set_target_properties(${name} PROPERTIES VERSION ${PROJECT_VERSION}
                                             SOVERSION ${PROJECT_VERSION_MAJOR})
    target_compile_features(${name} PUBLIC cxx_std_20)
    set_target_properties(${compiled} PROPERTIES CXX_VISIBILITY_PRESET hidden
                                                 VISIBILITY_INLINES_HIDDEN ON)
    # A library's calls of its own exported functions need no detour through the dynamic linker.
    target_compile_options(${compiled} PRIVATE -fno-semantic-interposition)
    target_link_options(${name} PRIVATE LINKER:-Bsymbolic-functions)
    # A library must not count on its program for a symbol: mold would let that pass, and GNU ld
    # only where the program happens to have it. Clang's sanitizers do count on the program.
    if(NOT TRELVIK_SANITIZE)
      target_link_options(${name} PRIVATE LINKER:--no-undefined)
    endif()
  endif()

  file(RELATIVE_PATH folder ${PROJECT_SOURCE_DIR}/src ${CMAKE_CURRENT_SOURCE_DIR})
  string(JOIN " " line ${name} ${folder} ${arg_USES})
  string(JOIN "|" line ${line} ${arg_FOLDERS})
  set_property(GLOBAL APPEND_STRING PROPERTY TRELVIK_ROOMS "${line}\n")
endfunction()

# trelvik_program(<name> SOURCES <file>... [USES <target>...])
#
# A program in bin/, with its resource module.
function(trelvik_program name)
  cmake_parse_arguments(arg "" "" "SOURCES;USES" ${ARGN})
  add_executable(${name} ${arg_SOURCES})
  target_link_libraries(${name} PRIVATE ${arg_USES})
  # The stack of an assertion can name only the functions that the program exports.
  set_target_properties(${name} PROPERTIES ENABLE_EXPORTS ON)
  trelvik_resource_module(${name})
endfunction()

# trelvik_tests(<name> [USES <target>...] [RUNS <program>...])
#
# The program <name>_test. CTest runs each of its cases in a process of its own, under the name
# <name>.<Suite>.<Case>. RUNS names the programs that the tests start.
function(trelvik_tests name)
  if(NOT TARGET GTest::gmock)
    return()
  endif()
  cmake_parse_arguments(arg "" "" "USES;RUNS" ${ARGN})
  trelvik_find_sources(sources)
  list(FILTER sources INCLUDE REGEX ${trelvik_test_sources})
  trelvik_program(${name}_test SOURCES ${sources} USES ${arg_USES} test_support GTest::gmock_main)
  if(arg_RUNS)
    add_dependencies(${name}_test ${arg_RUNS})
  endif()
  if(TRELVIK_SANITIZE)
    # The limit is there to end a hang. With a sanitizer, sound tests take minutes on a busy machine.
    set(seconds 1200)
  else()
    set(seconds 300)
    # Optimising test bodies only costs time.
    target_compile_options(${name}_test PRIVATE -O0)
  endif()
  gtest_discover_tests(${name}_test TEST_PREFIX ${name}. DISCOVERY_MODE PRE_TEST
                       DISCOVERY_TIMEOUT 60 NO_PRETTY_VALUES PROPERTIES TIMEOUT ${seconds})
endfunction()

# trelvik_python_test(<name> <module> [<variable>=<value>...])
#
# A unittest module as one test. TRELVIK_BUILD tells it the build folder.
function(trelvik_python_test name module)
  add_test(NAME ${name} COMMAND ${PYTHON} -B -m unittest -v ${module}
           WORKING_DIRECTORY ${PROJECT_SOURCE_DIR})
  set(environment TRELVIK_BUILD=${PROJECT_BINARY_DIR} ${TRELVIK_EMULATOR_ENVIRONMENT} ${ARGN})
  set_tests_properties(${name} PROPERTIES TIMEOUT 600 ENVIRONMENT "${environment}")
endfunction()
