# precompile(<name> <header>): compiles a header once for all targets that say
# target_precompile_headers(<target> REUSE_FROM <name>). One for each would take seconds and 80 MB.
#
# The header may include what the system provides, and nothing of ours: the checksum by which ccache
# recognises it is its own text.
function(precompile name header)
    file(CONFIGURE OUTPUT ${name}.cpp CONTENT "")
    add_library(${name} OBJECT ${CMAKE_CURRENT_BINARY_DIR}/${name}.cpp)
    target_precompile_headers(${name} PRIVATE ${header})
    configure_file(${header} CMakeFiles/${name}.dir/cmake_pch.hxx.gch.sum COPYONLY)
endfunction()
