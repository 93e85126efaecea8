# The toolchain of the preset "arm64": Debian's cross compiler, the libraries that
# scripts/prepare.sh has unpacked into the build folder, and qemu to run what is built.

set(CMAKE_SYSTEM_NAME Linux)
set(CMAKE_SYSTEM_PROCESSOR aarch64)
set(CMAKE_CXX_COMPILER aarch64-linux-gnu-g++)

cmake_path(SET CMAKE_SYSROOT NORMALIZE ${CMAKE_CURRENT_LIST_DIR}/../build/arm64/sysroot)
set(CMAKE_FIND_ROOT_PATH_MODE_PROGRAM NEVER)
set(CMAKE_FIND_ROOT_PATH_MODE_LIBRARY ONLY)
set(CMAKE_FIND_ROOT_PATH_MODE_INCLUDE ONLY)
set(CMAKE_FIND_ROOT_PATH_MODE_PACKAGE ONLY)
set(ENV{PKG_CONFIG_SYSROOT_DIR} ${CMAKE_SYSROOT})
set(ENV{PKG_CONFIG_LIBDIR} ${CMAKE_SYSROOT}/usr/lib/aarch64-linux-gnu/pkgconfig)

# Through the environment, the prefix also reaches the programs that a test starts.
set(TRELVIK_EMULATOR_ENVIRONMENT QEMU_LD_PREFIX=${CMAKE_SYSROOT})
set(CMAKE_CROSSCOMPILING_EMULATOR env ${TRELVIK_EMULATOR_ENVIRONMENT} qemu-aarch64)
