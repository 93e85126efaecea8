// The log of the runtime and of the libraries on it. Any thread may write; writing never switches
// coroutines and leaves errno alone.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "libkiv_io/context.h"
#include "platform/export.h"

inline constexpr int KIV_LOG_ERROR = 0;
inline constexpr int KIV_LOG_WARNING = 1;
inline constexpr int KIV_LOG_INFO = 2;
inline constexpr int KIV_LOG_DETAIL = 4;
inline constexpr int KIV_LOG_DEBUG = 7;
inline constexpr int KIV_LOG_TRACE = 8;

// The highest level that is written; KIV_LOG_INFO at first.
extern TRELVIK_EXPORT std::atomic<int> __kiv_log_level;
inline void kiv_set_log_level(int level) {
  __kiv_log_level.store(level, std::memory_order_relaxed);
}

// True if a line of this level would not be written. Errors always are.
inline bool kiv_log_quiet(int level) {
  return level != KIV_LOG_ERROR && level > __kiv_log_level.load(std::memory_order_relaxed);
}

// Takes one line without its line end. It is called on the thread that logs, one call at a time,
// and must neither wait for the event loop nor throw.
using kiv_log_handler = std::function<void(int level, std::string_view line)>;

// Replaces the handler; when this returns, the old one runs no more. Without one, lines are
// dropped.
TRELVIK_EXPORT void kiv_set_log_handler(kiv_log_handler handler);

// Write a line, printf-style. The arguments are evaluated only if the level is on. A context that
// has an id puts it in front: "cl#1.c#2: text".
#define kiv_ctx_log(context, level, ...) \
  (kiv_log_quiet(level) ? void() : kiv_log_write((context), (level), __VA_ARGS__))
#define kiv_co_log(level, ...) kiv_ctx_log(kiv_co_ctx(), level, __VA_ARGS__)
#define kiv_log(level, ...) kiv_ctx_log(nullptr, level, __VA_ARGS__)
#define kiv_trace(...) kiv_log(KIV_LOG_TRACE, __VA_ARGS__)

// Writes the line with the host's text for the failure behind it: "text: No route to host".
[[gnu::format(printf, 3, 4)]] TRELVIK_EXPORT void kiv_log_syserror(int level,
                                                                   kiv_sys_result failure,
                                                                   const char* format, ...);

// "<base>.<UTC as YYYYmmdd-HHMMSS.mmm>.<pid><extension>", for a time of `get_real_time_ms`.
TRELVIK_EXPORT std::string kiv_log_format_filename_ts(const std::string& base,
                                                      const char* extension, int pid,
                                                      std::uint64_t time_ms);

// The versions of the program and its parts, in the order in which they were told.
TRELVIK_EXPORT void kiv_log_register_version(std::string version);
TRELVIK_EXPORT std::vector<std::string> kiv_log_get_registered_versions();

// What the macros call.
[[gnu::format(printf, 3, 4)]] TRELVIK_EXPORT void kiv_log_write(const kiv_context* context,
                                                                int level, const char* format, ...);
