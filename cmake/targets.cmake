# The kinds of target that the folders declare. Each library names what it uses, so a wrong include doesn't link.

# sorvek_library(base SOURCES error.cpp LINK fmt::fmt): a static library, linked as sorvek::base. It is part of the
# program unless it is set APART: for the desktop module alone (whatever needs GTK, X11 or a sound library), or for tests.
function(sorvek_library name)
    cmake_parse_arguments(PARSE_ARGV 1 arg "APART" "" "SOURCES;LINK;LINK_PRIVATE")
    add_library(sorvek_${name} STATIC ${arg_SOURCES})
    add_library(sorvek::${name} ALIAS sorvek_${name})
    target_link_libraries(sorvek_${name} PUBLIC ${arg_LINK} PRIVATE ${arg_LINK_PRIVATE})
    if(NOT arg_APART)
        set_property(GLOBAL APPEND PROPERTY SORVEK_PROGRAM_LIBRARIES sorvek_${name})
    endif()
endfunction()

# sorvek_test(base_tests SOURCES tests/channel_test.cpp LINK sorvek::base): one GoogleTest program, one ctest entry.
# LABEL is "unit" unless the test needs a virtual desktop ("desktop"), or a sound server:
# then it runs INSIDE tests/with_audio. What it NEEDS when it runs is built first.
function(sorvek_test name)
    if(NOT SORVEK_TESTS)
        return()
    endif()
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "LABEL;INSIDE" "SOURCES;LINK;NEEDS")
    if(NOT arg_LABEL)
        set(arg_LABEL unit)
    endif()
    add_executable(${name} ${arg_SOURCES})
    target_link_libraries(${name} PRIVATE ${arg_LINK} GTest::gtest GTest::gmock GTest::gtest_main)
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
    if(arg_NEEDS)
        add_dependencies(${name} ${arg_NEEDS})
    endif()
    add_test(NAME ${name} COMMAND ${arg_INSIDE} $<TARGET_FILE:${name}> WORKING_DIRECTORY ${PROJECT_SOURCE_DIR})
    set_tests_properties(${name} PROPERTIES LABELS ${arg_LABEL} TIMEOUT 1200) # It finds what hangs, also on a busy machine.
endfunction()

# sorvek_module(sound SOURCES pulse_audio.cpp LINK PkgConfig::PULSE): build/sorvek-sound.so, loaded by the program when it
# first needs it. It has to do without the program's libraries.
function(sorvek_module name)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "SOURCES;LINK")
    add_library(${name}_module MODULE ${arg_SOURCES})
    target_link_libraries(${name}_module PRIVATE ${arg_LINK})
    target_link_options(${name}_module PRIVATE LINKER:-z,defs)
    set_target_properties(${name}_module PROPERTIES
        LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}
        PREFIX ""
        OUTPUT_NAME sorvek-${name}
    )
    # Unit tests look for it beside themselves.
    file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
    file(CREATE_LINK ../sorvek-${name}.so ${CMAKE_BINARY_DIR}/tests/sorvek-${name}.so SYMBOLIC)
endfunction()

# sorvek_tool(devcall SOURCES devcall.cpp LINK sorvek::shell): a developer's program in the build folder, never installed.
function(sorvek_tool name)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "SOURCES;LINK")
    add_executable(${name} ${arg_SOURCES})
    target_link_libraries(${name} PRIVATE ${arg_LINK})
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR})
endfunction()

# sorvek_link(${PROJECT_SOURCE_DIR}/resources resources): shows it in the build folder, wherever the project is copied to.
function(sorvek_link path name)
    file(RELATIVE_PATH path ${CMAKE_BINARY_DIR} ${path})
    file(CREATE_LINK ${path} ${CMAKE_BINARY_DIR}/${name} SYMBOLIC)
endfunction()
