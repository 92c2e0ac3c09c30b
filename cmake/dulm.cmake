# How this code base is built: one library a folder, sources and tests found by pattern.
#
#   dulm_library(USES platform SQLite::SQLite3)     in foundation/CMakeLists.txt makes
#
#     foundation             every *.cc below the folder, but for subfolders with a CMakeLists.txt of their own
#     foundation_testing     what lies in testing/ folders: fakes and fixtures for other folders' tests
#     foundation_test        every *_test.cc, run by ctest; with TEST_SHARDS 4, in four parts side by side
#     foundation_benchmark   every *_benchmark.cc; built by name, or by the target "benchmarks"
#     foundation_x_fuzz      x_fuzz.cc: a fuzzer in the fuzz build; elsewhere a short run over random inputs, by ctest
#
#   dulm_program(dulm USES foundation)              makes a program of every *.cc in the folder
#   dulm_tools(USES foundation)                     makes a program of each *.cc in the folder
#
# What lies in resources/ folders is joined into one folder beside the programs, where NSBundle finds it; tables of texts
# (*.strings) of the same name are put one behind the other.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_CXX_SCAN_FOR_MODULES OFF)

find_package(Threads REQUIRED)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)
find_package(ICU REQUIRED COMPONENTS uc i18n data)
find_package(OpenSSL REQUIRED)
find_package(SQLite3 REQUIRED)
find_package(ZLIB REQUIRED)
find_package(LibLZMA REQUIRED)
find_package(CURL REQUIRED)
find_package(PkgConfig REQUIRED)
enable_testing()
add_custom_target(benchmarks)
set(test_seconds 900)  # for each test program, on a busy machine, under a checker
set(DULM_GENERATED ${CMAKE_BINARY_DIR}/generated CACHE PATH "Where generated sources lie")

add_compile_options(-Wall -Wextra -Wno-missing-field-initializers)
add_compile_options($<$<CXX_COMPILER_ID:GNU>:--param=ggc-min-heapsize=1000000>)  # a tenth of its time went into collecting garbage
add_compile_options(-ffile-prefix-map=${CMAKE_SOURCE_DIR}/=)  # cached objects would name another checkout's files
include_directories(${CMAKE_SOURCE_DIR})

# A compiler that we haven't met may warn of anything: that must stop nobody from trying the program.
if(NOT DEFINED CMAKE_COMPILE_WARNING_AS_ERROR)
    if(DEFINED ENV{CI} OR "${CMAKE_CXX_COMPILER_ID} ${CMAKE_CXX_COMPILER_VERSION}" MATCHES "^(GNU 12|Clang 14)\\.")
        set(CMAKE_COMPILE_WARNING_AS_ERROR ON)
    endif()
endif()

set(DULM_SANITIZE "" CACHE STRING "What the compiler checks at run time: address,undefined or thread")
option(DULM_BATCHES "Compile several files at a time" ON)
option(DULM_FUZZ "Build the fuzzers as fuzzers (clang only)" OFF)
if(DULM_SANITIZE)
    add_compile_options(-fsanitize=${DULM_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
    add_compile_options($<$<CXX_COMPILER_ID:GNU>:-Wno-maybe-uninitialized>)  # the checks' own code confuses it
    add_compile_definitions(_GLIBCXX_ASSERTIONS)
    add_link_options(-fsanitize=${DULM_SANITIZE})
endif()
if(DULM_FUZZ)
    add_compile_options(-fsanitize=fuzzer-no-link)
endif()

find_program(MOLD mold)
if(MOLD)
    add_link_options(-fuse-ld=mold)
endif()

find_program(CCACHE ccache)
if(CCACHE)
    set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_SOURCE_DIR}/cmake/cached.sh ${CMAKE_SOURCE_DIR})
    if(CMAKE_CXX_COMPILER_ID STREQUAL Clang)
        add_compile_options("SHELL:-Xclang -fno-pch-timestamp")
    endif()
endif()

# One precompiled header for everybody: the standard library and the platform's base.
file(WRITE ${CMAKE_BINARY_DIR}/precompiled.cc "")
add_library(precompiled OBJECT ${CMAKE_BINARY_DIR}/precompiled.cc)
target_precompile_headers(precompiled PRIVATE <platform/base/precompiled.h>)

