# precompile(NAME HEADER USES x [y ...] FOR module [module ...]): parses a list of dear headers once for
# all these modules. They must use what the headers need, and at least that.
# "-DPRECOMPILED_HEADERS=OFF" builds without, which finds includes that a file lacks.
function(precompile name header)
    cmake_parse_arguments(P "" "" "USES;FOR" ${ARGN})
    if(PRECOMPILED_HEADERS)
        file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/${name}.cpp CONTENT "")
        add_library(${name} OBJECT ${CMAKE_BINARY_DIR}/${name}.cpp)
        target_link_libraries(${name} PRIVATE ${P_USES})
        target_precompile_headers(${name} PRIVATE ${header})
        foreach(target IN LISTS P_FOR)
            target_precompile_headers(${target} REUSE_FROM ${name})
        endforeach()
    endif()
endfunction()

# module(NAME FOLDERS a [b ...] USES x [y ...])
# A static library of every source in the folders, and the modules and
# libraries that it may use. Headers are included as "folder/file.h".
function(module name)
    cmake_parse_arguments(M "" "" "FOLDERS;USES" ${ARGN})
    set(sources)
    foreach(folder IN LISTS M_FOLDERS)
        file(GLOB found CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/${folder}/*.cpp)
        list(APPEND sources ${found})
    endforeach()
    list(FILTER sources EXCLUDE REGEX "/main\\.cpp$")
    add_library(${name} STATIC ${sources})
    target_include_directories(${name} PUBLIC ${CMAKE_SOURCE_DIR}/src)
    target_link_libraries(${name} PUBLIC ${M_USES})
endfunction()

# module_tests(NAME FOLDER f [g ...] USES x [y ...]): one test program for a folder of
# tests or several, with the common main.cpp unless one has its own.
function(module_tests name)
    cmake_parse_arguments(M "" "" "FOLDER;USES" ${ARGN})
    list(TRANSFORM M_FOLDER REPLACE "(.+)" "${CMAKE_SOURCE_DIR}/tests/\\1/*.cpp")
    file(GLOB sources CONFIGURE_DEPENDS ${M_FOLDER})
    if(NOT sources MATCHES "/main\\.cpp")
        list(APPEND sources ${CMAKE_SOURCE_DIR}/tests/main.cpp)
    endif()
    add_executable(${name} ${sources})
    target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests)
    target_link_libraries(${name} PRIVATE ${M_USES} GTest::gtest Qt6::Widgets)
    if(PRECOMPILED_HEADERS)
        target_precompile_headers(${name} REUSE_FROM widget_headers)
    endif()
    gtest_discover_tests(${name}
        DISCOVERY_MODE PRE_TEST
        TEST_FILTER -Workstation.* # the body of another test's child processes
        PROPERTIES TIMEOUT 120)
endfunction()
