# Compiles Precompiled.h once for each compiler and set of flags. Where a ccache is in use the result lies beside its
# cache and not in the work tree: it then names no path of the tree, so that all work trees share their hits.

set(folder ${PROJECT_BINARY_DIR})
if(CMAKE_CXX_COMPILER_LAUNCHER MATCHES ccache AND NOT DEFINED ENV{CCACHE_DISABLE})
    execute_process(COMMAND ccache --get-config cache_dir OUTPUT_VARIABLE folder OUTPUT_STRIP_TRAILING_WHITESPACE
                    COMMAND_ERROR_IS_FATAL ANY)
endif()

string(TOUPPER ${CMAKE_BUILD_TYPE} type)
separate_arguments(flags UNIX_COMMAND "${CMAKE_CXX_FLAGS} ${CMAKE_CXX_FLAGS_${type}} -std=c++20 -pthread")
list(APPEND flags -DGTEST_HAS_PTHREAD=1 -x c++-header)
set(source ${CMAKE_CURRENT_LIST_DIR}/Precompiled.h)
execute_process(COMMAND ${CMAKE_CXX_COMPILER} ${flags} -E -dD - INPUT_FILE ${source} OUTPUT_VARIABLE text
                COMMAND_ERROR_IS_FATAL ANY)
string(SHA1 key "${folder} ${flags} ${text}")  # the result names its folder, which may come to lie elsewhere
set(header ${folder}/precompiled/${key}.h)
set(precompiled ${header}.pch)

file(LOCK ${folder}/precompiled DIRECTORY)
if(NOT EXISTS ${precompiled})
    file(COPY_FILE ${source} ${header})
    execute_process(COMMAND ${CMAKE_CXX_COMPILER} ${flags} -fpch-instantiate-templates -Xclang -fno-pch-timestamp
                            ${header} -o ${precompiled}
                    COMMAND_ERROR_IS_FATAL ANY)
endif()
file(LOCK ${folder}/precompiled DIRECTORY RELEASE)

# New packages may bring other headers.
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${source} ${precompiled} /var/lib/dpkg/status)
# It does not fit position-independent code.
add_compile_options(-pthread -DGTEST_HAS_PTHREAD=1
    "$<$<NOT:$<BOOL:$<TARGET_PROPERTY:POSITION_INDEPENDENT_CODE>>>:SHELL:-Xclang -include-pch -Xclang '${precompiled}'>")