# And one for tests. Their own code isn't optimised: that would take longer than running it.
add_library(precompiled_for_tests OBJECT ${CMAKE_BINARY_DIR}/precompiled.cc)
target_precompile_headers(precompiled_for_tests PRIVATE <platform/base/precompiled.h> <platform/base/testing/printing.h> <gmock/gmock.h>)
target_link_libraries(precompiled_for_tests PRIVATE GTest::gmock GTest::gtest)
target_compile_options(precompiled_for_tests PRIVATE -O0)

file(GLOB folders ${CMAKE_SOURCE_DIR}/*)
list(REMOVE_ITEM folders ${CMAKE_SOURCE_DIR}/build)  # what is made there must not look like a new resource
set(patterns)
foreach(folder ${folders})
    if(IS_DIRECTORY ${folder})
        list(APPEND patterns ${folder}/resources/* ${folder}/*/resources/* ${folder}/*/*/resources/*)
    endif()
endforeach()
file(GLOB_RECURSE resources CONFIGURE_DEPENDS ${patterns})
include(${CMAKE_SOURCE_DIR}/cmake/licences.cmake)
list(APPEND resources ${licences})

# Pictures drawn in SVG become PNG files for screens of one, two and three pixels a point: icon.svg gives icon.png, icon@2x.png and
# icon@3x.png. A stamp is dated before its step begins, so that whatever is edited during the step is newer.
set(drawings ${resources})
list(FILTER drawings INCLUDE REGEX "\\.svg$")
list(FILTER resources EXCLUDE REGEX "\\.svg$")
set(sources ${resources})
foreach(drawing ${drawings})
    string(REGEX REPLACE "^.*/(resources/.*)\\.svg$" "${CMAKE_BINARY_DIR}/pictures/\\1" picture ${drawing})
    cmake_path(GET picture PARENT_PATH folder)
    file(MAKE_DIRECTORY ${folder})
    add_custom_command(OUTPUT ${picture}.stamp ${picture}.png ${picture}@2x.png ${picture}@3x.png
        COMMAND touch ${picture}.stamp
        COMMAND rsvg-convert --output ${picture}.png ${drawing}
        COMMAND rsvg-convert --zoom 2 --output ${picture}@2x.png ${drawing}
        COMMAND rsvg-convert --zoom 3 --output ${picture}@3x.png ${drawing}
        DEPENDS ${drawing} VERBATIM)
    list(APPEND resources ${picture}.png ${picture}@2x.png ${picture}@3x.png)
    list(APPEND sources ${picture}.stamp)
endforeach()
file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/resources.txt CONTENT "@resources@" @ONLY)
add_custom_command(OUTPUT ${CMAKE_BINARY_DIR}/resources.stamp ${CMAKE_BINARY_DIR}/resources/stamp
    COMMAND touch ${CMAKE_BINARY_DIR}/resources.stamp
    COMMAND ${CMAKE_COMMAND} -D FILES=${CMAKE_BINARY_DIR}/resources.txt -D INTO=${CMAKE_BINARY_DIR}/resources -P ${CMAKE_SOURCE_DIR}/cmake/join_resources.cmake
    COMMAND cp -p ${CMAKE_BINARY_DIR}/resources.stamp ${CMAKE_BINARY_DIR}/resources/stamp  # so that it goes with them
    DEPENDS ${sources} ${CMAKE_BINARY_DIR}/resources.txt ${CMAKE_SOURCE_DIR}/cmake/join_resources.cmake VERBATIM)
add_custom_target(resources DEPENDS ${CMAKE_BINARY_DIR}/resources.stamp)

