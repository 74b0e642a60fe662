# Tells src/phone/BuildInfo.cpp which revision this is.
execute_process(COMMAND git rev-parse --short=10 HEAD WORKING_DIRECTORY ${PROJECT_SOURCE_DIR}
    OUTPUT_VARIABLE commit OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
execute_process(COMMAND git status --porcelain WORKING_DIRECTORY ${PROJECT_SOURCE_DIR}
    OUTPUT_VARIABLE changes ERROR_QUIET)
if(NOT commit)
    set(commit 0000000000)
endif()
if(changes)
    set(tree unclean)
else()
    set(tree clean)
endif()
set(definitions
    ORVANE_VERSION=\"${PROJECT_VERSION}\"
    ORVANE_PROCESSOR=\"${CMAKE_SYSTEM_PROCESSOR}\"
    ORVANE_COMMIT=\"${commit}\"
    ORVANE_TREE=\"${tree}\")
set_source_files_properties(${PROJECT_SOURCE_DIR}/src/phone/BuildInfo.cpp
    PROPERTIES COMPILE_DEFINITIONS "${definitions}")
