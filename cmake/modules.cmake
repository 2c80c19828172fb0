# ktlite_module(name SOURCES … USES …)   one module of the house: a static library that becomes part of libktlite.
#                                        Without SOURCES it is header-only.
find_package(Threads REQUIRED)

add_library(pch_module STATIC ${CMAKE_SOURCE_DIR}/cmake/pch.cpp)
target_precompile_headers(pch_module PRIVATE ${CMAKE_SOURCE_DIR}/cmake/pch.h)
target_include_directories(pch_module PRIVATE ${CMAKE_SOURCE_DIR})

function(ktlite_module name)
  cmake_parse_arguments(M "NO_PCH" "" "SOURCES;USES" ${ARGN})
  if(M_SOURCES)
    add_library(${name} STATIC ${M_SOURCES})
    target_include_directories(${name} PUBLIC ${CMAKE_SOURCE_DIR} ${CMAKE_SOURCE_DIR}/include)
    target_link_libraries(${name} PUBLIC ${M_USES} Threads::Threads)
    if(NOT M_NO_PCH)
      target_precompile_headers(${name} REUSE_FROM pch_module)
    endif()
  else()
    add_library(${name} INTERFACE)
    target_include_directories(${name} INTERFACE ${CMAKE_SOURCE_DIR} ${CMAKE_SOURCE_DIR}/include)
    target_link_libraries(${name} INTERFACE ${M_USES} Threads::Threads)
  endif()
endfunction()