# Whoever deletes what CMake has written gets it back with the next build.
function(dulm_restore)
    file(GLOB_RECURSE written ${CMAKE_BINARY_DIR}/*_batch_*.cc)
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${written} ${licences} ${DULM_GENERATED}/messages/all_files.cc
        ${CMAKE_BINARY_DIR}/precompiled.cc ${CMAKE_BINARY_DIR}/resources.txt ${CMAKE_BINARY_DIR}/uses.txt)
endfunction()

function(dulm_target name)
    if(name MATCHES "_test$")
        target_precompile_headers(${name} REUSE_FROM precompiled_for_tests)
        target_compile_options(${name} PRIVATE -O0)
    else()
        target_precompile_headers(${name} REUSE_FROM precompiled)
    endif()
    get_target_property(type ${name} TYPE)
    if(type STREQUAL EXECUTABLE)
        add_dependencies(${name} resources)
        if(DULM_SANITIZE)
            target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/cmake/checker_options.cc)
        endif()
    endif()
endfunction()

# All *.cc below this folder, named from here, without those of subfolders that are libraries of their own.
function(dulm_sources result)
    file(GLOB_RECURSE sources RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} CONFIGURE_DEPENDS *.cc)
    file(GLOB_RECURSE inner RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} CONFIGURE_DEPENDS */CMakeLists.txt)
    foreach(folder ${inner})
        cmake_path(GET folder PARENT_PATH folder)
        list(FILTER sources EXCLUDE REGEX "^${folder}/")
    endforeach()
    set(${result} ${sources} PARENT_SCOPE)
endfunction()

# Reading headers takes longer than compiling a short file, so up to about twelve files are compiled as one (six tests, for who writes one
# runs it again and again; four times as many that are generated, for those are light): names that are private to a file must differ within
# a library. A file's batch follows from its name and batches only ever split, so a new file never brings two old ones together. The batches
# name their files from the root, so that the compiler cache serves every checkout.
function(dulm_batches name result)
    list(LENGTH ARGN count)
    if(NOT DULM_BATCHES OR count LESS 2)
        set(${result} ${ARGN} PARENT_SCOPE)
        return()
    endif()
    set(generated ${ARGN})
    list(FILTER generated INCLUDE REGEX "^/")  # ours are named from their folder
    list(LENGTH generated light)
    math(EXPR count "${count} - ${light} * 3 / 4")
    set(most 12)
    if(name MATCHES "_test$")
        set(most 6)
    endif()
    set(batches 1)
    while(count GREATER most)
        math(EXPR batches "${batches} * 2")
        math(EXPR count "(${count} + 1) / 2")
    endwhile()
    set(used)
    foreach(source ${ARGN})
        cmake_path(ABSOLUTE_PATH source)
        string(REPLACE "${DULM_GENERATED}/" "" source ${source})
        string(REPLACE "${CMAKE_SOURCE_DIR}/" "" source ${source})
        string(MD5 digest ${source})
        string(SUBSTRING ${digest} 0 4 digest)
        math(EXPR batch "0x${digest} % ${batches}")
        string(APPEND text_${batch} "#include \"${source}\"\n")
        list(APPEND used ${batch})
    endforeach()
    list(REMOVE_DUPLICATES used)
    set(files)
    foreach(batch ${used})
        set(file ${CMAKE_CURRENT_BINARY_DIR}/${name}_batch_${batch}.cc)
        file(CONFIGURE OUTPUT ${file} CONTENT "@text_${batch}@" @ONLY)
        list(APPEND files ${file})
    endforeach()
    set_source_files_properties(${ARGN} PROPERTIES HEADER_FILE_ONLY ON)
    set_source_files_properties(${files} PROPERTIES COMPILE_OPTIONS $<$<CXX_COMPILER_ID:GNU>:-Wno-subobject-linkage>)  # it takes them for headers
    set(${result} ${files} ${ARGN} PARENT_SCOPE)
endfunction()

