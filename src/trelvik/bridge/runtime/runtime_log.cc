#include "trelvik/bridge/runtime/runtime_log.h"

#include <algorithm>
#include <condition_variable>
#include <cstdio>
#include <deque>
#include <mutex>
#include <string>
#include <utility>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "trelvik/core/host/environment.h"
#include "trelvik/core/text/control_characters.h"
#include "trelvik/core/text/numbers.h"
#include "trelvik/core/texts.h"
#include "trelvik/core/threads/thread.h"
#include "trelvik/file/file_error.h"
#include "trelvik/logging/log.h"

namespace {

constexpr size_t kQueueLimit = 0x40000;

int ToEventLevel(int runtime_level) {
  return std::max<int>(Logging::kError - runtime_level, Logging::kDebug);
}

int ChooseRuntimeLevel() {
  uint64_t level = 0;
  if (TextToNumber(level, Common::GetEnvVariable(u"TOLV_TRACE_LEVEL"))) {
    return static_cast<int>(std::min<uint64_t>(level, KIV_LOG_TRACE));
  }
  // The levels above "detail" speak of every request, which would slow a speed test down.
  for (const int candidate : {KIV_LOG_DETAIL, KIV_LOG_INFO, KIV_LOG_WARNING}) {
    if (Logging_CheckLevel(Vornik::kRuntimeLogChannel, ToEventLevel(candidate))) return candidate;
  }
  return KIV_LOG_ERROR;
}

class LogBridge {
 public:
  // Delivers what is left first.
  ~LogBridge() {
    {
      const std::lock_guard lock(mutex_);
      closed_ = true;
    }
    changed_.notify_one();
    thread_.Wait();
  }

  // The libraries quote the gateway as it speaks.
  void Add(int runtime_level, std::string_view text) {
    const std::lock_guard lock(mutex_);
    if (lines_.size() >= kQueueLimit) {
      ++lines_.back().dropped_after;
      return;
    }
    lines_.push_back({ToEventLevel(runtime_level), Common::ReplaceControlCharacters(text, "\t")});
    changed_.notify_one();
  }

  void WriteWaitingLinesToStandardError() {
    const std::lock_guard lock(mutex_);
    for (const Line& line : lines_) std::fprintf(stderr, "%s\n", line.text.c_str());
  }

 private:
  struct Line {
    int level;
    std::string text;
    size_t dropped_after = 0;
  };

  uint32_t Deliver() {
    constexpr Logging::Channel kChannel(Vornik::kRuntimeLogChannel);
    std::unique_lock lock(mutex_);
    for (;;) {
      changed_.wait(lock, [this] { return closed_ || !lines_.empty(); });
      if (lines_.empty()) return 0;
      // The line stays in the queue until it is written, in case the program ends meanwhile.
      const Line line = lines_.front();
      lock.unlock();
      Log(LOG_TAG, line.level, kChannel, "%s", line.text.c_str());
      if (line.dropped_after > 0) {
        Log(LOG_TAG, Logging::kWarning, kChannel, "%zu lines were dropped", line.dropped_after);
      }
      lock.lock();
      lines_.pop_front();
    }
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<Line> lines_;
  bool closed_ = false;
  Common::Thread thread_{[this] { return Deliver(); }};  // last: it runs at once
};

LogBridge* bridge = nullptr;

}  // namespace

void Vornik_InitializeKivLogging() {
  if (bridge != nullptr) {
    throw Common::Error(LINE_TAG, kFileInvalidUsage, TEXT_VORNIK_LOG_BRIDGE_IS_RUNNING);
  }
  bridge = new LogBridge;
  kiv_set_log_handler([](int level, std::string_view line) { bridge->Add(level, line); });
  kiv_set_fatal_handler([] { bridge->WriteWaitingLinesToStandardError(); });
  kiv_set_log_level(ChooseRuntimeLevel());
}

void Vornik_DeinitializeKivLogging() {
  kiv_set_fatal_handler(nullptr);
  kiv_set_log_handler(nullptr);
  delete std::exchange(bridge, nullptr);
  Logging_FlushBuffers();
}
