# The bridges for managed hosts, each a C# library with a native one beside it. KTLITE_BRIDGES says whether they are
# built: that takes Mono, and no sanitizer, as the runtime's own leaks and races would drown ours.
#
# ktlite_csharp(name OUTPUT file SOURCES … [USES …])   a C# library (.dll) or program (.exe) in
#                                        KTLITE_BRIDGES_FOLDER. USES names other such targets.
# ktlite_native(name SOURCES … [USES …]) the shared library that C# code imports as "name", in the same folder.
set(KTLITE_BRIDGES OFF)
if(KTLITE_SANITIZE OR KTLITE_FUZZ)
  return()
endif()

find_program(MONO_RUNTIME mono)
find_program(MONO_COMPILER mcs)
find_package(PkgConfig REQUIRED)
pkg_check_modules(MONO QUIET mono-2)
if(NOT MONO_RUNTIME OR NOT MONO_COMPILER OR NOT MONO_FOUND)
  message(STATUS "The bridges for managed hosts are left out: they need mono-runtime, mono-mcs and libmono-2.0-dev")
  return()
endif()

set(KTLITE_BRIDGES ON)
set(KTLITE_BRIDGES_FOLDER ${CMAKE_BINARY_DIR}/managed)
file(MAKE_DIRECTORY ${KTLITE_BRIDGES_FOLDER})

function(ktlite_csharp name)
  cmake_parse_arguments(C "" "OUTPUT" "SOURCES;USES" ${ARGN})
  set(output ${KTLITE_BRIDGES_FOLDER}/${C_OUTPUT})
  set(options -nologo -optimize -codepage:utf8 -out:${output})
  if(output MATCHES "\\.dll$")
    list(APPEND options -target:library)
  endif()
  if(KTLITE_WERROR)
    list(APPEND options -warnaserror)
  endif()
  list(TRANSFORM C_USES REPLACE "(.+)" "$<TARGET_PROPERTY:\\1,ASSEMBLY>" OUTPUT_VARIABLE assemblies)
  list(TRANSFORM assemblies PREPEND -reference: OUTPUT_VARIABLE references)
  add_custom_command(OUTPUT ${output} COMMAND ${MONO_COMPILER} ${options} ${references} ${C_SOURCES}
    DEPENDS ${C_SOURCES} ${C_USES} ${assemblies} WORKING_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR} VERBATIM)
  add_custom_target(${name} ALL DEPENDS ${output})
  set_target_properties(${name} PROPERTIES ASSEMBLY ${output})
endfunction()

function(ktlite_native name)
  cmake_parse_arguments(N "" "" "SOURCES;USES" ${ARGN})
  add_library(${name} SHARED ${N_SOURCES})
  target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR})
  target_link_libraries(${name} PRIVATE ${N_USES})
  target_link_options(${name} PRIVATE LINKER:--exclude-libs,ALL)
  set_target_properties(${name} PROPERTIES LIBRARY_OUTPUT_DIRECTORY ${KTLITE_BRIDGES_FOLDER})
endfunction()
