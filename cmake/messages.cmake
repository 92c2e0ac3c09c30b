# Message definitions. `dulm_messages(USES messages_link)` in messages/speech/CMakeLists.txt makes the library messages_speech
# of every *.proto of the folder and of hand-written sources beside them, if there are any. USES names the families whose files
# are imported there. docs/messages.md tells more.

file(GLOB_RECURSE all_definitions CONFIGURE_DEPENDS messages/*.proto)  # any of which another may import

function(dulm_messages)
    cmake_parse_arguments(PARSE_ARGV 0 arg "" "" "USES;TESTS_USE")
    file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
    string(REPLACE "/" "_" name ${folder})
    file(GLOB definitions RELATIVE ${CMAKE_SOURCE_DIR} CONFIGURE_DEPENDS *.proto)

    set(list ${DULM_GENERATED}/${name}_files.cc)
    set(outputs ${list})
    list(TRANSFORM definitions PREPEND ${CMAKE_SOURCE_DIR}/ OUTPUT_VARIABLE definition_files)
    foreach(definition ${definitions})
        list(APPEND outputs ${DULM_GENERATED}/${definition}.cc ${DULM_GENERATED}/${definition}.h)
    endforeach()
    add_custom_command(
        OUTPUT ${outputs}
        COMMAND message-generator ${CMAKE_SOURCE_DIR} ${DULM_GENERATED} ${name} ${definitions}
        DEPENDS message-generator ${definition_files} ${all_definitions}
        WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}
        COMMENT "Messages of ${folder}" VERBATIM)
    set(headers ${outputs})
    list(FILTER headers INCLUDE REGEX "\\.h$")
    list(FILTER outputs INCLUDE REGEX "\\.cc$")
    dulm_library(USES message_runtime ${arg_USES} GENERATED ${headers} GENERATED_IN_BATCHES ${outputs} TESTS_USE ${arg_TESTS_USE})
    target_include_directories(${name} PUBLIC ${DULM_GENERATED})
    set_property(GLOBAL APPEND PROPERTY DULM_MESSAGE_FAMILIES ${name})

    # A program gets the tables of the messages that it uses, not those of their neighbours.
    target_compile_options(${name} PRIVATE -fdata-sections -ffunction-sections)
    target_link_options(${name} INTERFACE -Wl,--gc-sections)
endfunction()
