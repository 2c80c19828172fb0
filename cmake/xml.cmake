# ktlite_schema(name file.xsd… [USES schema…])   turns XML Schemas into the static library `name`: records,
#                        enumerations and tables (see tools/xmlrecords.py). The header of each is its path with ".h"
#                        behind it: #include "zar/scip/scip.xsd.h". USES names the targets of the imported schemas.
function(ktlite_schema name)
  find_package(Python3 REQUIRED COMPONENTS Interpreter)
  cmake_parse_arguments(S "" "" "USES" ${ARGN})
  set(generated ${CMAKE_BINARY_DIR}/generated)
  set(script ${CMAKE_SOURCE_DIR}/tools/xmlrecords.py)
  if(NOT TARGET xml_schemas)  # all of them, for tests that hold for every record
    add_library(xml_schemas INTERFACE)
  endif()
  foreach(file IN LISTS S_UNPARSED_ARGUMENTS)
    file(RELATIVE_PATH path ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR}/${file})
    list(APPEND paths ${path})
    list(APPEND sources ${generated}/${path}.cpp ${generated}/${path}.h)
    string(REGEX REPLACE "[^A-Za-z0-9]" "_" schema ${path})
    set_property(TARGET xml_schemas APPEND PROPERTY SCHEMAS ${schema})
  endforeach()
  list(GET paths 0 first)
  add_custom_command(OUTPUT ${sources}
    COMMAND Python3::Interpreter ${script} ${CMAKE_SOURCE_DIR} ${generated} ${paths}
    DEPENDS ${S_UNPARSED_ARGUMENTS} ${script}
    DEPFILE ${generated}/${first}.d
    COMMENT "Records of ${name}" VERBATIM)
  ktlite_module(${name} SOURCES ${sources} USES base_xml ${S_USES})
  set_target_properties(${name} PROPERTIES UNITY_BUILD ON UNITY_BUILD_BATCH_SIZE 16)  # each by itself takes longer
  target_include_directories(${name} PUBLIC ${generated})
  target_link_libraries(xml_schemas INTERFACE ${name})
endfunction()
