find_package(GTest REQUIRED)
include(GoogleTest)

# Builds the room in the current folder: a static library from src/, its doors in include/ (each is also compiled on its
# own), one test program from test/, and speed figures from bench/ for the common bench program. A room without sources
# is its doors alone.
#
#   ko_room(NAME [WHOLE] [DEPENDS library...])
#
# The sources of a room see the doors of the libraries that it names, and of those that these name: nothing else. With
# WHOLE, all of the room is in each program that links it, so that rooms below may ask for what it has.
# KO_TEST_LIBRARIES is what the tests of all rooms in a folder link besides.
function(ko_room name)
    cmake_parse_arguments(ARG "WHOLE" "" "DEPENDS" ${ARGN})

    file(GLOB_RECURSE sources CONFIGURE_DEPENDS src/*.cc)
    file(GLOB_RECURSE doors CONFIGURE_DEPENDS include/*.h)
    file(GLOB_RECURSE tests CONFIGURE_DEPENDS test/*.cc)
    file(GLOB_RECURSE benches CONFIGURE_DEPENDS bench/*.cc)

    if(sources)
        set(reach PUBLIC)
        set(kind STATIC)
        if(ARG_WHOLE)
            set(kind OBJECT)
        endif()
        add_library(${name} ${kind} ${sources})
        target_include_directories(${name} PRIVATE src)
    else()
        set(reach INTERFACE)
        add_library(${name} INTERFACE)
    endif()
    target_sources(${name} ${reach} FILE_SET HEADERS BASE_DIRS include FILES ${doors})
    set_target_properties(${name} PROPERTIES VERIFY_INTERFACE_HEADER_SETS ON)
    target_link_libraries(${name} ${reach} ${ARG_DEPENDS})
    set_property(GLOBAL APPEND PROPERTY KO_ROOMS ${name})
    set_property(GLOBAL APPEND PROPERTY KO_BENCH_SOURCES ${benches})

    if(tests)
        add_executable(${name}_test ${tests})
        target_include_directories(${name}_test PRIVATE src ${CMAKE_SOURCE_DIR})
        target_link_libraries(${name}_test PRIVATE ${name} ${KO_TEST_LIBRARIES} GTest::gmock GTest::gtest_main)
        target_compile_options(${name}_test PRIVATE -O0) # with sanitizers, optimising takes most of the build
        gtest_discover_tests(${name}_test DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 120)
    endif()
endfunction()
