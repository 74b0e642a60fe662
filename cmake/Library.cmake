# liborvane.so: every room in one library that exports the public API alone.
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

set(exports ${PROJECT_SOURCE_DIR}/packaging/exports.map)
add_library(orvane SHARED ${exports} packaging/at_exit.cpp)
set_target_properties(orvane PROPERTIES
    LINKER_LANGUAGE CXX
    VERSION ${PROJECT_VERSION}
    SOVERSION ${PROJECT_VERSION_MAJOR}
    LINK_DEPENDS ${exports})
# Whole archives: static initialisers and exported classes count though nothing here calls them.
list(JOIN ROOMS "," rooms)
set_property(TARGET orvane PROPERTY LINK_LIBRARY_OVERRIDE "WHOLE_ARCHIVE,${rooms}")
target_link_libraries(orvane PRIVATE ${ROOMS})
target_link_options(orvane PRIVATE -Wl,--version-script=${exports})
# Some threads stay for the next phone, and OpenSSL keeps functions of ours: dlclose must not take the
# code away from under them.
target_link_options(orvane PRIVATE -Wl,-z,nodelete)
if(NOT ORVANE_SANITIZE)  # a sanitizer's own functions come with the program
    target_link_options(orvane PRIVATE -Wl,--no-undefined)
endif()
target_include_directories(orvane PUBLIC $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}/include>
                                         $<INSTALL_INTERFACE:${CMAKE_INSTALL_INCLUDEDIR}>)
target_compile_features(orvane PUBLIC cxx_std_17)

# What `cmake --install` lays down. The files find each other wherever the prefix is moved to.
set(package ${CMAKE_INSTALL_LIBDIR}/cmake/orvane)
install(DIRECTORY include/orvane DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(TARGETS orvane EXPORT orvane)
install(EXPORT orvane FILE orvane-config.cmake DESTINATION ${package})
write_basic_package_version_file(orvane-config-version.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/orvane-config-version.cmake DESTINATION ${package})

string(REGEX REPLACE "[^/]+" ".." PREFIX_FROM_PC ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
configure_file(packaging/orvane.pc.in orvane.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/orvane.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
