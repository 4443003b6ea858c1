# The rows of a block of a resource text, each behind a line end.
function(read_block file block result)
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${file})
    file(READ ${file} text)
    string(REGEX REPLACE "^.*\n${block}\n" "\n" text "${text}")
    string(REGEX REPLACE "\nend\n.*$" "\n" text "${text}")
    set(${result} "${text}" PARENT_SCOPE)
endfunction()

# vellumia_names(<enumeration> <text> <block> [<name> = <number>]...)
#
# Makes "generated/<enumeration>.h", in small letters, from a block of a resource text: an
# enumerator for each row, called by the row's name or, where it has none, by its text.
# Further arguments are enumerators without a row.

function(vellumia_names enumeration file block)
    read_block(${file} ${block} text)
    string(REGEX MATCHALL "\n[0-9]+ \"?[A-Za-z0-9_]+" rows "${text}")

    set(header "// Made from ${file} by cmake/Names.cmake.\n#pragma once\n\n#include <cstdint>\n\n")
    string(APPEND header "enum class ${enumeration} : uint16_t {\n")
    foreach(row ${rows})
        string(REGEX MATCH "([0-9]+) \"?(.)(.*)" row "${row}")
        string(TOUPPER ${CMAKE_MATCH_2} initial)
        string(APPEND header "    ${initial}${CMAKE_MATCH_3} = ${CMAKE_MATCH_1},\n")
    endforeach()
    foreach(enumerator ${ARGN})
        string(APPEND header "    ${enumerator},\n")
    endforeach()
    string(TOLOWER ${enumeration} name)
    file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/generated/${name}.h CONTENT "${header}};\n" @ONLY)
endfunction()

# vellumia_class_words(<text> <result>)
#
# Makes a resource text with the symbol table of the words that base/tables/classes.def gives the classes.

function(vellumia_class_words file result)
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${file})
    file(STRINGS ${file} rows REGEX "^(CLASS|RECORD|WORD)\\(")
    list(TRANSFORM rows REPLACE "^[A-Z]+\\( *([0-9]+), [^\"]*(\"[^\"]*\").*" "\\1 \\2")
    list(JOIN rows "\n" rows)
    set(words ${CMAKE_BINARY_DIR}/generated/class-words.txt)
    file(CONFIGURE OUTPUT ${words} CONTENT "symbols 106\n${rows}\nend\n" @ONLY)
    set(${result} ${words} PARENT_SCOPE)
endfunction()

# vellumia_menu_items(<menus> <names> <block>)
#
# Makes "generated/menuitems.h" from the menus of a resource text: MENUITEM(<command>, <number of its message>) for each
# item that opens no menu. Messages have their numbers in a block of another text.

function(vellumia_menu_items menus names block)
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${menus})
    read_block(${names} ${block} text)
    string(TOLOWER "${text}" text)

    file(STRINGS ${menus} lines REGEX "^ *\"")
    list(REVERSE lines)
    set(items)
    set(below 0)  # where the line below begins
    foreach(line ${lines})
        string(REGEX MATCH "^( *)\"[^\"]*\" ([A-Za-z0-9_]+)" found "${line}")
        set(command ${CMAKE_MATCH_2})
        string(LENGTH "${CMAKE_MATCH_1}" indentation)
        if(indentation GREATER 0 AND NOT below GREATER indentation)
            string(TOLOWER ${command} name)
            if(NOT text MATCHES "\n([0-9]+) \"${name}\"\n")
                message(FATAL_ERROR "${menus}: the item \"${command}\" sends a message that ${names} doesn't name.")
            endif()
            list(APPEND items "MENUITEM(${command}, ${CMAKE_MATCH_1})")
        endif()
        set(below ${indentation})
    endforeach()
    list(REMOVE_DUPLICATES items)
    list(JOIN items "\n" items)
    file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/generated/menuitems.h CONTENT "${items}\n" @ONLY)
endfunction()
