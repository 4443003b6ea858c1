# vellumia_names(<enumeration> <text> <block> [<name> = <number>]...)
#
# Makes "generated/<enumeration>.h", in small letters, from a block of a resource text: an
# enumerator for each row, called by the row's name or, where it has none, by its text.
# Further arguments are enumerators without a row.

function(vellumia_names enumeration file block)
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${file})
    file(READ ${file} text)
    string(FIND "${text}" "\n${block}\n" start)
    string(SUBSTRING "${text}" ${start} -1 text)
    string(FIND "${text}" "\nend\n" end)
    string(SUBSTRING "${text}" 0 ${end} text)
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
