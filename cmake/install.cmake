# `cmake --install` puts the library, its headers and a package in place, so that another project says
#   find_package(ktlite REQUIRED)
#   target_link_libraries(application PRIVATE ktlite::ktlite)
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

target_include_directories(ktlite INTERFACE $<INSTALL_INTERFACE:${CMAKE_INSTALL_INCLUDEDIR}>)
target_compile_features(ktlite INTERFACE cxx_std_20)

# Debug information is ten times the library's size.
option(KTLITE_STRIP "Install without debug information" ON)
if(KTLITE_STRIP)
  install(CODE "set(CMAKE_INSTALL_DO_STRIP ON)" ALL_COMPONENTS)
endif()

set(package ${CMAKE_INSTALL_LIBDIR}/cmake/ktlite)
install(TARGETS ktlite EXPORT ktlite)
install(DIRECTORY include/ktlite TYPE INCLUDE)
install(EXPORT ktlite NAMESPACE ktlite:: FILE ktliteTargets.cmake DESTINATION ${package})
file(CONFIGURE OUTPUT ktliteConfig.cmake CONTENT [[
include(CMakeFindDependencyMacro)
find_dependency(Boost CONFIG)
include(${CMAKE_CURRENT_LIST_DIR}/ktliteTargets.cmake)
]] @ONLY)
write_basic_package_version_file(ktliteConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${CMAKE_CURRENT_BINARY_DIR}/ktliteConfig.cmake ${CMAKE_CURRENT_BINARY_DIR}/ktliteConfigVersion.cmake
        DESTINATION ${package})

# A bridge's two libraries find each other by lying in one folder. `./demo`, for one, builds no bridge.
if(KTLITE_BRIDGES)
  set(bridges DESTINATION ${CMAKE_INSTALL_LIBDIR}/ktlite COMPONENT bridges)
  install(TARGETS ktlite-httpd ovra5ctm ${bridges} OPTIONAL)
  install(FILES $<TARGET_PROPERTY:ktlite-httpd-wrapper,ASSEMBLY> $<TARGET_PROPERTY:ovra5ctmCLI,ASSEMBLY> ${bridges}
          OPTIONAL)
  install(FILES bridges/callbacks/callbackholders.h DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/ktlite/bridges
          COMPONENT bridges)
endif()
