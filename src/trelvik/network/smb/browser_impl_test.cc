#include <thread>

#include "trelvik/core/testing/assertion_watcher.h"
#include "trelvik/core/testing/threads.h"
#include "trelvik/file/file_error.h"
#include "trelvik/network/smb/errors.h"
#include "trelvik/network/smb/testing/browser_fixture.h"

namespace LinuxEx {
namespace {

using Common::Testing::ScopedStackLimit;
using TestSupport::Codes;
using TestSupport::CodesOf;
using TestSupport::Lines;

class SmbBrowser : public TestSupport::BrowserFixture {
 protected:
  SmbBrowser() {
    helper_.Answer("masters", "127.0.0.2 boss work M\n127.0.0.3 plain work -\n");
    helper_.Answer("resolve ns1 PC", "127.0.0.4 PC home -\n");
  }
};

TEST_F(SmbBrowser, RefusesMissingHandlesAndThoseOfAnotherKind) {
  for (BaseHolder* wrong : {static_cast<BaseHolder*>(nullptr), browser_->FindWorkgroup(u"work")}) {
    Common::String text;
    Credentials login(u"ann", u"secret");
    EXPECT_EQ(browser_->CreateShareIterator(wrong, error_), nullptr);
    EXPECT_EQ(CodesOf(error_), Codes{kFileNotFound});
    EXPECT_EQ(browser_->FindShare(wrong, u"docs", error_), nullptr);
    EXPECT_EQ(CodesOf(browser_->MountShare(wrong, u"docs", text)),
              (Codes{kSmbMountFailed, kFileOpenError}));
    EXPECT_EQ(CodesOf(browser_->UmountShare(wrong, u"docs")), Codes{kFileNotFound});
    EXPECT_EQ(CodesOf(browser_->QueryShareMountPoint(wrong, text)), Codes{kFileOpenError});
    EXPECT_FALSE(browser_->SetHostCredentials(wrong, login));
    EXPECT_FALSE(browser_->GetHostCredentials(wrong, login));
    EXPECT_FALSE(browser_->GetHostDescription(wrong, text));
    EXPECT_FALSE(browser_->GetShareDescription(wrong, text));
    EXPECT_EQ(browser_->GetWorkgroupByHost(wrong), nullptr);
  }
  EXPECT_EQ(browser_->CreateHostIterator(Resolve(u"boss"), error_), nullptr);
  EXPECT_EQ(CodesOf(error_), Codes{kFileNotFound});
  EXPECT_EQ(browser_->CreateIteratorByHolder(nullptr, error_), nullptr);
  EXPECT_EQ(CodesOf(error_), Codes{kFileNotFound});
}

TEST_F(SmbBrowser, CredentialsNeedAUserName) {
  Credentials stored;
  EXPECT_FALSE(browser_->GetGlobalCredentials(stored));
  EXPECT_TRUE(browser_->SetGlobalCredentials({u"ann", u""}));
  EXPECT_FALSE(browser_->SetGlobalCredentials({u"", u"secret"}));
  EXPECT_TRUE(browser_->GetGlobalCredentials(stored));
  EXPECT_EQ(stored, Credentials(u"ann", u""));
}

TEST_F(SmbBrowser, TheWorkgroupCallbackMayListTheWorkgroups) {
  std::vector<Lines> seen;
  browser_->RegisterWorkgroupNotificationCallback(
      [&] { seen.push_back(Names(browser_->CreateWorkgroupIterator(error_))); });
  Resolve(u"pc");
  EXPECT_EQ(seen, std::vector<Lines>(2, {"home", "work"}));
}

TEST_F(SmbBrowser, FindsWorkgroupsWhenTheSystemGivesNoThread) {
  const ScopedStackLimit limit(ScopedStackLimit::kNoThreads);
  if (!limit.IsInForce()) GTEST_SKIP();
  Common::Testing::AssertionWatcher assertions;
  EXPECT_EQ(NameOf(browser_->FindWorkgroup(u"work")), "work");
  EXPECT_THAT(assertions.Take(), testing::ElementsAre(testing::HasSubstr("pthread_create")));
}

TEST_F(SmbBrowser, ThreadsShareItsAnswers) {
  helper_.Answer("hosts *", "desk work \n");
  helper_.Answer("shares *", "docs \n");
  const auto browse = [this] {
    Common::Error error;
    EXPECT_EQ(Names(browser_->CreateHostIterator(browser_->FindWorkgroup(u"work"), error)),
              (Lines{"BOSS", "DESK", "PLAIN"}));
    BaseHolder* const host = browser_->ResolveHost(u"pc", error, nullptr, nullptr);
    EXPECT_EQ(Names(browser_->CreateShareIterator(host, error)), Lines{"docs"});
  };
  {
    std::vector<std::jthread> threads;
    for (int index = 0; index < 8; ++index) threads.emplace_back(browse);
  }
  EXPECT_EQ(helper_.TakeCalls(),
            (Lines{"masters", "masters ns1", "masters ns2", "hosts 127.0.0.2 BOSS",
                   "resolve ns1 PC", "shares 127.0.0.4 PC"}));
}

}  // namespace
}  // namespace LinuxEx
