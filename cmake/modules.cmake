# ktlite_module(name SOURCES … [APART …] USES …)   one module of the house: a static library that becomes part of
#                                        libktlite. Without SOURCES it is header-only. APART: sources that give other
#                                        things the same short names as the module's others, and don't join a group.
find_package(Threads REQUIRED)

# A precompiled header fits only sources with the same optimisation, so the plain modules have one of their own.
foreach(pch pch_module pch_plain)
  add_library(${pch} STATIC ${CMAKE_SOURCE_DIR}/cmake/pch.cpp)
  # In angle brackets the header's path is relative, so that checkouts can share one result of ccache.
  target_precompile_headers(${pch} PRIVATE <cmake/pch.h>)
  target_include_directories(${pch} PRIVATE ${CMAKE_SOURCE_DIR})
endforeach()
target_compile_options(pch_plain PRIVATE $<$<CONFIG:Checked>:${KTLITE_PLAIN_OPTIMISATION}>)

# Where packets, samples and pixels pass. The other modules are compiled a quarter faster with less optimisation.
string(CONCAT busy_modules "^(base|platform)_|^zar_(client|codecs|ice|mediapayload|packetcache|rateshaper|rtp|srtp)"
  "|^zar_(conferenceui|deriduzuviz_(devices|participants|view))|_imageprocessing$|^loopback_(relay|router_media)$")

function(ktlite_module name)
  cmake_parse_arguments(M "NO_PCH" "" "SOURCES;APART;USES" ${ARGN})
  if(M_SOURCES)
    add_library(${name} STATIC ${M_SOURCES} ${M_APART})
    target_include_directories(${name} PUBLIC ${CMAKE_SOURCE_DIR} ${CMAKE_SOURCE_DIR}/include)
    target_link_libraries(${name} PUBLIC ${M_USES} Threads::Threads)
    set(pch pch_module)
    if(NOT name MATCHES "${busy_modules}" OR name MATCHES websocket)
      set(pch pch_plain)
      target_compile_options(${name} PRIVATE $<$<CONFIG:Checked>:${KTLITE_PLAIN_OPTIMISATION}>)
    endif()
    if(KTLITE_GROUPED)
      set_target_properties(${name} PROPERTIES UNITY_BUILD ON UNITY_BUILD_BATCH_SIZE 4)
      set_source_files_properties(${M_APART} PROPERTIES SKIP_UNITY_BUILD_INCLUSION ON)
      target_compile_options(${name} PRIVATE $<$<CXX_COMPILER_ID:GNU>:-Wno-subobject-linkage>)  # meant for headers
    endif()
    if(NOT M_NO_PCH)
      target_precompile_headers(${name} REUSE_FROM ${pch})
    endif()
  else()
    add_library(${name} INTERFACE)
    target_include_directories(${name} INTERFACE ${CMAKE_SOURCE_DIR} ${CMAKE_SOURCE_DIR}/include)
    target_link_libraries(${name} INTERFACE ${M_USES} Threads::Threads)
  endif()
endfunction()
