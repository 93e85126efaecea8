# What `cmake --install` and `cpack` deliver. The component "tool" is the program with what it needs
# to run, and makes the Debian package; "development" adds what a user of the libraries needs.

include(CMakePackageConfigHelpers)

get_property(libraries GLOBAL PROPERTY TRELVIK_LIBRARIES)
set(headers ${CMAKE_INSTALL_INCLUDEDIR}/trelvik)
set(package ${CMAKE_INSTALL_LIBDIR}/cmake/trelvik)

# The prefix may be moved. The build has these paths too: where CMake has to replace others, it
# leaves an empty entry in the built file, which means whatever folder one is in.
set_target_properties(trelvik PROPERTIES INSTALL_RPATH $ORIGIN/${TRELVIK_TO_LIBRARIES})
set_target_properties(${libraries} PROPERTIES INSTALL_RPATH $ORIGIN)
set_target_properties(trelvik ${libraries} PROPERTIES BUILD_WITH_INSTALL_RPATH ON)

install(TARGETS trelvik COMPONENT tool)
install(FILES ${TRELVIK_RESOURCE_MODULE} TYPE BIN RENAME trelvik.dat COMPONENT tool)
install(TARGETS ${libraries} EXPORT trelvik
        LIBRARY COMPONENT tool NAMELINK_COMPONENT development
        INCLUDES DESTINATION ${headers})

foreach(library IN LISTS libraries)
  file(GLOB interface CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/src/lib${library}/*.h)
  install(FILES ${interface} DESTINATION ${headers}/lib${library} COMPONENT development)
endforeach()
install(FILES src/platform/export.h DESTINATION ${headers}/platform COMPONENT development)
install(DIRECTORY docs examples DESTINATION ${CMAKE_INSTALL_DOCDIR} COMPONENT development)

install(EXPORT trelvik NAMESPACE trelvik:: FILE trelvik-config.cmake DESTINATION ${package}
        COMPONENT development)
write_basic_package_version_file(trelvik-config-version.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/trelvik-config-version.cmake DESTINATION ${package}
        COMPONENT development)

set(CPACK_GENERATOR DEB)
set(CPACK_DEB_COMPONENT_INSTALL ON)
set(CPACK_COMPONENTS_ALL tool)
set(CPACK_STRIP_FILES ON)
set(CPACK_PACKAGE_CONTACT "The trelvik developers")
set(CPACK_DEBIAN_TOOL_PACKAGE_NAME trelvik)
set(CPACK_DEBIAN_FILE_NAME DEB-DEFAULT)
set(CPACK_DEBIAN_PACKAGE_SECTION net)
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS ON)
set(CPACK_DEBIAN_PACKAGE_DEPENDS ca-certificates)
set(CPACK_DEBIAN_PACKAGE_GENERATE_SHLIBS ON)
include(CPack)
