#include "libkiv_io/log.h"

#include <ctime>
#include <mutex>
#include <string>

#include "libkiv_io/format.h"
#include "libkiv_io/per_process.h"

std::atomic<int> __kiv_log_level{KIV_LOG_INFO};

namespace {

// Guards the sink. Recursive, so that a fatal report from inside the handler still comes out.
constinit kiv::PerProcess<std::recursive_mutex> sink_mutex;

struct Sink {
  kiv_log_handler handler;
  std::vector<std::string> versions;
};

// Never destroyed: threads may log while the program exits.
Sink& sink() {
  static Sink& instance = *new Sink;
  return instance;
}

}  // namespace

void kiv_set_log_handler(kiv_log_handler handler) {
  std::lock_guard lock(sink_mutex.get());
  sink().handler.swap(handler);
}

void kiv_log_write(const kiv_context* context, int level, const char* format, ...) {
  const int saved_errno = errno;
  std::string line = KIV_FORMAT_ARGUMENTS(format);
  if (const char* id = kiv_context_id(context); *id) line = id + (": " + line);
  {
    std::lock_guard lock(sink_mutex.get());
    if (sink().handler) sink().handler(level, line);
  }
  errno = saved_errno;
}

void kiv_log_syserror(int level, kiv_sys_result failure, const char* format, ...) {
  if (kiv_log_quiet(level)) return;
  const std::string text = KIV_FORMAT_ARGUMENTS(format);
  kiv_log(level, "%s: %s", text.c_str(), failure.text());
}

std::string kiv_log_format_filename_ts(const std::string& base, const char* extension, int pid,
                                       std::uint64_t time_ms) {
  const auto seconds = static_cast<std::time_t>(time_ms / 1000);
  std::tm utc{};
  gmtime_r(&seconds, &utc);
  char date[32] = "";
  std::strftime(date, sizeof date, "%Y%m%d-%H%M%S", &utc);
  return kiv_format("%s.%s.%03d.%d%s", base.c_str(), date, static_cast<int>(time_ms % 1000), pid,
                    extension);
}

void kiv_log_register_version(std::string version) {
  std::lock_guard lock(sink_mutex.get());
  sink().versions.push_back(std::move(version));
}

std::vector<std::string> kiv_log_get_registered_versions() {
  std::lock_guard lock(sink_mutex.get());
  return sink().versions;
}
