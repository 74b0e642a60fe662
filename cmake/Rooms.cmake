# room(<name> KNOWS <rooms> USES <libraries>): a folder below src/ and its static library.
#
# Other rooms include its headers as "<name>/Class.h". That path exists only behind the room's
# own target, so an include of a room that is not in KNOWS does not compile.
set(ROOMS "")
precompile(precompiled ${CMAKE_SOURCE_DIR}/src/Precompiled.h)

function(room name)
    cmake_parse_arguments(ROOM "" "" "KNOWS;USES" ${ARGN})
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/${name}/*.cpp
                                                ${CMAKE_SOURCE_DIR}/src/${name}/*.h)
    add_library(${name} STATIC ${CMAKE_SOURCE_DIR}/src/Precompiled.h ${sources})
    set_target_properties(${name} PROPERTIES LINKER_LANGUAGE CXX)

    set(door ${CMAKE_BINARY_DIR}/rooms/${name})
    file(MAKE_DIRECTORY ${door})
    file(CREATE_LINK ${CMAKE_SOURCE_DIR}/src/${name} ${door}/${name} SYMBOLIC)
    target_include_directories(${name} PUBLIC ${door} ${CMAKE_SOURCE_DIR}/include)

    target_link_libraries(${name} PUBLIC ${ROOM_KNOWS} Threads::Threads PRIVATE ${ROOM_USES})
    target_compile_definitions(${name} PRIVATE ORVANE_BUILDING)
    target_precompile_headers(${name} REUSE_FROM precompiled)
    set(ROOMS ${ROOMS} ${name} PARENT_SCOPE)
endfunction()
