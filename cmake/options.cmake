# How everything is compiled. KTLITE_SANITIZE is empty, "address" or "thread".
set(KTLITE_SANITIZE "" CACHE STRING "Sanitizer: address, thread or none")
option(KTLITE_WERROR "Warnings are errors, as for CI and tools/check" $ENV{KTLITE_WERROR})
option(BUILD_TESTING "Build the tests, which need GoogleTest" ON)
option(KTLITE_GROUPED "Compile a module's sources in groups: half the work at first, more after an edit" OFF)
option(KTLITE_FUZZ "Build the fuzz targets with libFuzzer (needs clang)" OFF)

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

if(NOT CMAKE_BUILD_TYPE)
  set(CMAKE_BUILD_TYPE Checked)
endif()
set(CMAKE_CXX_FLAGS_CHECKED "-O2 -g1")  # optimised, assertions on
set(KTLITE_PLAIN_OPTIMISATION -O1)      # of modules that no packet, sample or pixel passes through

find_program(CCACHE ccache)
if(CCACHE)
  # The environment lets ccache store precompiled headers and share results between checkouts. In depend mode it takes
  # the list of headers from the compiler, in place of preprocessing each file once more.
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_COMMAND} -E env CCACHE_DEPEND=1 CCACHE_INODECACHE=1
    CCACHE_SLOPPINESS=pch_defines,time_macros CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1 ${CCACHE})
  if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
    add_compile_options(-fpch-preprocess)
  endif()
endif()

# Log lines name files from the repository's root. ccache turns absolute paths into ones from the build folder.
file(RELATIVE_PATH to_root ${CMAKE_BINARY_DIR} ${CMAKE_SOURCE_DIR})
add_compile_options(-Wall -Wextra -fmacro-prefix-map=${CMAKE_SOURCE_DIR}/= -fmacro-prefix-map=${to_root}=)
if(KTLITE_WERROR)
  add_compile_options(-Werror)
endif()
add_compile_definitions(BOOST_BIND_GLOBAL_PLACEHOLDERS BOOST_ALLOW_DEPRECATED_HEADERS)
add_link_options(-fuse-ld=lld)

# Debug information is mostly names of templates, which shrink to a tenth.
add_compile_options(-gz)
add_link_options(-gz)
set(CMAKE_CXX_ARCHIVE_CREATE "<CMAKE_AR> qcs --thin <TARGET> <LINK_FLAGS> <OBJECTS>")  # no second copy of the objects
set(CMAKE_CXX_ARCHIVE_FINISH "")  # the "s" above has written the index

if(KTLITE_SANITIZE OR KTLITE_FUZZ)
  set(KTLITE_PLAIN_OPTIMISATION "")
endif()
if(KTLITE_SANITIZE STREQUAL "address")
  set(CMAKE_CXX_FLAGS_CHECKED "-O0 -g1")
  add_compile_options(-fsanitize=address,undefined -fno-sanitize-recover=all -fno-omit-frame-pointer)
  add_link_options(-fsanitize=address,undefined)
  # At a fixed address the programs need no relocations. Those would be a third of their size, as each of the
  # sanitizer's checks has a record with two pointers.
  add_link_options($<$<STREQUAL:$<TARGET_PROPERTY:TYPE>,EXECUTABLE>:-no-pie>)
elseif(KTLITE_SANITIZE STREQUAL "thread")
  set(CMAKE_CXX_FLAGS_CHECKED "-O0 -g1")
  add_compile_options(-fsanitize=thread -Wno-tsan)
  add_link_options(-fsanitize=thread)
endif()
if(KTLITE_FUZZ)
  set(CMAKE_CXX_FLAGS_CHECKED "-O1 -g1")
  add_compile_options(-fsanitize=fuzzer-no-link,address,undefined -fno-sanitize-recover=all)
  add_link_options(-fsanitize=address,undefined)
  link_libraries(atomic)  # clang calls it for a std::atomic of a small struct
endif()
