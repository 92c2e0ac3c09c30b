# The model and query classes of web APIs. `dulm_api_classes(generated apis/*.api)` turns each table x.api into x.api.h and x.api.cc,
# and lists them for `dulm_library(… GENERATED ${generated})`. api_client/README.md tells how a table is written.

function(dulm_api_classes result pattern)
    file(GLOB tables RELATIVE ${CMAKE_SOURCE_DIR} CONFIGURE_DEPENDS ${pattern})
    set(outputs)
    foreach(table ${tables})
        add_custom_command(
            OUTPUT ${DULM_GENERATED}/${table}.h ${DULM_GENERATED}/${table}.cc
            COMMAND api-generator ${table} ${DULM_GENERATED}
            DEPENDS api-generator ${CMAKE_SOURCE_DIR}/${table}
            WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}
            COMMENT "API classes of ${table}" VERBATIM)
        list(APPEND outputs ${DULM_GENERATED}/${table}.h ${DULM_GENERATED}/${table}.cc)
    endforeach()
    set(${result} ${outputs} PARENT_SCOPE)
endfunction()
