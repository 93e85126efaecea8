#include "trelvik/network/sockets/route_text.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cerrno>

#include "trelvik/core/text/utf8.h"
#include "trelvik/network/sockets/own_failure.h"

namespace {

using testing::HasSubstr;

TEST(RouteText, ThisMachinesOwnFailureIsBlamedOnNobodyElse) {
  const std::pair<int, const char*> cases[] = {
      {EMFILE, "file descriptors"}, {ENFILE, "file descriptors"}, {ENOMEM, "memory"},
      {ENOBUFS, "memory"},          {EACCES, "forbids it"},       {EPERM, "forbids it"},
      {ENETUNREACH, "no route"},    {EAFNOSUPPORT, "no route"},   {EADDRNOTAVAIL, "no address"},
  };
  for (const auto& [error, reason] : cases) {
    const Common::String text = Network::ExplainNoConnection(error, "host:1", {});
    EXPECT_THAT(Common::ConvertToUtf8(text), HasSubstr(reason));
    EXPECT_THAT(Common::ConvertToUtf8(text), HasSubstr("this machine"));
    // As a router's answer it means something else.
    const int far = Network::AsFailureOnTheWay(error);
    EXPECT_THAT(Common::ConvertToUtf8(Network::ExplainNoConnection(far, "host:1", {})),
                HasSubstr("rejected on the way"));
  }
}

}  // namespace
