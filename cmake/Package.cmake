# `cmake --build --preset release --target package` makes build/release/vellumia.deb: all that `cmake --install` puts
# below its prefix, for computers that have neither the sources nor a compiler.

set(CPACK_GENERATOR DEB)
set(CPACK_PACKAGE_NAME vellumia)
set(CPACK_PACKAGE_FILE_NAME vellumia)
set(CPACK_PACKAGE_CONTACT "The makers of Vellumia <vellumia@localhost>")
set(CPACK_PACKAGE_DESCRIPTION_SUMMARY "Reads and makes interactive multimedia books")
set(CPACK_SET_DESTDIR ON)  # the entries in the desktop's menus name the prefix
set(CPACK_INSTALL_PREFIX /usr)
set(CPACK_STRIP_FILES ON)
set(CPACK_DEBIAN_PACKAGE_SECTION education)
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS ON)
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS_PRIVATE_DIRS ${CMAKE_RUNTIME_OUTPUT_DIRECTORY})
set(CPACK_DEBIAN_PACKAGE_DEPENDS "fonts-dejavu-core, fonts-liberation")
set(CPACK_DEBIAN_PACKAGE_RECOMMENDS "cups-client, qt6-wayland")
# Runs whenever a package is made.
set(CPACK_PROJECT_CONFIG_FILE ${CMAKE_SOURCE_DIR}/cmake/PackageVersion.cmake)
include(CPack)
