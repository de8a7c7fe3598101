set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

option(CITY_CHECKS "Catch misuse of the engine (structural changes in loops, stale buffers) at run time" OFF)
set(CITY_SANITIZE "" CACHE STRING "Sanitizers, as in -fsanitize=")

find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_SOURCE_DIR}/tools/compile)
endif()

find_package(Threads REQUIRED)
find_package(fmt REQUIRED)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)
find_package(OpenAL REQUIRED)
find_package(Freetype REQUIRED)
find_package(PkgConfig REQUIRED)
pkg_check_modules(HarfBuzz REQUIRED IMPORTED_TARGET harfbuzz)
# Precompiled headers serve only rooms that are compiled with the same switches, and some packages of HarfBuzz bring one.
set_target_properties(PkgConfig::HarfBuzz PROPERTIES INTERFACE_COMPILE_OPTIONS "")
find_package(SDL2 REQUIRED)
find_package(SQLite3 REQUIRED)
find_package(OpenSSL REQUIRED)
pkg_check_modules(Curl REQUIRED IMPORTED_TARGET libcurl)
pkg_check_modules(Microhttpd REQUIRED IMPORTED_TARGET libmicrohttpd)
pkg_check_modules(ENet REQUIRED IMPORTED_TARGET libenet)
find_package(pugixml REQUIRED)
# CMake's own module finds only the build of Bullet with floats.
find_path(BULLET_INCLUDE_DIR btBulletDynamicsCommon.h PATH_SUFFIXES bullet REQUIRED)
set(BULLET_LIBRARIES BulletDynamics-float64 BulletCollision-float64 LinearMath-float64)
find_package(OpenGL REQUIRED COMPONENTS OpenGL)

add_library(build_options INTERFACE)
target_include_directories(build_options INTERFACE ${CMAKE_SOURCE_DIR})
target_compile_options(build_options INTERFACE
  -Wall -Wextra
  -Wno-maybe-uninitialized  # takes the inside of an empty optional for a value
  -Wno-psabi  # speaks of other versions of the compiler
  -Wno-subobject-linkage  # takes the sources of a folder for headers
  # Records are often built with a few named fields; the rest keep their defaults.
  -Wno-missing-field-initializers
  # One result on every machine: no fused or reordered arithmetic, and NaN compares as it should.
  -ffp-contract=off
  -fno-math-errno
  -march=x86-64-v2
  -fpch-preprocess)
# Newer compilers than that of Debian 12 doubt some sound code.
if(CMAKE_CXX_COMPILER_VERSION VERSION_GREATER_EQUAL 13)
  target_compile_options(build_options INTERFACE
    -Wno-array-bounds -Wno-dangling-reference -Wno-stringop-overflow -Wno-stringop-overread)
endif()
target_compile_definitions(build_options INTERFACE
  GLM_FORCE_XYZW_ONLY GLM_FORCE_EXPLICIT_CTOR
  $<$<BOOL:${CITY_CHECKS}>:CITY_CHECKS=1>)

# The heap of the game, see apps/Heap.cpp. The sanitizers bring their own.
if(NOT CITY_SANITIZE)
  pkg_check_modules(Jemalloc REQUIRED IMPORTED_TARGET jemalloc)
  set(HEAP PkgConfig::Jemalloc)
endif()

if(CITY_SANITIZE)
  target_compile_options(build_options INTERFACE
    -fsanitize=${CITY_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
  target_link_options(build_options INTERFACE -fsanitize=${CITY_SANITIZE})
endif()

foreach(linker mold lld)
  find_program(LINKER_${linker} NAMES ${linker} ld.${linker})
  if(LINKER_${linker})
    target_link_options(build_options INTERFACE -fuse-ld=${linker})
    break()
  endif()
endforeach()
