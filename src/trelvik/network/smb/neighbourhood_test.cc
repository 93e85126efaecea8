#include "trelvik/file/file_error.h"
#include "trelvik/network/smb/errors.h"
#include "trelvik/network/smb/testing/browser_fixture.h"

namespace LinuxEx {
namespace {

using TestSupport::Codes;
using TestSupport::CodesOf;
using TestSupport::Lines;

using SmbNeighbourhood = TestSupport::BrowserFixture;

TEST_F(SmbNeighbourhood, AnUnknownNameIsAskedForInEveryWayEachTime) {
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(Resolve(u"pc"), nullptr);
    EXPECT_EQ(CodesOf(error_), (Codes{kLinexSmbHostError, kFileNotFound}));
    EXPECT_EQ(helper_.TakeCalls(),
              (Lines{"resolve ns1 PC", "resolve ns2 PC", "resolve PC", "status PC"}));
  }
  EXPECT_EQ(Resolve(u""), nullptr);
  EXPECT_EQ(CodesOf(error_), Codes{kFileNotFound});
  EXPECT_EQ(helper_.TakeCalls(), Lines{});
}

TEST_F(SmbNeighbourhood, TheFirstAnswerCountsAndIsKept) {
  helper_.Answer("resolve ns2 BÜRO", "127.0.0.2 büro wg -\nnoise\n127.0.0.3 other wg -\n");
  EXPECT_EQ(browser_->Resolve("büro", error_), "127.0.0.2");
  EXPECT_EQ(helper_.TakeCalls(), (Lines{"resolve ns1 BÜRO", "resolve ns2 BÜRO"}));

  EXPECT_EQ(NameOf(Resolve(u"Büro")), "BÜRO");
  EXPECT_EQ(NameOf(browser_->GetWorkgroupByHost(Resolve(u"other"))), "wg");
  EXPECT_EQ(helper_.TakeCalls(), Lines{});
}

TEST_F(SmbNeighbourhood, WithoutAHelperNoNameServerIsLookedFor) {
  machine_.Helper = VelsmbBin("");
  machine_.QueryDnsInfo = [] {
    ADD_FAILURE();
    return SmbSuppDetails::DnsInfo();
  };
  EXPECT_EQ(browser_->Resolve("pc", error_), std::nullopt);
  EXPECT_EQ(CodesOf(error_), (Codes{kLinexSmbHostError, kFileNotFound}));
  EXPECT_EQ(Names(browser_->CreateWorkgroupIterator(error_)), Lines{});
}

TEST_F(SmbNeighbourhood, AnAliasIsFiledAsAskedAndAddressedAsAnswered) {
  helper_.Answer("status ALIAS", "127.0.0.2 Real wg -\n");
  BaseHolder* const host = Resolve(u"alias");
  EXPECT_EQ(NameOf(host), "ALIAS");
  helper_.TakeCalls();
  browser_->CreateShareIterator(host, error_);
  EXPECT_EQ(helper_.TakeCalls(), Lines{"shares 127.0.0.2 Real"});
}

TEST_F(SmbNeighbourhood, AHostThatDeniesAccessIsKeptUntilItGetsALogin) {
  helper_.Answer("status PC*", "", 5);
  helper_.Answer("status PC ann - <right", "127.0.0.2 PC wg -\n");
  EXPECT_EQ(browser_->Resolve("pc", error_), "");
  EXPECT_EQ(CodesOf(error_), (Codes{kLinexSmbHostError, kFileAccessDenied}));
  helper_.TakeCalls();

  BaseHolder* const host = Resolve(u"pc");
  EXPECT_EQ(CodesOf(error_), Codes{kFileAccessDenied});
  EXPECT_EQ(browser_->CreateIteratorByHolder(host, error_), nullptr);
  EXPECT_EQ(helper_.TakeCalls(), Lines{});

  const Credentials wrong(u"ann", u"wrong");
  EXPECT_EQ(Resolve(u"pc", &wrong), host);
  EXPECT_EQ(CodesOf(error_), (Codes{kLinexSmbHostError, kFileAccessDenied}));

  const Credentials right(u"ann", u"right");
  EXPECT_EQ(Resolve(u"pc", &right), host);
  EXPECT_FALSE(error_);
  EXPECT_EQ(NameOf(browser_->GetWorkgroupByHost(host)), "wg");
  EXPECT_EQ(browser_->Resolve("pc", error_), "127.0.0.2");
  Credentials kept;
  EXPECT_TRUE(browser_->GetHostCredentials(Resolve(u"pc"), kept));
  EXPECT_EQ(kept, right);
}

TEST_F(SmbNeighbourhood, WorkgroupsAndHostListsAreAskedForOnce) {
  helper_.Answer("masters", "127.0.0.2 boss Work M\n127.0.0.3 plain WORK -\n");
  helper_.Answer("masters ns2", "127.0.0.4 boss home M\n", 3);
  helper_.Answer("hosts 127.0.0.2 BOSS", "pc work a desk\nboss work \n");
  for (const Lines& calls :
       {Lines{"masters", "masters ns1", "masters ns2", "hosts 127.0.0.2 BOSS"}, Lines{}}) {
    EXPECT_EQ(Names(browser_->CreateWorkgroupIterator(error_)), (Lines{"home", "Work"}));
    EXPECT_EQ(Names(browser_->CreateHostIterator(browser_->FindWorkgroup(u"work"), error_)),
              (Lines{"BOSS", "PC", "PLAIN"}));
    EXPECT_EQ(helper_.TakeCalls(), calls);
  }

  BaseHolder* const home = browser_->FindWorkgroup(u"HOME");
  EXPECT_EQ(browser_->GetWorkgroupByHost(browser_->ResolveHost(u"boss", error_, home, nullptr)),
            home);
  EXPECT_EQ(Names(browser_->CreateIteratorByHolder(Resolve(u"pc"), error_)),
            (Lines{"PC", "PLAIN"}));
  EXPECT_EQ(Names(browser_->CreateIteratorByHolder(browser_->FindWorkgroup(u"work"), error_)),
            Lines{"Work"});
  EXPECT_EQ(browser_->FindWorkgroup(u"other"), nullptr);
}

TEST_F(SmbNeighbourhood, AListedHostIsResolvedThroughItsMasterOrElseIsNotFound) {
  helper_.Answer("masters", "127.0.0.2 plain wg -\n");
  helper_.Answer("master ns1 wg", "127.0.0.3 boss wg M\n");
  helper_.Answer("hosts *", "pc wg \n");
  BaseHolder* const workgroup = browser_->FindWorkgroup(u"wg");
  helper_.TakeCalls();
  EXPECT_EQ(Names(browser_->CreateHostIterator(workgroup, error_)), (Lines{"BOSS", "PC", "PLAIN"}));
  EXPECT_EQ(helper_.TakeCalls(),
            (Lines{"master wg", "master ns1 wg", "master ns2 wg", "hosts 127.0.0.3 BOSS"}));

  BaseHolder* const host = Resolve(u"pc");
  EXPECT_EQ(browser_->CreateShareIterator(host, error_), nullptr);
  EXPECT_EQ(CodesOf(error_), Codes{kFileNotFound});
  EXPECT_EQ(helper_.TakeCalls(), (Lines{"resolve ns1 PC", "resolve ns2 PC", "resolve PC",
                                        "resolve 127.0.0.3 PC", "status PC"}));

  helper_.Answer("resolve 127.0.0.3 PC", "127.0.0.4 PC wg -\n");
  helper_.Answer("shares 127.0.0.4 PC", "docs \n");
  EXPECT_EQ(Names(browser_->CreateShareIterator(host, error_)), Lines{"docs"});
}

}  // namespace
}  // namespace LinuxEx
