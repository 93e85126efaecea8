#include "trelvik/bridge/storage/waiting.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "trelvik/core/text/utf8.h"

namespace {

TEST(Waiting, NoFirewallIsBlamedForThisMachinesOwnFailure) {
  for (const auto& [error, blames_firewall] : {std::pair(EMFILE, false), {ECONNREFUSED, true}}) {
    const orvel_trouble trouble{.step = orvel_step::connecting, .connect_errno = error};
    const std::string text =
        Common::ConvertToUtf8(OrvelStorage::ExplainTrouble(trouble, {"host", 1}, {}));
    EXPECT_EQ(text.find("a firewall rejects it") != std::string::npos, blames_firewall) << text;
  }
}

}  // namespace
