#pragma once

#include <sys/types.h>

#include <cstddef>

namespace Platform {

// Like read(), from the kernel's random generator and without a descriptor; `strong` takes the
// source of /dev/random. Fails where the kernel or a sandbox does not offer the call.
ssize_t ReadRandomBytes(void* buffer, size_t size, bool strong);

}  // namespace Platform
