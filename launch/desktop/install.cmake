# Part of `cmake --install`: the entries in the desktop's menus, and its lists of what is installed.

# With the whole path: a session's PATH need not lead to the prefix. Quoted only where it must be, since xdg-open looks for
# a program with the quotes in its name.
set(program ${CMAKE_INSTALL_PREFIX}/bin/vellumia)
if(program MATCHES "[] \t\"'\\><~|&;$*?#()`]")
    set(program "\"${program}\"")
endif()
set(share ${CMAKE_INSTALL_PREFIX}/share)
# The first in the order of their names is what a double click starts.
foreach(entry vellumia.desktop vellumia_secure.desktop)
    set(made ${generated}/${entry})
    configure_file(${CMAKE_CURRENT_LIST_DIR}/${entry} ${made} @ONLY)
    file(INSTALL ${made} DESTINATION ${share}/applications)  # ... and its name goes into install_manifest.txt
endforeach()

# Whoever unpacks a package makes the lists there.
if("$ENV{DESTDIR}" STREQUAL "")
    file(TOUCH ${share}/icons/hicolor)  # else its cache would still hide the new icon
    execute_process(COMMAND update-desktop-database ${share}/applications)
    execute_process(COMMAND update-mime-database ${share}/mime)
endif()
