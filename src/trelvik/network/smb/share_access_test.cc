#include <thread>

#include "trelvik/file/file_error.h"
#include "trelvik/network/smb/errors.h"
#include "trelvik/network/smb/testing/browser_fixture.h"

namespace LinuxEx {
namespace {

using Common::Error;
using Common::kPosixError;
using Common::String;
using testing::ElementsAre;
using testing::StartsWith;
using TestSupport::Codes;
using TestSupport::CodesOf;
using TestSupport::Lines;

// What the callback answers when it has no more passwords.
constexpr Common::ErrorCode kNoPasswordLeft{99};

class SmbShares : public TestSupport::BrowserFixture {
 protected:
  SmbShares() {
    helper_.Answer("resolve ns1 PC", "127.0.0.2 PC wg -\n");
    helper_.Answer("shares *", "Docs our\\x20files\nmusic \n");
    helper_.Answer("*mount *", "");
    host_ = Resolve(u"pc");
    helper_.TakeCalls();
  }

  Lines List() { return Names(browser_->CreateShareIterator(host_, error_)); }

  // The mount point; empty after a failure.
  std::string Mount(const String& share) {
    String path;
    error_ = browser_->MountShare(host_, share, path);
    return Common::ConvertToUtf8(path);
  }

  // Only "right" opens; the user, asked about `share`, tries `passwords` and then gives up.
  void TryPasswords(const String& share, std::vector<String> passwords) {
    helper_.Answer("[sm]*", "", 5);
    helper_.Answer("* ann - <right", "docs \n");
    browser_->RegisterAskPasswordCallback(
        [this, share, passwords](BaseHolder* host, const String& asked) {
          EXPECT_EQ(asked, share);
          if (tried_ == passwords.size()) return Error(LINE_TAG, kNoPasswordLeft);
          browser_->SetHostCredentials(host, {u"ann", passwords[tried_++]});
          return Error();
        });
  }

