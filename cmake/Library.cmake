# liborvane.so: every room in one library that exports the public API alone.
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

add_library(orvane SHARED ${CMAKE_SOURCE_DIR}/packaging/exports.map)
set_target_properties(orvane PROPERTIES
    LINKER_LANGUAGE CXX
    VERSION ${PROJECT_VERSION}
    SOVERSION ${PROJECT_VERSION_MAJOR}
    LINK_DEPENDS ${CMAKE_SOURCE_DIR}/packaging/exports.map)
# Whole archives: static initialisers and exported classes count though nothing here calls them.
list(JOIN ROOMS "," rooms)
set_property(TARGET orvane PROPERTY LINK_LIBRARY_OVERRIDE "WHOLE_ARCHIVE,${rooms}")
target_link_libraries(orvane PRIVATE ${ROOMS})
target_link_options(orvane PRIVATE -Wl,--version-script=${CMAKE_SOURCE_DIR}/packaging/exports.map)
target_include_directories(orvane PUBLIC $<BUILD_INTERFACE:${CMAKE_SOURCE_DIR}/include>
                                         $<INSTALL_INTERFACE:${CMAKE_INSTALL_INCLUDEDIR}>)
target_compile_features(orvane PUBLIC cxx_std_17)
