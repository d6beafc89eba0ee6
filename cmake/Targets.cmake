# The functions that carry all targets. Programs land in BIN_DIR, their manifests in BIN_DIR/manifests.

set(BIN_DIR ${PROJECT_BINARY_DIR}/bin CACHE PATH "Where programs and tools are put")
option(WITH_TESTS "Build the tests" ON)

find_package(PkgConfig REQUIRED)
if(WITH_TESTS)
    find_package(GTest REQUIRED)
    include(GoogleTest)
    enable_testing()
    # Unit tests find the resources beside themselves, as programs do.
    file(MAKE_DIRECTORY ${PROJECT_BINARY_DIR}/unit ${BIN_DIR}/resources)
    file(CREATE_LINK ${BIN_DIR}/resources ${PROJECT_BINARY_DIR}/unit/resources SYMBOLIC)
endif()

# All programs and plug-ins, without the unit tests.
add_custom_target(programs)

# project_tests(NAME SOURCES a_test.cpp ... LINK ...): the test program NAME_test; its tests carry the label NAME.
# LOADS names further targets that they start or load: some-target's file is SOME_TARGET in the sources.
function(project_tests name)
    cmake_parse_arguments(arg "" "" "SOURCES;LINK;LOADS" ${ARGN})
    if(NOT WITH_TESTS OR NOT arg_SOURCES)
        return()
    endif()
    add_executable(${name}_test ${arg_SOURCES})
    target_link_libraries(${name}_test PRIVATE ${arg_LINK} GTest::gmock GTest::gtest_main)
    set_target_properties(${name}_test PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/unit UNITY_BUILD OFF)
    set(loaded)
    foreach(target IN LISTS arg_LOADS)
        add_dependencies(${name}_test ${target})
        string(MAKE_C_IDENTIFIER ${target} definition)
        string(TOUPPER ${definition} definition)
        target_compile_definitions(${name}_test PRIVATE ${definition}="$<TARGET_FILE:${target}>")
        list(APPEND loaded $<TARGET_FILE:${target}>)
    endforeach()
    gtest_discover_tests(${name}_test TEST_PREFIX ${name}. DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60
                         PROPERTIES LABELS ${name} REQUIRED_FILES "${loaded}")
endfunction()

# project_library(NAME SOURCES ... [LINK own targets] [PACKAGES pkg-config names] [TESTS ...] [TEST_LINK ...]
# [TESTS_LOAD targets])
function(project_library name)
    cmake_parse_arguments(arg "" "" "SOURCES;LINK;PACKAGES;TESTS;TEST_LINK;TESTS_LOAD" ${ARGN})
    add_library(${name} STATIC ${arg_SOURCES})
    target_link_libraries(${name} PUBLIC ${arg_LINK})
    if(arg_PACKAGES)
        pkg_check_modules(${name}_packages REQUIRED QUIET IMPORTED_TARGET GLOBAL ${arg_PACKAGES})
        target_link_libraries(${name} PRIVATE PkgConfig::${name}_packages)
    endif()
    project_tests(${name} SOURCES ${arg_TESTS} LINK ${name} ${arg_TEST_LINK} LOADS ${arg_TESTS_LOAD})
endfunction()

# project_program(NAME [MANIFESTS ...] and what project_library takes): the program NAME from main.cpp and, where
# there are SOURCES, the library NAME_lib with all its other code. With FOR_TESTS the manifests go to
# BIN_DIR/test-manifests, which a device reads only when it is told to.
function(project_program name)
    cmake_parse_arguments(arg "FOR_TESTS" "" "MANIFESTS;SOURCES;LINK;PACKAGES;TESTS;TEST_LINK;TESTS_LOAD" ${ARGN})
    add_executable(${name} main.cpp)
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${BIN_DIR})
    add_dependencies(programs ${name})
    if(arg_SOURCES)
        project_library(${name}_lib SOURCES ${arg_SOURCES} LINK ${arg_LINK} PACKAGES ${arg_PACKAGES}
                        TESTS ${arg_TESTS} TEST_LINK ${arg_TEST_LINK} TESTS_LOAD ${arg_TESTS_LOAD})
        target_link_libraries(${name} PRIVATE ${name}_lib)
    else()
        target_link_libraries(${name} PRIVATE ${arg_LINK})
    endif()

    set(folder ${BIN_DIR}/manifests)
    if(arg_FOR_TESTS)
        set(folder ${BIN_DIR}/test-manifests)
    endif()
    # The launcher trusts only what nobody else may write, whatever the builder's umask is.
    add_custom_command(TARGET ${name} POST_BUILD COMMAND chmod go-w $<TARGET_FILE:${name}>)
    foreach(manifest IN LISTS arg_MANIFESTS)
        configure_file(${manifest} ${folder}/${manifest} COPYONLY NO_SOURCE_PERMISSIONS)
        set_property(GLOBAL APPEND PROPERTY files_beside_programs ${folder}/${manifest})
        file(CHMOD ${folder} PERMISSIONS OWNER_READ OWNER_WRITE OWNER_EXECUTE GROUP_READ GROUP_EXECUTE WORLD_READ WORLD_EXECUTE)
    endforeach()
