// Closes a descriptor that is not open, in the way its argument names; 0 if that merely failed.

#include <dlfcn.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <string_view>

#include "trelvik/core/host/checked_close.h"

int main(int /*argc*/, char** argv) {
  const std::string_view how = argv[1];
  FILE* stream = std::fopen("/dev/null", "r");
  const int descriptor = fileno(stream);
  close(descriptor);

  if (how == "unchecked") LinuxEx::DisableErrorsOnCloseCheck();
  // This is the `close` that shared libraries are bound to.
  const auto library_close = reinterpret_cast<int (*)(int)>(dlsym(RTLD_DEFAULT, "close"));
  const int result = how == "fclose"    ? std::fclose(stream)
                     : how == "library" ? library_close(descriptor)
                                        : close(descriptor);
  return result == -1 && errno == EBADF ? 0 : 1;
}
