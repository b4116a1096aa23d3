include(GoogleTest)
enable_testing()

# What a test logs without a folder of its own must not end up among the developer's data.
set(QZ_TEST_ENVIRONMENT QZ_CLIENT_DIR=${CMAKE_BINARY_DIR}/test-state)

# qz_library(<name> [DEPENDS <libraries of ours>...] [PACKAGES <other libraries>...])
#
# Builds every source below the current folder into the library qz_<name>, and its *_test.cpp files into
# the program qz_<name>_tests. Headers are included as "<name>/file.h".
function(qz_library name)
  cmake_parse_arguments(ARG "" "" "DEPENDS;PACKAGES" ${ARGN})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
  set(tests ${sources})
  list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
  list(FILTER sources EXCLUDE REGEX "_test\\.cpp$")

  set(kind PUBLIC)
  if(sources)
    add_library(qz_${name} STATIC ${sources})
  else()
    add_library(qz_${name} INTERFACE)
    set(kind INTERFACE)
  endif()
  target_include_directories(qz_${name} ${kind} ${CMAKE_SOURCE_DIR}/libs)
  foreach(dependency IN LISTS ARG_DEPENDS)
    if(NOT TARGET qz_${dependency})
      message(FATAL_ERROR "${name} can't depend on ${dependency}, which lies above it")
    endif()
    target_link_libraries(qz_${name} ${kind} qz_${dependency})
  endforeach()
  target_link_libraries(qz_${name} ${kind} ${ARG_PACKAGES})

  if(tests)
    qz_test(qz_${name}_tests SOURCES ${tests} DEPENDS ${name})
  endif()
endfunction()

# qz_program(<name> SOURCES <files>... DEPENDS <libraries of ours>...): a program in build/bin, with a note of its version.
function(qz_program name)
  cmake_parse_arguments(ARG "" "" "SOURCES;DEPENDS" ${ARGN})
  add_executable(${name} ${ARG_SOURCES} ${CMAKE_SOURCE_DIR}/cmake/version_note.cpp)
  list(TRANSFORM ARG_DEPENDS PREPEND qz_)
  target_link_libraries(${name} PRIVATE ${ARG_DEPENDS})
  if(QZ_SANITIZE)
    target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests/support/suppressions.cpp)
  endif()
endfunction()

# qz_test(<name> SOURCES <files>... DEPENDS <libraries of ours>... [TIMEOUT <seconds>]): a GoogleTest program; CTest runs
# each test by itself, for two minutes at most unless told otherwise. Those that may take longer start first.
function(qz_test name)
  cmake_parse_arguments(ARG "" "TIMEOUT" "SOURCES;DEPENDS" ${ARGN})
  if(NOT ARG_TIMEOUT)
    set(ARG_TIMEOUT 120)
  endif()
  qz_program(${name} SOURCES ${ARG_SOURCES} ${CMAKE_SOURCE_DIR}/tests/support/own_bus.cpp DEPENDS ${ARG_DEPENDS})
  target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests)
  target_link_libraries(${name} PRIVATE GTest::gmock GTest::gtest_main)
  gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT ${ARG_TIMEOUT} COST ${ARG_TIMEOUT}
                       ENVIRONMENT ${QZ_TEST_ENVIRONMENT})
endfunction()

# qz_precompile(<target> <header>): for a header that takes longer to compile than most sources that include it.
function(qz_precompile target header)
  target_precompile_headers(${target} PRIVATE <${header}>)
  # Without the time in it, ccache knows what was compiled with it. Only in this checkout: it names its headers by their
  # whole paths.
  target_compile_options(${target} PRIVATE "SHELL:-Xclang -fno-pch-timestamp")
endfunction()
