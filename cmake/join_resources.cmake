# Copies the files listed in FILES below INTO, each under its path within its resources/ folder. Pictures drawn in SVG
# become PNG files for screens of one, two and three pixels a point: icon.svg gives icon.png, icon@2x.png and icon@3x.png.
file(REMOVE_RECURSE ${INTO})
file(MAKE_DIRECTORY ${INTO})
file(STRINGS ${FILES} files)
foreach(file ${files})
    string(REGEX REPLACE "^.*/resources/" "" name ${file})
    if(name MATCHES "\\.svg$")
        cmake_path(REMOVE_EXTENSION name LAST_ONLY OUTPUT_VARIABLE picture)
        cmake_path(GET name PARENT_PATH folder)
        file(MAKE_DIRECTORY ${INTO}/${folder})
        execute_process(  # all three at once
            COMMAND rsvg-convert --output ${INTO}/${picture}.png ${file}
            COMMAND rsvg-convert --zoom 2 --output ${INTO}/${picture}@2x.png ${file}
            COMMAND rsvg-convert --zoom 3 --output ${INTO}/${picture}@3x.png ${file}
            COMMAND_ERROR_IS_FATAL ANY)
        continue()
    endif()
    if(EXISTS ${INTO}/${name})
        if(NOT name MATCHES "\\.strings$")
            message(FATAL_ERROR "Two resources are called ${name}; one of them is ${file}")
        endif()
        file(READ ${file} content)
        file(APPEND ${INTO}/${name} "\n${content}")
    else()
        cmake_path(GET name PARENT_PATH folder)
        file(COPY ${file} DESTINATION ${INTO}/${folder})
    endif()
endforeach()
