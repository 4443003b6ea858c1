# The time belongs to the version: of two packages with the same one, apt leaves the older installed.
string(TIMESTAMP now "%Y%m%d%H%M%S" UTC)
set(CPACK_DEBIAN_PACKAGE_VERSION ${CPACK_PACKAGE_VERSION}+${now})
