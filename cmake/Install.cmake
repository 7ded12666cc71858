# cmake --install build/release --prefix DIRECTORY

# The programs and the library look for their settings in bin/, and the library finds it beside its own folder.
set(CMAKE_INSTALL_LIBDIR lib CACHE PATH "Directory of libraries")
include(GNUInstallDirs)

install(TARGETS zelld zellctl ZellC)
install(FILES include/ZellC.h src/data/ZellRecords.h TYPE INCLUDE)
configure_file(src/client/ZellC.pc.in ${CMAKE_BINARY_DIR}/ZellC.pc @ONLY)
install(FILES ${CMAKE_BINARY_DIR}/ZellC.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
