# precompile_headers(NAME OWNER [HEADER...]): the compiler reads the standard library's usual headers,
# and the given ones, once for the target OWNER and all that share them, not for each file. That takes
# most of its time.
#
# A file includes what it uses all the same: the build for the thread sanitizer does without and finds
# what is missing. With such headers GCC 12 warns of overflows that aren't there; that build warns
# rightly.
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
