# add_component(NAME [SHARED] SOURCES file... [USES target...] [PRIVATELY_USES target...])
#
# Adds a library for the current folder. It is a static library unless SHARED is given. Targets that
# list the library under USES can include its headers as "NAME/header.h". Other targets can't
# include them, so the compiler finds every dependency that isn't declared.
function(add_component NAME)
  cmake_parse_arguments(ARG "SHARED" "" "SOURCES;USES;PRIVATELY_USES" ${ARGN})
  set(headers ${CMAKE_BINARY_DIR}/include/${NAME})
  file(MAKE_DIRECTORY ${headers})
  file(CREATE_LINK ${CMAKE_CURRENT_SOURCE_DIR} ${headers}/${NAME} SYMBOLIC)
  if(ARG_SOURCES)
    set(kind STATIC)
    if(ARG_SHARED)
      set(kind SHARED)
    endif()
    add_library(${NAME} ${kind} ${ARG_SOURCES})
    target_include_directories(${NAME} PUBLIC ${headers})
    target_link_libraries(${NAME} PUBLIC ${ARG_USES} PRIVATE ${ARG_PRIVATELY_USES})
    precompile_headers(${NAME} base)
  else()
    add_library(${NAME} INTERFACE)
    target_include_directories(${NAME} INTERFACE ${headers})
    target_link_libraries(${NAME} INTERFACE ${ARG_USES})
  endif()
endfunction()

# The environment variables for all tests. Without intercept_tls_get_addr=0, the leak detection of
# GCC 12 sometimes misinterprets the thread-local storage of a library and crashes. With
# report_thread_leaks=0, background threads that still run when the process ends aren't errors.
set(test_support_folder ${PROJECT_SOURCE_DIR}/tests/support)
set(TEST_ENVIRONMENT
  ALSOFT_DRIVERS=null
  ASAN_OPTIONS=intercept_tls_get_addr=0
  LSAN_OPTIONS=suppressions=${test_support_folder}/lsan.supp:print_suppressions=0
  TSAN_OPTIONS=suppressions=${test_support_folder}/tsan.supp:halt_on_error=1:report_thread_leaks=0:atexit_sleep_ms=0)

# add_unit_test(NAME SOURCES file... USES target... [TIMEOUT seconds] [ENVIRONMENT name=value...]
#               [ALSO_AS_A_WHOLE])
#
# Adds a GoogleTest program. ctest runs each of its test cases in a separate process, and several of
# them at the same time. With ALSO_AS_A_WHOLE, ctest also runs all cases in a single process. This
# finds errors that a case causes in the next case, for example by leaving sessions open.
function(add_unit_test NAME)
  if(NOT TESTS)
    return()
  endif()
  cmake_parse_arguments(ARG "ALSO_AS_A_WHOLE" "TIMEOUT" "SOURCES;USES;ENVIRONMENT" ${ARGN})
  if(NOT ARG_TIMEOUT)
    set(ARG_TIMEOUT 120)
  endif()
  add_executable(${NAME} ${ARG_SOURCES})
  target_link_libraries(${NAME} PRIVATE ${ARG_USES} GTest::gmock GTest::gtest_main)
  precompile_headers(${NAME} test_support_test <gmock/gmock.h> <gtest/gtest.h>)
  set(environment ${TEST_ENVIRONMENT} ${ARG_ENVIRONMENT})
  # Each semicolon in the list needs seven backslashes, because gtest_discover_tests evaluates the
  # list three times and halves the number of backslashes each time.
  string(REPEAT "\\" 7 escape)
  string(REPLACE ";" "${escape};" environment "${environment}")
  gtest_discover_tests(${NAME}
    DISCOVERY_MODE PRE_TEST
    DISCOVERY_TIMEOUT 60
    WORKING_DIRECTORY ${PROJECT_SOURCE_DIR}
    PROPERTIES
      TIMEOUT ${ARG_TIMEOUT}
      ENVIRONMENT "${environment}")
  if(ARG_ALSO_AS_A_WHOLE)
    add_test(NAME ${NAME} COMMAND ${NAME} WORKING_DIRECTORY ${PROJECT_SOURCE_DIR})
    set_tests_properties(${NAME} PROPERTIES
      COST 1000  # start this test first, because it takes longest
      TIMEOUT 600 ENVIRONMENT "${TEST_ENVIRONMENT};${ARG_ENVIRONMENT}")
  endif()
endfunction()
