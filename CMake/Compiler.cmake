# Warnings, sanitizers, the compiler cache and the linker.

add_compile_options(-pthread -Wall -Wextra -Werror -Wnon-virtual-dtor -Wno-missing-field-initializers -Wno-potentially-evaluated-expression)
add_link_options(-fuse-ld=mold)

if(SONVERA_SANITIZE)
    add_compile_options(-fsanitize=${SONVERA_SANITIZE} -fno-omit-frame-pointer)
    add_link_options(-fsanitize=${SONVERA_SANITIZE})
    if(SONVERA_SANITIZE MATCHES undefined)
        add_compile_options(-fno-sanitize-recover=undefined)
    endif()
endif()

# Work trees of one repository share the cache: paths are kept relative to the tree,XX
# counts by its text.
find_program(CCACHE ccache)
if(CCACHE)
    set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_COMMAND} -E env
        CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
        CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime ${CCACHE})
    # A precompiled header counts by its text, not by when it was made.
    add_compile_options("SHELL:-Xclang -fno-pch-timestamp")
    if(SONVERA_SANITIZE OR CMAKE_BUILD_TYPE STREQUAL "Debug")
        add_compile_options(-fdebug-prefix-map=${CMAKE_SOURCE_DIR}=.)
    endif()
endif()
