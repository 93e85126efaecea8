// The process-wide browser, as the sockets use it.

#include <gmock/gmock.h>

#include <cstdlib>
#include <iostream>
#include <memory>

#include "trelvik/network/smb/browser_impl.h"
#include "trelvik/network/smb/testing/fake_helper.h"
#include "trelvik/network/sockets/address.h"

namespace LinuxEx {
namespace {

using TestSupport::FakeHelper;
using TestSupport::Lines;

// One letter too long for DNS, so that the resolver fails without asking any server.
std::string UnknownToDns(char letter) { return std::string(64, letter); }

// Runs `check` in a fresh process, whose browser has the fake helper. Its failures do not reach the
// test's output, so they are written to standard error.
void InFreshProcess(void (*check)(FakeHelper&), void (*check_after_exit)(FakeHelper&) = nullptr) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto run = [=] {
    static auto helper = std::make_unique<FakeHelper>();
    static const auto last_check = check_after_exit;
    // Registered before the browser's handler, so it runs after that.
    std::atexit([] {
      if (last_check != nullptr) last_check(*helper);
      helper.reset();
      const auto& result = *testing::UnitTest::GetInstance()->current_test_info()->result();
      for (int part = 0; part < result.total_part_count(); ++part) {
        std::cerr << result.GetTestPartResult(part);
      }
      std::_Exit(result.Failed() ? EXIT_FAILURE : EXIT_SUCCESS);
    });
    ThisMachine() = helper->Machine();
    check(*helper);
    std::exit(EXIT_FAILURE);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(EXIT_SUCCESS), "");
}

TEST(NetbiosFallback, GivesOneAddressForANameThatDnsDoesNotKnow) {
  InFreshProcess([](FakeHelper& helper) {
    helper.Answer("resolve *", "127.0.0.9 pc wg -\n");
    EXPECT_EQ(ResolveAddress("127.0.0.1", 443).size(), 1u);
    EXPECT_TRUE(ResolveAddress(UnknownToDns('a'), 443, {}, NameFallback::None).empty());
    EXPECT_EQ(GetIpByName(UnknownToDns('a')), std::nullopt);
    EXPECT_EQ(helper.TakeCalls(), Lines{});

    const auto addresses = ResolveAddress(UnknownToDns('a'), 443);
    ASSERT_EQ(addresses.size(), 1u);
    EXPECT_EQ(addresses[0].ToString(), "127.0.0.9");
    EXPECT_EQ(addresses[0].GetPort(), 443);
  });
}

TEST(NetbiosFallback, GivesNothingForAnAnswerThatIsNoAddress) {
  InFreshProcess([](FakeHelper& helper) {
    helper.Answer("resolve A*", "255.255.255.255 a wg -\n");
    helper.Answer("resolve B*", "nonsense b wg -\n");
    helper.Answer("status C*", "", 5);
    for (const char letter : {'a', 'b', 'c', 'd'}) {
      EXPECT_TRUE(ResolveAddress(UnknownToDns(letter), 443).empty()) << letter;
    }
  });
}

TEST(ProcessWideSmbBrowser, UnmountsAtExit) {
  InFreshProcess(
      [](FakeHelper& helper) {
        helper.Answer("*", "127.0.0.9 pc wg -\n");
        SambaBrowser& browser = SambaBrowserImpl::Instance();
        Common::Error error;
        Common::String path;
        browser.MountShare(browser.ResolveHost(u"pc", error, nullptr, nullptr), u"docs", path);
        EXPECT_EQ(helper.MountPoints().size(), 1u);
        helper.TakeCalls();
      },
      [](FakeHelper& helper) {
        EXPECT_THAT(helper.TakeCalls(), testing::ElementsAre(testing::StartsWith("umount ")));
        EXPECT_EQ(helper.MountPoints(), Lines{});
      });
}

}  // namespace
}  // namespace LinuxEx
