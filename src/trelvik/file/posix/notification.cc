#include "trelvik/file/posix/notification.h"

#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <deque>
#include <mutex>
#include <system_error>
#include <thread>

#include "platform/file_control.h"
#include "trelvik/core/debug/assertion.h"
#include "trelvik/file/posix/posix_dir.h"

namespace {

constexpr std::chrono::milliseconds kRound{1000};
constexpr std::chrono::milliseconds kShortestStep{100};

}  // namespace

// The thread, and the ring of the entries that it looks at in turn.
//
// Neither an entry nor a listener may lose its last reference under the mutex: an entry's
// destructor takes it, and a listener's may destroy directories.
class NotificationEntry::Watcher {
 public:
  // Never destroyed: directory objects may outlive the thread.
  static Watcher& Instance() {
    static auto* const watcher = new Watcher;
    return *watcher;
  }

  bool Start() try {
    const std::lock_guard lock(mutex_);
    if (!thread_.joinable() && !stop_) {
      thread_ = std::thread([this] { NotificationThreadProc(); });
      std::atexit([] { Instance().Stop(); });
    }
    return true;
  } catch (const std::system_error&) {
    return false;
  }

  void Insert(NotificationEntry& entry) {
    const std::lock_guard lock(mutex_);
    if (&entry == asked_ || std::ranges::find(ring_, &entry) != ring_.end()) return;
    ring_.push_back(&entry);
    if (ring_.size() == 1) wake_.notify_one();
  }

  void Remove(NotificationEntry& entry) {
    const std::lock_guard lock(mutex_);
    std::erase(ring_, &entry);
    if (&entry == asked_) asked_ = nullptr;
  }

  // Returns the listener that the entry had.
  std::shared_ptr<i_dir::notification> Exchange(NotificationEntry& entry,
                                                std::shared_ptr<i_dir::notification> listener) {
    const std::lock_guard lock(mutex_);
    return std::exchange(entry.listener_, std::move(listener));
  }

 private:
  void NotificationThreadProc() {
    std::unique_lock lock(mutex_);
    while (!stop_) {
      if (ring_.empty()) {
        wake_.wait(lock);
        continue;
      }
      LookAtNext(lock);
      if (stop_ || ring_.empty()) continue;
      wake_.wait_for(lock, std::max(kRound / std::ssize(ring_), kShortestStep));
    }
  }

  void LookAtNext(std::unique_lock<std::mutex>& lock) {
    NotificationEntry* const entry = ring_.front();
    ring_.pop_front();
    Time time;
    if (!Ask(*entry, time, lock)) return;
    if (!entry->HasChanged(time)) return ring_.push_back(entry);

    std::shared_ptr<NotificationEntry> shared = entry->weak_from_this().lock();
    if (!shared) return;  // Its destructor is waiting for the mutex.
    std::shared_ptr<i_dir::notification> listener = entry->listener_;
    lock.unlock();
    Report(std::move(shared), std::move(listener));
    lock.lock();
  }

  // Reads the time of the entry's folder, which may take for ever on a dead mount: nobody else
  // waits for it. False when the watch has ended meanwhile, and with it perhaps the entry.
  bool Ask(NotificationEntry& entry, Time& time, std::unique_lock<std::mutex>& lock) {
    const std::string path = entry.path_;
    asked_ = &entry;
    is_asking_ = true;
    lock.unlock();
    time = ModificationTimeOf(path);
    lock.lock();
    is_asking_ = false;
    return std::exchange(asked_, nullptr) && !stop_;
  }

  // Takes the references, so that they end in here.
  static void Report(std::shared_ptr<NotificationEntry> entry,
                     std::shared_ptr<i_dir::notification> listener) {
    posix_dir dir(entry->path_, entry);
    listener->Notify(&dir);
  }

  void Stop() {
    std::unique_lock lock(mutex_);
    const bool still_watching = asked_ || !ring_.empty();
    const bool is_asking = is_asking_;
    stop_ = true;
    std::thread thread = std::move(thread_);
    wake_.notify_one();
    lock.unlock();

    if (still_watching) SAFE_ASSERT_FAILED("NotificationCount == 0");
    if (is_asking || thread.get_id() == std::this_thread::get_id()) {
      thread.detach();  // The answer may never come, or a listener is ending the process.
    } else {
      thread.join();
    }
  }

  std::mutex mutex_;
  std::condition_variable wake_;
  std::deque<NotificationEntry*> ring_;  // the next one to look at first
  NotificationEntry* asked_ = nullptr;   // the one that Ask is about, unless its watch has ended
  bool is_asking_ = false;
  std::thread thread_;
  bool stop_ = false;
};

std::shared_ptr<NotificationEntry> NotificationEntry::Make(std::string path) {
  if (!Watcher::Instance().Start()) return nullptr;
  return std::make_shared<NotificationEntry>(std::move(path));
}

NotificationEntry::~NotificationEntry() { Watcher::Instance().Remove(*this); }

void NotificationEntry::SetListener(i_dir::notification& listener) {
  // The new reference comes first: the old one may be the last to the very same listener.
  listener.AddRef();
  Watcher::Instance().Exchange(*this, {&listener, [](auto* held) { held->Release(); }});
  Resume();
}

void NotificationEntry::Resume() { Watcher::Instance().Insert(*this); }

NotificationEntry::Time NotificationEntry::ModificationTimeOf(const std::string& path) {
  struct stat status;
  if (stat(path.c_str(), &status) != 0) return std::nullopt;
  const timespec modified = Platform::ModificationTime(status);
  return Time({modified.tv_sec, modified.tv_nsec});
}

bool NotificationEntry::HasChanged(const Time& time) {
  const bool differs = std::exchange(last_time_, time) != time;
  return std::exchange(looked_, true) && differs;
}

void posix_dir::EnableNotification(notification* listener) {
  last_error = Common::Success;
  if (!listener) return watch_.reset();
  if (!watch_) watch_ = NotificationEntry::Make(path_);
  if (!watch_) {
    last_error = FileError(LINE_TAG, kFileOpenError);
    return;
  }
  watch_->SetListener(*listener);
}

void posix_dir::ResumeNotification() {
  if (watch_) watch_->Resume();
}
