# add_component(NAME [SHARED] SOURCES file... [USES target...] [PRIVATELY_USES target...])
#
# One library for the folder NAME, static unless it says SHARED. Its headers are found as "NAME/header.h" by the targets that
# use it and by no others, so a dependency that isn't declared doesn't compile.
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

# What every test runs with. Without the second option GCC 12's leak search now and then takes the
# storage of a library's thread for something else and crashes. Threads that close in the background
# may outlive the process's end: they are no leak.
set(test_support_folder ${PROJECT_SOURCE_DIR}/tests/support)
set(TEST_ENVIRONMENT
  ALSOFT_DRIVERS=null
  ASAN_OPTIONS=intercept_tls_get_addr=0
  LSAN_OPTIONS=suppressions=${test_support_folder}/lsan.supp:print_suppressions=0
  TSAN_OPTIONS=suppressions=${test_support_folder}/tsan.supp:halt_on_error=1:report_thread_leaks=0:atexit_sleep_ms=0)

# add_unit_test(NAME SOURCES file... USES target... [TIMEOUT seconds] [ENVIRONMENT name=value...]
#               [ALSO_AS_A_WHOLE])
#
# A GoogleTest program whose cases run as tests of their own, side by side. What one case leaves to the
# next, such as open sessions, shows only when the program runs as a whole, too.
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
  # gtest_discover_tests passes the list on three times, and each time halves the backslashes.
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
      COST 1000  # takes longest, so it begins first
      TIMEOUT 600 ENVIRONMENT "${TEST_ENVIRONMENT};${ARG_ENVIRONMENT}")
  endif()
endfunction()
