# How everything is compiled: one set of flags for each build type.

if(NOT CMAKE_BUILD_TYPE)
    set(CMAKE_BUILD_TYPE Release CACHE STRING "" FORCE)
endif()

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

# Everything lies in one folder, as it does when installed: libraries are found
# beside the program.
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_INSTALL_RPATH $ORIGIN)
# Else the path in the build folder is padded to "$ORIGIN:", and the empty part is whatever folder is the current one.
set(CMAKE_BUILD_WITH_INSTALL_RPATH ON)

# A library's users are linked again when their own code or its headers change, not with each change of its own.
set(CMAKE_LINK_DEPENDS_NO_SHARED ON)

find_program(CCACHE ccache)
if(CCACHE)
    # The base folder makes hits possible between work trees.
    set(launcher env CCACHE_INODECACHE=1 CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
        CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime ${CCACHE})
    set(CMAKE_C_COMPILER_LAUNCHER ${launcher})
    set(CMAKE_CXX_COMPILER_LAUNCHER ${launcher})
endif()

# The same book gives the same numbers everywhere: no contracted and no "fast"
# mathematics. Records lie in the address region and are seen through several
# types, hence no strict aliasing.
add_compile_options(-Wall -Wextra -ffp-contract=off -fno-strict-aliasing)

set(CMAKE_CXX_FLAGS_RELEASE "-O2 -g1")
set(CMAKE_C_FLAGS_RELEASE "-O2 -g1")
set(sanitized "-O1 -g1 -fsanitize=address,undefined -fno-sanitize-recover=undefined -fno-omit-frame-pointer -Werror")
set(CMAKE_CXX_FLAGS_CHECK "${sanitized}")
set(CMAKE_C_FLAGS_CHECK "${sanitized}")
set(CMAKE_CXX_FLAGS_FUZZ "-O1 -g1 -fsanitize=fuzzer-no-link,address -fno-omit-frame-pointer -Wno-unknown-warning-option")
set(CMAKE_C_FLAGS_FUZZ "${CMAKE_CXX_FLAGS_FUZZ}")

if(CMAKE_BUILD_TYPE STREQUAL Release)
    set(CMAKE_CXX_VISIBILITY_PRESET hidden)
    set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
endif()

find_program(LLD ld.lld)
if(LLD)
    add_link_options(-fuse-ld=lld)
endif()
add_link_options(-Wl,--no-as-needed)

# Most of the time that a file takes to compile goes into the standard library's headers. More may follow the target.
function(use_standard_header target)
    if(CMAKE_BUILD_TYPE STREQUAL Fuzz)
        return()
    endif()
    target_precompile_headers(${target} PRIVATE <algorithm> <array> <functional> <map> <memory> <optional> <span>
        <string> <string_view> <unordered_map> <utility> <vector> ${ARGN})
endfunction()
