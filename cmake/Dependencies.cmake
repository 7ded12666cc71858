# Every third-party library of the system. scripts/setup installs them.

find_package(Threads REQUIRED)
find_package(fmt REQUIRED)
find_package(spdlog REQUIRED)
find_package(Eigen3 REQUIRED)
find_package(OpenCV 4 REQUIRED COMPONENTS core imgproc calib3d)
find_package(Protobuf REQUIRED)
find_package(ZLIB REQUIRED)
find_package(BZip2 REQUIRED)
find_package(JPEG REQUIRED)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)

# Libraries that bring no CMake package of their own.
function(zell_import_library target header library)
  find_path(${target}_INCLUDE ${header} REQUIRED)
  find_library(${target}_LIBRARY ${library} REQUIRED)
  add_library(${target} INTERFACE IMPORTED GLOBAL)
  target_include_directories(${target} SYSTEM INTERFACE ${${target}_INCLUDE})
  target_link_libraries(${target} INTERFACE ${${target}_LIBRARY})
endfunction()

zell_import_library(apriltag apriltag/apriltag.h apriltag)
zell_import_library(zstd zstd.h zstd)
zell_import_library(cbor cbor.h cbor)
zell_import_library(tensorflowlite_c tensorflow/lite/c/c_api.h tensorflowlite_c)
