# ktlite_test(name SOURCES … USES … [THREADED] [PEERS] [TIMEOUT s] [ALSO_WITH NAME=value])
#                                        one GoogleTest program. THREADED: also runs under the thread sanitizer. PEERS:
#                                        talks to the programs of packages/peers.txt, and runs in `./test peers` only.
#                                        ALSO_WITH: runs a second time, with this in its environment.
# ktlite_bench(name SOURCES … USES …)    one Google Benchmark program; built on demand (target "benchmarks").
# ktlite_fuzz(name SOURCES … USES … CORPUS dir)   one fuzz target. The ordinary build replays its corpus and a few
#                                        thousand mutations as a test; with KTLITE_FUZZ it is a libFuzzer program, which
#                                        tools/fuzz finds through targets/name.paths in the build folder.
find_package(GTest REQUIRED)
enable_testing()

add_custom_target(benchmarks)
add_custom_target(fuzzers)

# Tests have a precompiled header of their own. They are compiled without optimisation: they build faster, and what they
# measure is in the modules.
add_library(pch_test STATIC ${CMAKE_SOURCE_DIR}/cmake/pch.cpp)
target_precompile_headers(pch_test PRIVATE <cmake/pch.h> <gtest/gtest.h> <gmock/gmock.h>)
target_compile_options(pch_test PRIVATE -O0 -fPIE)
target_link_libraries(pch_test PRIVATE GTest::gmock)
target_include_directories(pch_test PRIVATE ${CMAKE_SOURCE_DIR})

function(ktlite_test name)
  if(KTLITE_FUZZ)
    return()
  endif()
  cmake_parse_arguments(T "THREADED;PEERS;NO_PCH" "TIMEOUT;ALSO_WITH" "SOURCES;USES" ${ARGN})
  add_executable(${name} ${T_SOURCES})
  target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR})
  target_link_libraries(${name} PRIVATE ${T_USES} GTest::gmock GTest::gtest_main)
  target_compile_options(${name} PRIVATE -O0)
  if(NOT T_NO_PCH)
    target_precompile_headers(${name} REUSE_FROM pch_test)
  endif()
  if(NOT T_TIMEOUT)
    set(T_TIMEOUT 300)  # for a test that hangs; a sanitizer on a busy machine makes one ten times as slow
  endif()
  add_test(NAME ${name} COMMAND ${name})
  set(runs ${name})
  if(T_ALSO_WITH)
    add_test(NAME ${name}:${T_ALSO_WITH} COMMAND ${name})
    set_tests_properties(${name}:${T_ALSO_WITH} PROPERTIES ENVIRONMENT ${T_ALSO_WITH})
    list(APPEND runs ${name}:${T_ALSO_WITH})
  endif()
  set_tests_properties(${runs} PROPERTIES TIMEOUT ${T_TIMEOUT})
  # Tests must not touch the state that the library keeps for this user.
  set_property(TEST ${runs} APPEND PROPERTY ENVIRONMENT XDG_STATE_HOME=${CMAKE_BINARY_DIR}/state)
  if(T_PEERS)
    set_tests_properties(${runs} PROPERTIES LABELS peers)
    set_property(GLOBAL APPEND PROPERTY KTLITE_PEER_TESTS ${name})
  elseif(T_THREADED)
    set_tests_properties(${runs} PROPERTIES LABELS threaded)
    set_property(GLOBAL APPEND PROPERTY KTLITE_THREADED_TESTS ${name})
  endif()
endfunction()

function(ktlite_bench name)
  if(KTLITE_FUZZ OR KTLITE_SANITIZE)
    return()
  endif()
  cmake_parse_arguments(B "" "" "SOURCES;USES" ${ARGN})
  find_package(benchmark REQUIRED)
  add_executable(${name} EXCLUDE_FROM_ALL ${B_SOURCES})
  target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR})
  target_link_libraries(${name} PRIVATE ${B_USES} benchmark::benchmark_main)
  add_dependencies(benchmarks ${name})
endfunction()

function(ktlite_fuzz name)
  cmake_parse_arguments(F "" "CORPUS" "SOURCES;USES" ${ARGN})
  set(corpus ${CMAKE_CURRENT_SOURCE_DIR}/${F_CORPUS})
  if(KTLITE_FUZZ)
    add_executable(${name} EXCLUDE_FROM_ALL ${F_SOURCES})
    target_link_options(${name} PRIVATE -fsanitize=fuzzer)
    add_dependencies(fuzzers ${name})
    file(GENERATE OUTPUT ${CMAKE_BINARY_DIR}/targets/${name}.paths CONTENT "$<TARGET_FILE:${name}>\n${corpus}\n")
  else()
    add_executable(${name} ${F_SOURCES} ${CMAKE_SOURCE_DIR}/tests/kit/fuzz_replay.cpp)
    add_test(NAME ${name} COMMAND ${name} ${corpus})
    set_tests_properties(${name} PROPERTIES TIMEOUT 120)
  endif()
  target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR})
  target_link_libraries(${name} PRIVATE ${F_USES})
endfunction()
