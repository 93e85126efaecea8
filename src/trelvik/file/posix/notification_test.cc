#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstring>
#include <deque>
#include <functional>
#include <thread>

#include "trelvik/file/testing/local_files.h"

// The folder that lies on a dead mount: while it is set, questions about it are not answered.
static std::atomic<const char*> dead_folder = nullptr;
static std::atomic<bool> somebody_asks = false;

// Takes the place of the C library's.
extern "C" int stat(const char* path, struct stat* status) noexcept {
  for (const char* dead; (dead = dead_folder) && strcmp(dead, path) == 0;) {
    somebody_asks = true;
    usleep(1000);
  }
  return fstatat(AT_FDCWD, path, status, 0);
}

namespace {

using namespace std::chrono_literals;

void LetDie(const std::string& folder) {
  static auto* const names = new std::deque<std::string>;  // the thread outlives the test
  dead_folder = names->emplace_back(folder).c_str();
}

// What a listener has seen; it outlives the listener.
struct Report {
  std::atomic<int> Calls = 0;
  std::atomic<bool> Destroyed = false;
};

class Listener final : public i_dir::notification {
 public:
  Listener(Report& report, std::function<void(i_dir&)> action)
      : report_(report), action_(std::move(action)) {}

  void Notify(i_dir* dir) override {
    if (action_) action_(*dir);
    ++report_.Calls;
  }

 private:
  ~Listener() override { report_.Destroyed = true; }

  Report& report_;
  const std::function<void(i_dir&)> action_;
};

class Notification : public LocalFiles {
 protected:
  // The directory holds the only reference afterwards.
  static Listener* Watch(rio_dir& dir, Report& report, std::function<void(i_dir&)> action = {}) {
    auto* listener = new Listener(report, std::move(action));
    dir.EnableNotification(listener);
    listener->Release();
    return listener;
  }

  // Keeps changing the folder, since the first look at it only learns its time.
  void ChangeUntil(const std::function<bool()>& done) {
    while (!done()) {
      dir_->Create(u"file", lock_mode::whole_file, nullptr);
      dir_->Remove(u"file");
      std::this_thread::sleep_for(20ms);
    }
  }

  static void AwaitEnd(const Report& report) {
    while (!report.Destroyed) std::this_thread::sleep_for(1ms);
  }
};

TEST_F(Notification, ReportsOneChangeUntilItIsResumed) {
  Report once, always, quiet;
  Shell("mkdir quiet");
  auto paused = dir_->OpenDir(u".");
  auto resuming = dir_->OpenDir(u".");
  auto unchanged = dir_->OpenDir(u"quiet");
  const Common::String path = dir_->FullPath();
  Watch(*paused, once, [&](i_dir& dir) { EXPECT_EQ(dir.FullPath(), path); });
  Watch(*unchanged, quiet);
  Watch(*resuming, always, [](i_dir& dir) { dir.ResumeNotification(); });

  ChangeUntil([&] { return always.Calls >= 3; });
  EXPECT_EQ(once.Calls, 1);
  paused->ResumeNotification();
  ChangeUntil([&] { return once.Calls == 2; });
  EXPECT_EQ(quiet.Calls, 0);

  paused->EnableNotification(nullptr);
  resuming.reset();
  unchanged.reset();
  for (const Report* report : {&once, &always, &quiet}) AwaitEnd(*report);
}

TEST_F(Notification, AListenerCanBeSetAgainReplacedAndOutliveItsDirectory) {
  Report first, second;
  auto watched = dir_->OpenDir(u".");
  watched->EnableNotification(Watch(*watched, first));
  EXPECT_FALSE(first.Destroyed);

  std::atomic<bool> called = false, dir_gone = false;
  Watch(*watched, second, [&](i_dir& dir) {
    called = true;
    dir_gone.wait(false);
    dir.ResumeNotification();
  });
  EXPECT_TRUE(first.Destroyed);

  ChangeUntil([&] { return called.load(); });
  watched.reset();
  EXPECT_FALSE(second.Destroyed);
  dir_gone = true;
  dir_gone.notify_all();
  AwaitEnd(second);
  EXPECT_EQ(second.Calls, 1);
}

TEST_F(Notification, TheProcessEndsThoughADirectoryIsStillWatched) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto exit_while_watching = [&] {
    static Report report;
    Watch(*dir_, report);
    dir_->RemoveDir(u".");
    std::exit(0);
  };
  EXPECT_EXIT(exit_while_watching(), testing::ExitedWithCode(0), "NotificationCount == 0");
}

TEST_F(Notification, AFolderThatDoesNotAnswerHoldsUpNeitherTheEndOfAWatchNorTheExit) {
  Report other_report, report;
  Shell("mkdir dead");
  auto other = dir_->OpenDir(u".");
  auto dead = dir_->OpenDir(u"dead");
  Watch(*other, other_report);
  Watch(*dead, report);
  ChangeUntil([&] { return other_report.Calls > 0; });  // by now the thread knows both
  LetDie(temp_ / "dead");
  while (!somebody_asks) std::this_thread::sleep_for(1ms);

  other.reset();
  dead.reset();
  EXPECT_TRUE(other_report.Destroyed && report.Destroyed);
  Shell("touch dead/file");
  dead_folder = nullptr;
  std::this_thread::sleep_for(100ms);
  EXPECT_EQ(report.Calls, 0);

  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto exit_while_asking = [&] {
    alarm(20);
    static Report unheard;
    Watch(*dir_, unheard);
    somebody_asks = false;
    LetDie(temp_.Path());
    while (!somebody_asks) std::this_thread::sleep_for(1ms);
    std::exit(0);
  };
  EXPECT_EXIT(exit_while_asking(), testing::ExitedWithCode(0), "NotificationCount == 0");
}

}  // namespace