function(dulm_library)
    cmake_parse_arguments(PARSE_ARGV 0 arg "" "TEST_SHARDS" "USES;TESTS_USE;GENERATED;GENERATED_IN_BATCHES")
    file(RELATIVE_PATH name ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
    string(REPLACE "/" "_" name ${name})

    dulm_sources(sources)
    set(kinds test benchmark fuzz)
    foreach(kind ${kinds})
        set(${kind}s ${sources})
        list(FILTER ${kind}s INCLUDE REGEX "_${kind}\\.cc$")
        list(FILTER sources EXCLUDE REGEX "_${kind}\\.cc$")
    endforeach()
    set(fakes ${sources})
    list(FILTER fakes INCLUDE REGEX "(^|/)testing/")
    list(FILTER sources EXCLUDE REGEX "(^|/)testing/")

    dulm_batches(${name} sources ${sources} ${arg_GENERATED_IN_BATCHES})
    if(sources OR arg_GENERATED)
        add_library(${name} STATIC ${sources} ${arg_GENERATED})
        target_link_libraries(${name} PUBLIC ${arg_USES} Threads::Threads)
        dulm_target(${name})
    else()
        add_library(${name} INTERFACE)
        target_link_libraries(${name} INTERFACE ${arg_USES})
    endif()
    set(under_test ${name})
    if(fakes)
        dulm_batches(${name}_testing fakes ${fakes})
        add_library(${name}_testing STATIC ${fakes})
        target_link_libraries(${name}_testing PUBLIC ${name} ${arg_TESTS_USE} GTest::gtest)
        if(NOT name STREQUAL platform)
            target_link_libraries(${name}_testing PUBLIC platform_testing)
        endif()
        dulm_target(${name}_testing)
        set(under_test ${name}_testing ${name})
    endif()
    if(NOT name STREQUAL platform)
        list(APPEND under_test platform_testing)  # the worlds
    endif()
    if(tests)
        dulm_batches(${name}_test tests ${tests})
        add_executable(${name}_test ${tests})
        target_link_libraries(${name}_test PRIVATE ${under_test} ${arg_TESTS_USE} GTest::gmock GTest::gtest GTest::gtest_main)
        dulm_target(${name}_test)
        set(shards 1)
        if(arg_TEST_SHARDS)
            set(shards ${arg_TEST_SHARDS})
        endif()
        foreach(shard RANGE 1 ${shards})
            set(part ${name})
            if(shards GREATER 1)
                set(part ${name}_${shard}_of_${shards})
            endif()
            math(EXPR index "${shard} - 1")
            add_test(NAME ${part} COMMAND ${name}_test --gtest_brief=1 WORKING_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR})
            set_tests_properties(${part} PROPERTIES
                ENVIRONMENT "GTEST_TOTAL_SHARDS=${shards};GTEST_SHARD_INDEX=${index}"
                TIMEOUT ${test_seconds}
                PROCESSOR_AFFINITY ON)  # simulated threads hand over faster on one core
        endforeach()
    endif()
    if(benchmarks)
        add_executable(${name}_benchmark EXCLUDE_FROM_ALL ${benchmarks})
        add_dependencies(benchmarks ${name}_benchmark)
        target_link_libraries(${name}_benchmark PRIVATE ${under_test} ${arg_TESTS_USE} benchmark::benchmark benchmark::benchmark_main)
        dulm_target(${name}_benchmark)
    endif()
    foreach(fuzz ${fuzzs})
        cmake_path(GET fuzz STEM stem)
        if(DULM_FUZZ)
            add_executable(${name}_${stem} ${fuzz})
            target_link_options(${name}_${stem} PRIVATE -fsanitize=fuzzer)
        else()
            add_executable(${name}_${stem} ${fuzz} ${CMAKE_SOURCE_DIR}/cmake/fuzz_main.cc)
            add_test(NAME ${name}_${stem} COMMAND ${name}_${stem})
            set_tests_properties(${name}_${stem} PROPERTIES TIMEOUT ${test_seconds})
        endif()
        target_link_libraries(${name}_${stem} PRIVATE ${under_test} ${arg_TESTS_USE})
        dulm_target(${name}_${stem})
    endforeach()
endfunction()

function(dulm_program name)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "USES")
    dulm_sources(sources)
    dulm_batches(${name} sources ${sources})
    add_executable(${name} ${sources})
    target_link_libraries(${name} PRIVATE ${arg_USES})
    dulm_target(${name})
endfunction()

function(dulm_tools)
    cmake_parse_arguments(PARSE_ARGV 0 arg "" "" "USES")
    file(GLOB tools CONFIGURE_DEPENDS *.cc)
    foreach(tool ${tools})
        cmake_path(GET tool STEM name)
        string(REPLACE "_" "-" name ${name})
        add_executable(${name} ${tool})
        target_link_libraries(${name} PRIVATE ${arg_USES})
        dulm_target(${name})
    endforeach()
endfunction()
