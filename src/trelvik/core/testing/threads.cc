#include "trelvik/core/testing/threads.h"

#include <unistd.h>

#include <chrono>
#include <fstream>
#include <string>
#include <vector>

namespace Common::Testing {
namespace {

bool IsAsleepOrGone(pid_t kernel_id) {
  std::ifstream file("/proc/self/task/" + std::to_string(kernel_id) + "/stat");
  std::string status;
  std::getline(file, status);
  return status.empty() || status.find(") S ") != std::string::npos;
}

}  // namespace

void RunOnThreads(int count, const std::function<void(int index)>& body) {
  std::vector<std::jthread> threads;
  for (int index = 0; index < count; ++index) threads.emplace_back(body, index);
}

void AwaitAsleep(const std::atomic<pid_t>& kernel_id) {
  // Several times in a row: a page fault or the allocator may put it to sleep for a moment, too.
  for (int asleep = 0; asleep < 5;) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    asleep = kernel_id != 0 && IsAsleepOrGone(kernel_id) ? asleep + 1 : 0;
  }
}

BackgroundCall::BackgroundCall(std::function<void()> call)
    : thread_([this, call = std::move(call)] {
        kernel_id_ = gettid();
        call();
        returned_ = true;
      }) {
  AwaitAsleep(kernel_id_);
}

}  // namespace Common::Testing
