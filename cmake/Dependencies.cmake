# The libraries we call. The Debian packages that bring them are listed in packages.txt.

find_package(Boost REQUIRED COMPONENTS context)
find_package(CURL REQUIRED)
find_package(ICU REQUIRED COMPONENTS uc)
find_package(OpenSSL 3 REQUIRED)
find_package(Threads REQUIRED)
find_package(ZLIB REQUIRED)

find_package(PkgConfig REQUIRED)
pkg_check_modules(jsoncpp REQUIRED IMPORTED_TARGET jsoncpp)
pkg_check_modules(libisal REQUIRED IMPORTED_TARGET libisal)
pkg_check_modules(liblz4 REQUIRED IMPORTED_TARGET liblz4)
pkg_check_modules(libuv REQUIRED IMPORTED_TARGET libuv)
pkg_check_modules(libzstd REQUIRED IMPORTED_TARGET libzstd)

# Without it there are no tests and no benchmarks, and everything else builds.
find_package(GTest CONFIG QUIET)

find_program(PYTHON python3 HINTS /usr/bin REQUIRED)
