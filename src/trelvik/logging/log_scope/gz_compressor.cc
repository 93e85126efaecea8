#include "trelvik/logging/log_scope/gz_compressor.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "trelvik/core/threads/per_process.h"
#include "trelvik/logging/backends/file_io.h"
#include "trelvik/logging/events/self_trace.h"
#include "trelvik/logging/host/contain.h"
#include "trelvik/logging/host/threads.h"
#include "trelvik/logging/log_scope/gz_io.h"

namespace Logging {
namespace {

using Platform::UniqueFd;

// 0, or the reason of the failure.
int WriteCompressedCopy(int source, const UniqueFd& copy, const char* name) {
  if (!copy) return errno;
  GzStream stream(FileIo::DupHandle(copy.Get(), name), "wb");
  if (!stream.IsOpen()) return ENOMEM;
  char piece[4096];
  while (const ssize_t count = read(source, piece, sizeof piece)) {
    if (count < 0) return errno;
    const std::string_view text(piece, count);
    errno = EIO;  // zlib sets none for a failure of its own.
    if (stream.Write(text) != text.size()) return errno;
  }
  if (const int failure = stream.Close()) return failure;
  return fsync(copy.Get()) == 0 ? 0 : errno;
}

void Compress(const std::string& source, const std::string& target) {
  const LogPlace place = LogPlace::Find(source);
  const LogPlace copy = LogPlace::Find(target);
  const UniqueFd file = place ? place.Open(O_RDONLY) : UniqueFd();
  if (!file || !copy) return;
  copy.Remove();  // Of a process that was killed.
  const UniqueFd written = copy.MakeLike(file.Get(), O_WRONLY);
  int failure = WriteCompressedCopy(file.Get(), written, target.c_str());
  // The next process to write this set may have rotated it meanwhile.
  if (failure == 0 && !(place.Holds(file.Get()) && copy.Holds(written.Get()))) failure = ENOENT;
  if (failure == 0 && copy.MoveTo(place) != 0) failure = errno;
  if (failure == 0) return;
  copy.Remove();
  PanicMessage("GzCompressor: unable to compress %s. error %i", source.c_str(), failure);
}

}  // namespace

GzCompressor& GzCompressor::Instance() {
  static constinit Common::PerProcess<GzCompressor> instance;
  return instance.Get();
}

void GzCompressor::Schedule(std::string source, std::string target) {
  GzCompressor& self = Instance();
  std::unique_lock lock(self.queue_lock_);
  if (self.stopping_) return;
  self.queue_.push_back({std::move(source), std::move(target)});
  if (self.queue_.size() > 1) return;

  if (self.compressor_.joinable()) self.compressor_.join();
  self.compressor_ = CreateChannelThread([&self] {
    std::unique_lock own_lock(self.queue_lock_);
    self.Drain(own_lock);
  });
  if (!self.compressor_.joinable()) self.Drain(lock);
}

void GzCompressor::Drain(std::unique_lock<std::mutex>& lock) {
  while (!queue_.empty()) {
    const Task& task = queue_.front();
    lock.unlock();
    Contain([&task] { Compress(task.Source, task.Target); });
    lock.lock();
    queue_.pop_front();
    task_done_.notify_all();
  }
}

void GzCompressor::WaitFor(const std::string& source) {
  GzCompressor& self = Instance();
  std::unique_lock lock(self.queue_lock_);
  self.task_done_.wait(lock,
                       [&] { return std::ranges::count(self.queue_, source, &Task::Source) == 0; });
}

void GzCompressor::Shutdown() {
  GzCompressor& self = Instance();
  std::unique_lock lock(self.queue_lock_);
  self.stopping_ = true;
  self.task_done_.wait(lock, [&] { return self.queue_.empty(); });
  if (self.compressor_.joinable()) self.compressor_.join();
}

}  // namespace Logging
