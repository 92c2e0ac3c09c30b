# A folder includes only what its CMakeLists.txt uses, directly or through that, and uses nothing on a higher floor of docs/architecture.md.
# Neither compiler nor linker minds, so the build looks itself (arrows.awk).
function(dulm_arrows)
    get_property(folders DIRECTORY PROPERTY SUBDIRECTORIES)
    set(uses "")
    set(files)
    set(tops)
    foreach(path ${CMAKE_SOURCE_DIR} ${folders})
        cmake_path(RELATIVE_PATH path BASE_DIRECTORY ${CMAKE_SOURCE_DIR} OUTPUT_VARIABLE folder)
        get_property(targets DIRECTORY ${path} PROPERTY BUILDSYSTEM_TARGETS)
        foreach(target ${targets})
            get_target_property(handed_on ${target} INTERFACE_LINK_LIBRARIES)
            get_target_property(own ${target} LINK_LIBRARIES)
            string(APPEND uses "${folder} ${target} ${own} ${handed_on}\n")
        endforeach()
        if(folder MATCHES "^([a-z_]+)")
            list(APPEND tops ${CMAKE_MATCH_1})
        endif()
    endforeach()
    list(REMOVE_DUPLICATES tops)
    foreach(top ${tops})
        file(GLOB_RECURSE inside RELATIVE ${CMAKE_SOURCE_DIR} CONFIGURE_DEPENDS ${top}/*.cc ${top}/*.h)
        list(APPEND files ${inside})
    endforeach()
    string(REPLACE ";" " " uses "${uses}")
    string(REGEX REPLACE "::@[^ \n]*" "" uses "${uses}")  # marks of this run of CMake
    file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/uses.txt CONTENT "@uses@" @ONLY)
    add_custom_command(OUTPUT ${CMAKE_BINARY_DIR}/arrows.stamp
        COMMAND touch ${CMAKE_BINARY_DIR}/arrows.stamp
        COMMAND grep -rn --include=*.cc --include=*.h "^#include \"" ${tops} > ${CMAKE_BINARY_DIR}/includes.txt
        COMMAND awk -f cmake/arrows.awk docs/architecture.md ${CMAKE_BINARY_DIR}/uses.txt ${CMAKE_BINARY_DIR}/includes.txt
        DEPENDS ${files} docs/architecture.md cmake/arrows.awk ${CMAKE_BINARY_DIR}/uses.txt
        WORKING_DIRECTORY ${CMAKE_SOURCE_DIR} COMMENT "Which folder includes which" VERBATIM)
    add_custom_target(arrows DEPENDS ${CMAKE_BINARY_DIR}/arrows.stamp)
    add_dependencies(resources arrows)  # which every program waits for
endfunction()
