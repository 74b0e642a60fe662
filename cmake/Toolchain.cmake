# Compiler settings that every target shares.
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

# The build of every day: the quickest to compile with GCC, and several times as fast as Debug when
# it runs. Traces have files and lines; the preset "debug" has the variables too.
set(CMAKE_CXX_FLAGS_DEV "-Og -g1 -D_GLIBCXX_ASSERTIONS")
if(NOT CMAKE_BUILD_TYPE)
    set(CMAKE_BUILD_TYPE Dev CACHE STRING "Dev, Debug, RelWithDebInfo or Release" FORCE)
endif()

option(ORVANE_TESTS "Build the tests, the examples and the benchmarks" ${PROJECT_IS_TOP_LEVEL})
option(ORVANE_WERROR "Treat warnings as errors" OFF)
set(ORVANE_SANITIZE "" CACHE STRING
    "address or thread: build everything with that sanitizer; fuzzer (clang): for fuzz/")

add_compile_options(-Wall -Wextra -Wno-missing-field-initializers)
if(ORVANE_WERROR)
    add_compile_options(-Werror)
endif()
if(ORVANE_SANITIZE STREQUAL "address")
    # Every finding ends the program, but for `vptr`: that check errs when descriptors run out.
    # GCC takes variables that the sanitizer watches for uninitialized ones.
    add_compile_options(-fsanitize=address,undefined -fno-omit-frame-pointer
                        -fno-sanitize-recover=all -fsanitize-recover=vptr -Wno-maybe-uninitialized)
    add_link_options(-fsanitize=address,undefined)
elseif(ORVANE_SANITIZE STREQUAL "thread")
    # Boost.Asio has fences, which this sanitizer does not see; the locks around them it does.
    add_compile_options(-fsanitize=thread $<$<CXX_COMPILER_ID:GNU>:-Wno-tsan>)
    add_link_options(-fsanitize=thread)
elseif(ORVANE_SANITIZE STREQUAL "fuzzer")
    # `vptr` asks for type information that some packages keep to themselves.
    add_compile_options(-fsanitize=fuzzer-no-link,address,undefined -fno-sanitize=vptr
                        -O1 -fno-omit-frame-pointer)
    add_link_options(-fsanitize=address,undefined)
elseif(ORVANE_SANITIZE)
    message(FATAL_ERROR "ORVANE_SANITIZE is \"${ORVANE_SANITIZE}\"; use address, thread or fuzzer")
endif()

# Clones and worktrees share their objects: ccache sees paths relative to the tree. A precompiled
# header differs in every compilation, so ccache goes by the checksum file beside it. It takes what a
# source includes from the compiler itself: asked for beforehand, the answer may be of sources that
# were changed before they were compiled, and the object would be found for texts that it is not of.
find_program(CCACHE ccache)
if(CCACHE AND NOT CMAKE_CXX_COMPILER_LAUNCHER)
    set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_COMMAND} -E env
        CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} CCACHE_ABSSTDERR=1 CCACHE_DEPEND=1 CCACHE_PCH_EXTSUM=1
        CCACHE_SLOPPINESS=pch_defines,time_macros
        ${CCACHE})
    add_compile_options(-fpch-preprocess -ffile-prefix-map=${PROJECT_SOURCE_DIR}=.)
endif()
find_program(MOLD mold)
if(MOLD)
    add_link_options(-fuse-ld=mold)
endif()
