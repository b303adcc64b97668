# precompile_headers(NAME OWNER [HEADER...])
#
# Makes the target NAME use precompiled headers: the most used headers of the standard library and
# the given headers. They are compiled once, for the target OWNER, and shared by all targets with
# the same OWNER. Otherwise, the compiler would spend most of its time on reading these headers for
# each file.
#
# Every file must still include the headers that it uses. The build for the thread sanitizer doesn't
# use precompiled headers and therefore finds missing includes. It also has the warnings about
# overflows, which are disabled in the other builds: with precompiled headers, GCC 12 warns about
# overflows that can't happen.
if(SANITIZE STREQUAL "thread")
  set(CMAKE_DISABLE_PRECOMPILE_HEADERS ON)
else()
  add_compile_options(-Wno-array-bounds -Wno-stringop-overflow -Wno-stringop-overread)
endif()

function(precompile_headers NAME OWNER)
  if(NAME STREQUAL OWNER)
    target_precompile_headers(${NAME} PRIVATE
      <algorithm> <atomic> <chrono> <condition_variable> <functional> <future> <map> <memory> <mutex>
      <optional> <span> <string> <thread> <utility> <vector> ${ARGN})
  else()
    target_precompile_headers(${NAME} REUSE_FROM ${OWNER})
  endif()
endfunction()
