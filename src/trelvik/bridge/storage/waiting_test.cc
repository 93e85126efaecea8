#include "trelvik/bridge/storage/waiting.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "trelvik/core/text/utf8.h"

namespace {

TEST(Waiting, NoFirewallIsBlamedForThisMachinesOwnFailure) {
  for (const auto& [error, blames_firewall] : {std::pair(EMFILE, false), {ECONNREFUSED, true}}) {
    const orvel_trouble trouble{.step = orvel_step::connecting, .connect_errno = error};
    const std::string text =
        Common::ConvertToUtf8(OrvelStorage::ExplainTrouble(trouble, 1, /*has_proxy=*/false));
    EXPECT_EQ(text.find("Usually a firewall blocks") != std::string::npos, blames_firewall) << text;
  }
}

}  // namespace
