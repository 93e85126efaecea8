#pragma once

// Lines on standard error for whoever hunts a locking problem. None of this changes errno.

#include <string>

namespace LinuxEx {

// Whether PLINTH_LOG asks for more than failures.
bool TracesCalls();

// Writes one line, headed by the time, the process, the thread and `function`.
[[gnu::format(printf, 2, 3)]] void Trace(const char* function, const char* format, ...);

// The path of a descriptor, for a line.
std::string DescriptorName(int fd);

void TraceCall(const char* function, int fd);

// Traces a failure, sets errno to `error` and returns -1.
int Fail(const char* function, int line, int fd, int error) noexcept;

}  // namespace LinuxEx

#define PLINTH_TRACE_CALL(fd) ::LinuxEx::TraceCall(__func__, fd)
#define PLINTH_FAIL(fd, error) ::LinuxEx::Fail(__func__, __LINE__, fd, error)
