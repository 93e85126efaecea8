#include "trelvik/tool/checks/reachability.h"

#include <gtest/gtest.h>

#include "trelvik/network/testing/listener.h"

namespace {

// As the login has asked it directly, a tunnel to it would test something else, and fail.
TEST(Reachability, NoProxyIsAskedForTheRestApiOnThisMachine) {
  TestSupport::Listener service;
  service.Listen();
  const uint32_t port = service.Address().GetPort();
  const TestSupport::Listener closed;
  const Network::HttpProxySettings proxy{"127.0.0.1", closed.Address().GetPort()};
  const Tool::Reachability found = Tool::CheckConnectionToStorageServers(
      {{"127.0.0.1", Tool::kWebRole, port}, {"127.0.0.1", "registration", port}}, proxy);
  ASSERT_EQ(found.Other.Reachable.size(), 1u);
  EXPECT_EQ(found.Other.Reachable[0].Server.Name, Tool::kWebRole);
  EXPECT_EQ(found.Other.Unreachable.size(), 1u);
}

}  // namespace
