# room(<folder> KNOWS <rooms> USES <libraries>): a folder below src/ and its static library. A large
# subject is a corridor of rooms (`sip/message`, `sip/transport`), each with a list of its own.
#
# Other rooms include its headers as "<folder>/Class.h". That path exists only behind the room's own
# target, so an include of a room that nobody on the way knows does not compile; tests/Walls.cmake
# finds the includes of rooms that only a neighbour knows.
set(ROOMS "")  # the targets: `sip_message` for sip/message
precompile(precompiled ${PROJECT_SOURCE_DIR}/src/Precompiled.h)

function(room folder)
    cmake_parse_arguments(ROOM "" "" "KNOWS;USES" ${ARGN})
    string(REPLACE / _ name ${folder})
    string(REPLACE / _ knows "${ROOM_KNOWS}")
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/src/${folder}/*.cpp
                                                ${PROJECT_SOURCE_DIR}/src/${folder}/*.h)
    add_library(${name} STATIC ${PROJECT_SOURCE_DIR}/src/Precompiled.h ${sources})
    set_target_properties(${name} PROPERTIES LINKER_LANGUAGE CXX
                                             ROOM_FOLDER ${folder} ROOM_KNOWS "${ROOM_KNOWS}")

    set(door ${PROJECT_BINARY_DIR}/rooms/${name})
    get_filename_component(corridor ${door}/${folder} DIRECTORY)
    file(MAKE_DIRECTORY ${corridor})
    file(CREATE_LINK ${PROJECT_SOURCE_DIR}/src/${folder} ${door}/${folder} SYMBOLIC)
    target_include_directories(${name} PUBLIC ${door} ${PROJECT_SOURCE_DIR}/include)

    target_link_libraries(${name} PUBLIC ${knows} Threads::Threads PRIVATE ${ROOM_USES})
    target_compile_definitions(${name} PRIVATE ORVANE_BUILDING)
    target_precompile_headers(${name} REUSE_FROM precompiled)
    set(ROOMS ${ROOMS} ${name} PARENT_SCOPE)
endfunction()
