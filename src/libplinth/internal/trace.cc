#include "libplinth/internal/trace.h"

#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <ctime>
#include <new>

#include "platform/file_control.h"
#include "platform/system_thread_id.h"
#include "trelvik/core/host/environment.h"

namespace LinuxEx {
namespace {

constexpr size_t kMaxLineLength = 8192;

enum class Level { kOff, kFailures, kCalls };

class KeepErrno {
 public:
  ~KeepErrno() { errno = saved_; }

 private:
  const int saved_ = errno;
};

Level ReadLevel() {
  const KeepErrno keep;
  const Common::String value = Common::GetEnvVariable(u"PLINTH_LOG");
  if (value.empty()) return Level::kOff;
  return value.front() == u'f' || value.front() == u'F' ? Level::kCalls : Level::kFailures;
}

Level TraceLevel() {
  static const Level level = ReadLevel();
  return level;
}

}  // namespace

bool TracesCalls() { return TraceLevel() == Level::kCalls; }

void Trace(const char* function, const char* format, ...) {
  const KeepErrno keep;
  char text[kMaxLineLength];
  va_list arguments;
  va_start(arguments, format);
  vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  fprintf(stderr, "%llu:[%d:%llu] %s:%s\n", static_cast<unsigned long long>(time(nullptr)),
          getpid(), static_cast<unsigned long long>(Platform::SystemThreadId()), function, text);
}

std::string DescriptorName(int fd) {
  const KeepErrno keep;
  return Platform::DescriptorPath(fd).value_or("(invalid fd)");
}

void TraceCall(const char* function, int fd) {
  if (!TracesCalls()) return;
  Trace(function, "called with fd = %d, name = %s", fd, DescriptorName(fd).c_str());
}

int Fail(const char* function, int line, int fd, int error) noexcept {
  try {
    if (TraceLevel() != Level::kOff) {
      Trace(function, "Line = %d, Error = %d, name = %s", line, error, DescriptorName(fd).c_str());
    }
  } catch (const std::bad_alloc&) {
    // The failure matters more than its line.
  }
  errno = error;
  return -1;
}

}  // namespace LinuxEx
