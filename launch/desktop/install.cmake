# Part of `cmake --install`: the entry in the applications menu, and the desktop's lists of what is installed.

set(share $ENV{DESTDIR}${CMAKE_INSTALL_PREFIX}/share)
# With the whole path: a session's PATH need not lead to the prefix.
configure_file(${CMAKE_CURRENT_LIST_DIR}/vellumia.desktop ${share}/applications/vellumia.desktop @ONLY)

# Whoever unpacks a package makes the lists there.
if("$ENV{DESTDIR}" STREQUAL "")
    file(TOUCH ${share}/icons/hicolor)  # else its cache would still hide the new icon
    execute_process(COMMAND update-desktop-database ${share}/applications)
    execute_process(COMMAND update-mime-database ${share}/mime)
endif()
