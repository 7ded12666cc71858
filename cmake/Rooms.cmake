# A room is a folder below src/ and one static library. Its target is named after the folder:
# src/foundation/json is foundation_json. Tests mirror the folders: tests/foundation/json makes foundation_json_test.

function(zell_room_name result root)
  file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR}/${root} ${CMAKE_CURRENT_SOURCE_DIR})
  string(REPLACE "/" "_" name ${folder})
  set(${result} ${name} PARENT_SCOPE)
endfunction()

# zell_room(SOURCES a.cpp ... USES other_room library ...): a room without sources is its headers alone.
function(zell_room)
  cmake_parse_arguments(ROOM "" "" "SOURCES;USES" ${ARGN})
  zell_room_name(name src)
  if(ROOM_SOURCES)
    add_library(${name} STATIC ${ROOM_SOURCES})
    set(scope PUBLIC)
  else()
    add_library(${name} INTERFACE)
    set(scope INTERFACE)
  endif()
  target_include_directories(${name} ${scope} ${CMAKE_SOURCE_DIR}/src)
  target_link_libraries(${name} ${scope} ${ROOM_USES})
endfunction()

# zell_test(SOURCES a_test.cpp ... USES room ...): one test program for the room of the same folder.
function(zell_test)
  cmake_parse_arguments(TEST "" "" "SOURCES;USES" ${ARGN})
  zell_room_name(room tests)
  set(name ${room}_test)
  add_executable(${name} ${TEST_SOURCES})
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
  target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR}/src ${CMAKE_SOURCE_DIR})
  target_link_libraries(${name} PRIVATE ${TEST_USES} GTest::gmock GTest::gtest_main)
  add_test(NAME ${name} COMMAND ${name})
  set_tests_properties(${name} PROPERTIES TIMEOUT 300)
endfunction()

# zell_bench(name SOURCES a.cpp ... USES room ...): a Google Benchmark program in build/<preset>/bench.
function(zell_bench name)
  cmake_parse_arguments(BENCH "" "" "SOURCES;USES" ${ARGN})
  add_executable(${name} ${BENCH_SOURCES})
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bench)
  target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR}/src ${CMAKE_SOURCE_DIR})
  target_link_libraries(${name} PRIVATE ${BENCH_USES} benchmark::benchmark_main)
endfunction()

# zell_websocket_sources(a.cpp ...): sources that include the websocket library, which is no valid C++20.
function(zell_websocket_sources)
  set_source_files_properties(${ARGN} PROPERTIES COMPILE_OPTIONS -std=c++17
                                                 COMPILE_DEFINITIONS _WEBSOCKETPP_CPP11_STL_)
endfunction()

# zell_fuzz(SOURCES a_fuzz.cpp USES room ...): a libFuzzer program for the room whose tests/.../fuzz this is. Only the preset
# `fuzz` builds them. Run one as: build/fuzz/fuzz/ROOM_fuzz NEW_EMPTY_FOLDER tests/.../fuzz/seeds
option(ZELL_FUZZ "Build the fuzzers; needs clang" OFF)
function(zell_fuzz)
  if(NOT ZELL_FUZZ)
    return()
  endif()
  cmake_parse_arguments(FUZZ "" "" "SOURCES;USES" ${ARGN})
  zell_room_name(name tests)
  add_executable(${name} ${FUZZ_SOURCES})
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/fuzz)
  target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR}/src ${CMAKE_SOURCE_DIR})
  target_link_libraries(${name} PRIVATE ${FUZZ_USES} -fsanitize=fuzzer)
endfunction()