  BaseHolder* host_ = nullptr;
  size_t tried_ = 0;
};

TEST_F(SmbShares, AListingCountsFor300SecondsOrUntilTheLoginChanges) {
  auto now = SmbMachine::Clock::now();
  machine_.Now = [&] { return now; };
  EXPECT_EQ(List(), (Lines{"Docs", "music"}));
  EXPECT_EQ(helper_.TakeCalls(), Lines{"shares 127.0.0.2 PC"});
  String description;
  browser_->GetShareDescription(browser_->GetShareHolderByName(host_, u"DOCS"), description);
  EXPECT_EQ(description, u"our files");

  now += std::chrono::seconds(300);
  List();
  EXPECT_EQ(helper_.TakeCalls(), Lines{});

  now += std::chrono::seconds(1);
  helper_.Answer("shares *", "DOCS \nnew \n");
  browser_->SetGlobalCredentials({u"all", u"g"});
  EXPECT_EQ(List(), (Lines{"DOCS", "music", "new"}));
  EXPECT_EQ(helper_.TakeCalls(), Lines{"shares 127.0.0.2 PC all - <g"});

  for (const Lines& calls : {Lines{"shares 127.0.0.2 PC ann - <h"}, Lines{}}) {
    browser_->SetHostCredentials(host_, {u"ann", u"h"});
    List();
    EXPECT_EQ(helper_.TakeCalls(), calls);
  }
}

TEST_F(SmbShares, TwoWrongPasswordsAndTheRightOneAreThreeRuns) {
  browser_->SetHostCredentials(host_, {u"ann", u"bad"});
  TryPasswords(u"", {u"worse", u"right"});
  EXPECT_EQ(List(), Lines{"docs"});
  EXPECT_EQ(List(), Lines{"docs"});
  EXPECT_EQ(helper_.TakeCalls(),
            (Lines{"shares 127.0.0.2 PC ann - <bad", "shares 127.0.0.2 PC ann - <worse",
                   "shares 127.0.0.2 PC ann - <right"}));
}

TEST_F(SmbShares, AFailedListingIsReportedAndNotKept) {
  helper_.Answer("shares *", "half \n", 6);
  EXPECT_EQ(List(), Lines{"(failed)"});
  EXPECT_EQ(CodesOf(error_), (Codes{kFileNotReady, kPosixError}));

  TryPasswords(u"", {u"bad"});
  List();
  EXPECT_EQ(CodesOf(error_), Codes{kNoPasswordLeft});

  browser_->RegisterAskPasswordCallback(nullptr);
  List();
  EXPECT_EQ(CodesOf(error_), Codes{kFileAccessDenied});
}

TEST_F(SmbShares, AShareThatWasMadeUpIsHiddenUntilItIsMounted) {
  BaseHolder* const share = browser_->FindShare(host_, u"docs", error_);
  EXPECT_EQ(List(), Lines{"music"});
  EXPECT_EQ(Names(browser_->CreateIteratorByHolder(share, error_)), (Lines{"Docs", "music"}));

  String planned;
  EXPECT_FALSE(browser_->QueryShareMountPoint(share, planned));
  EXPECT_EQ(helper_.MountPoints(), Lines{});
  helper_.TakeCalls();
  const std::string path = Mount(u"DOCS");
  EXPECT_EQ(path, Common::ConvertToUtf8(planned));
  EXPECT_EQ(helper_.TakeCalls(), Lines{"mount 127.0.0.2 PC Docs " + path});
  EXPECT_EQ(List(), (Lines{"Docs", "music"}));
}

TEST_F(SmbShares, AllUsersOfAShareGetOneMount) {
  const std::string path = Mount(u"docs");
  EXPECT_EQ(Mount(u"DOCS"), path);
  EXPECT_FALSE(browser_->UmountShare(host_, u"docs"));
  EXPECT_EQ(helper_.TakeCalls(), Lines{"mount 127.0.0.2 PC docs " + path});
  EXPECT_EQ(helper_.MountPoints(), Lines{path});

  EXPECT_FALSE(browser_->UmountShare(host_, u"docs"));
  EXPECT_FALSE(browser_->UmountShare(host_, u"docs"));
  EXPECT_EQ(helper_.TakeCalls(), Lines{"umount " + path});
  EXPECT_EQ(helper_.MountPoints(), Lines{});
  EXPECT_EQ(CodesOf(browser_->UmountShare(host_, u"unknown")), Codes{kFileNotFound});
}

TEST_F(SmbShares, AFailedUnmountIsReportedAndTheMountForgotten) {
  Mount(u"docs");
  helper_.Answer("umount *", "", 1);
  EXPECT_EQ(CodesOf(browser_->UmountShare(host_, u"docs")), Codes{kFileNotFound});
  EXPECT_FALSE(browser_->UmountShare(host_, u"docs"));
}

TEST_F(SmbShares, AFailedMountLeavesNeitherRecordNorFolder) {
  helper_.Answer("mount *", "", 6);
  EXPECT_EQ(Mount(u"docs"), "");
  EXPECT_EQ(CodesOf(error_), (Codes{kSmbMountFailed, kFileNotReady, kPosixError}));
  EXPECT_EQ(TestSupport::TextOf(error_), "Could not mount the share 'docs'.");

  TryPasswords(u"docs", {u"bad"});
  Mount(u"docs");
  EXPECT_EQ(CodesOf(error_), (Codes{kSmbMountFailed, kNoPasswordLeft}));
  EXPECT_EQ(helper_.MountPoints(), Lines{});

  machine_.MountPrefix += "missing/";
  Mount(u"docs");
  EXPECT_EQ(CodesOf(error_), (Codes{kSmbMountFailed, kFileCreateError, kPosixError}));
  EXPECT_EQ(browser_->GetShareHolderByName(host_, u"docs"), nullptr);
}

TEST_F(SmbShares, AMountIsRepeatedWithTheNextPassword) {
  TryPasswords(u"docs", {u"right"});
  const std::string path = Mount(u"docs");
  const std::string call = "mount 127.0.0.2 PC docs " + path;
  EXPECT_EQ(helper_.TakeCalls(), (Lines{call, call + " ann - <right"}));
  EXPECT_EQ(helper_.MountPoints(), Lines{path});
}

TEST_F(SmbShares, AnotherThreadMayMountWhileThePasswordIsAskedFor) {
  TryPasswords(u"docs", {});
  String other_path;
  browser_->RegisterAskPasswordCallback([&](BaseHolder* host, const String& share) {
    std::thread([&] {
      browser_->SetHostCredentials(host, {u"ann", u"right"});
      browser_->MountShare(host, share, other_path);
    }).join();
    return Error();
  });
  const std::string path = Mount(u"docs");
  EXPECT_EQ(path, Common::ConvertToUtf8(other_path));
  EXPECT_EQ(helper_.TakeCalls().size(), 2u);
  EXPECT_EQ(helper_.MountPoints(), Lines{path});
}

TEST_F(SmbShares, AMountWhoseHostWentDownIsMadeAnewAtTheNewAddress) {
  const std::string path = Mount(u"docs");
  helper_.TakeCalls();
  helper_.Answer("resolve ns1 PC", "127.0.0.3 PC wg -\n");
  machine_.IsHostDown = [&](const std::string& mount_point) { return mount_point == path; };
  EXPECT_EQ(Mount(u"docs"), path);
  EXPECT_EQ(helper_.TakeCalls(),
            (Lines{"umount " + path, "resolve ns1 PC", "mount 127.0.0.3 PC docs " + path}));
}

TEST_F(SmbShares, TheBrowsersEndLeavesOnlyWhatCannotBeUnmounted) {
  const std::string busy = Mount(u"busy");
  const std::string docs = Mount(u"docs");
  Mount(u"docs");
  browser_->FindShare(host_, u"failed", error_);
  helper_.Answer("mount * failed *", "", 1);
  Mount(u"failed");
  EXPECT_EQ(helper_.MountPoints().size(), 3u);

  helper_.Answer("umount " + busy, "", 1);
  helper_.TakeCalls();
  browser_.reset();
  EXPECT_EQ(helper_.TakeCalls(), (Lines{"umount " + busy, "umount " + docs}));
  EXPECT_EQ(helper_.MountPoints(), Lines{busy});
}

TEST_F(SmbShares, TheBrowsersEndAlsoUnmountsAHostThatFirstDeniedAccess) {
  helper_.Answer("status LOCKED", "", 5);
  helper_.Answer("status LOCKED ann *", "127.0.0.3 LOCKED wg -\n");
  host_ = Resolve(u"locked");
  browser_->SetHostCredentials(host_, {u"ann", u"right"});
  ASSERT_NE(Mount(u"docs"), "");
  helper_.TakeCalls();
  browser_.reset();
  EXPECT_THAT(helper_.TakeCalls(), ElementsAre(StartsWith("umount ")));
}

}  // namespace
}  // namespace LinuxEx
