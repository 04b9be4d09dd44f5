# Warnings, sanitizers, the compiler cache and the linker.

add_compile_options(-pthread -Wall -Wextra -Werror -Wnon-virtual-dtor -Wno-missing-field-initializers -Wno-potentially-evaluated-expression)
add_link_options(-fuse-ld=mold)
# Programs find the shared library when they start, so a new one is no reason to link them again.
set(CMAKE_LINK_DEPENDS_NO_SHARED ON)

if(SONVERA_SANITIZE)
    add_compile_options(-fsanitize=${SONVERA_SANITIZE} -fno-omit-frame-pointer)
    add_link_options(-fsanitize=${SONVERA_SANITIZE})
    if(SONVERA_SANITIZE MATCHES thread)
        add_compile_options("SHELL:-include ${CMAKE_SOURCE_DIR}/CMake/ThreadSanitizer.h")
    endif()
    if(SONVERA_SANITIZE MATCHES undefined)
        add_compile_options(-fno-sanitize-recover=undefined)
    endif()
endif()

find_program(CCACHE ccache)
if(CCACHE)
    set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR}
        ${CMAKE_SOURCE_DIR}/CMake/compile)
    # A precompiled header counts by its text, not by when it was made.
    add_compile_options("SHELL:-Xclang -fno-pch-timestamp" -fdebug-prefix-map=${CMAKE_SOURCE_DIR}=.)
endif()
