# What `cmake --install` puts below its prefix:
#   lib/vellumia/       programs, libraries and their settings, which find each other by lying in one folder
#   bin/                links to the programs that people start; `vellumia` is the reader
#   share/vellumia/     the sample book with its clips, and the texts and pictures that it is made from
#   share/doc/vellumia/
#   share/applications/, share/icons/, share/mime/
#                       the entry in the applications menu, and what makes a double click open a book

set(own lib/vellumia)

get_property(linked GLOBAL PROPERTY libraries)
get_property(loaded GLOBAL PROPERTY loaded_libraries)
list(REMOVE_ITEM linked vlload)  # the loader has all of it in itself
install(TARGETS ${linked} ${loaded} vlshellr vlshell loader makebook bookcheck DESTINATION ${own})
foreach(file registry.txt Vellumia.ini vl90run libvl90enu2.so)  # the last two are links, and stay so
    install(FILES ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/${file} DESTINATION ${own})
endforeach()

set(commands vellumia vlload makebook bookinfo)
set(programs vlshellr vlload makebook bookinfo)
foreach(command program IN ZIP_LISTS commands programs)
    set(link ${CMAKE_BINARY_DIR}/generated/commands/${command})
    file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/generated/commands)
    file(CREATE_LINK ../${own}/${program} ${link} SYMBOLIC)
    install(FILES ${link} DESTINATION bin)
endforeach()

file(GLOB sample CONFIGURE_DEPENDS samples/planets/*.*)
foreach(made planets.vlk flight.avi years.wav)
    list(APPEND sample ${CMAKE_BINARY_DIR}/samples/${made})
endforeach()
install(FILES ${sample} DESTINATION share/vellumia)
set(link ${CMAKE_BINARY_DIR}/generated/sample)  # by which the reader finds it
file(CREATE_LINK ../../share/vellumia ${link} SYMBOLIC)
install(FILES ${link} DESTINATION ${own})
install(FILES README.md DESTINATION share/doc/vellumia)
install(DIRECTORY docs DESTINATION share/doc/vellumia)

install(FILES launch/desktop/vellumia.svg DESTINATION share/icons/hicolor/scalable/apps)
install(FILES launch/desktop/vellumia.xml DESTINATION share/mime/packages)
install(CODE "set(generated ${CMAKE_BINARY_DIR}/generated)")
install(SCRIPT launch/desktop/install.cmake)

if(CMAKE_BUILD_TYPE STREQUAL Release)
    add_test(NAME installed COMMAND ${CMAKE_SOURCE_DIR}/tests/samples/installed.sh ${CMAKE_COMMAND} ${CMAKE_BINARY_DIR})
    set_tests_properties(installed PROPERTIES TIMEOUT 300)
endif()

include(cmake/Package.cmake)