endfunction()

# Call it after all programs. A device would still start, load and show what is no longer in the project.
function(remove_old_files)
    file(GLOB_RECURSE old ${BIN_DIR}/manifests/* ${BIN_DIR}/test-manifests/* ${BIN_DIR}/resources/*)
    get_property(files GLOBAL PROPERTY files_beside_programs)
    list(REMOVE_ITEM old ${files})
    if(old)
        file(REMOVE ${old})
    endif()
endfunction()

# project_plugin(NAME KIND SOURCES ...): the shared object BIN_DIR/resources/plugins/NAME.KIND. It links none of our
# libraries; what it needs, its host lends it.
function(project_plugin name kind)
    cmake_parse_arguments(arg "" "" "SOURCES" ${ARGN})
    add_library(${name} MODULE ${arg_SOURCES})
    add_dependencies(programs ${name})
    set_target_properties(${name} PROPERTIES POSITION_INDEPENDENT_CODE ON PREFIX "" SUFFIX .${kind}
                          LIBRARY_OUTPUT_DIRECTORY ${BIN_DIR}/resources/plugins)
    add_custom_command(TARGET ${name} POST_BUILD COMMAND chmod go-w $<TARGET_FILE:${name}> $<TARGET_FILE_DIR:${name}>)
    set_property(GLOBAL APPEND PROPERTY files_beside_programs ${BIN_DIR}/resources/plugins/${name}.${kind})
endfunction()

# project_resources(FOLDER DESTINATION): copies all that lies in the folder to BIN_DIR/resources/DESTINATION.
function(project_resources folder destination)
    cmake_path(ABSOLUTE_PATH folder)
    file(GLOB_RECURSE files RELATIVE ${folder} CONFIGURE_DEPENDS ${folder}/*)
    foreach(file IN LISTS files)
        configure_file(${folder}/${file} ${BIN_DIR}/resources/${destination}/${file} COPYONLY NO_SOURCE_PERMISSIONS)
        set_property(GLOBAL APPEND PROPERTY files_beside_programs ${BIN_DIR}/resources/${destination}/${file})
    endforeach()
endfunction()

# project_pagebook(BUNDLE NAME FOLDER [SHOWN_BY test programs]): the folder is the pagebook NAME of a program's bundle.
# scripts/contact-sheet runs those tests, which between them reach all its pages.
function(project_pagebook bundle name folder)
    cmake_parse_arguments(arg "" "" "SHOWN_BY" ${ARGN})
    project_resources(${folder} bundles/${bundle}/${name})
    list(JOIN arg_SHOWN_BY " " tests)
    file(APPEND ${PROJECT_BINARY_DIR}/pagebooks.txt "${bundle} ${name} ${tests}\n")
endfunction()
file(WRITE ${PROJECT_BINARY_DIR}/pagebooks.txt "")

# project_scenario(NAME script.py): Python tests that drive the real programs, which they find in $BIN_DIR.
function(project_scenario name script)
    if(WITH_TESTS)
        add_test(NAME scenario.${name} COMMAND /usr/bin/python3 -B ${CMAKE_CURRENT_SOURCE_DIR}/${script} ${ARGN} -v)
        set_tests_properties(scenario.${name} PROPERTIES LABELS scenario COST 100
                             ENVIRONMENT "BIN_DIR=${BIN_DIR};PYTHONPATH=${PROJECT_SOURCE_DIR}/tests/support")
    endif()
endfunction()
