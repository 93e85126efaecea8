#include "trelvik/network/registration/connection.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <set>
#include <thread>

#include "trelvik/network/registration/utils.h"

namespace OrvelStorage::RegServer {
namespace {

// Notices when two calls use it at once, and tells of its end.
class Connection final : public RpcRequest {
 public:
  ~Connection() override { Closed.set_value(); }

  XmlRpc::Value Execute(const XmlRpc::MethodCall&) override {
    EXPECT_FALSE(busy_.exchange(true));
    std::this_thread::yield();
    busy_ = false;
    return {};
  }

  std::promise<void> Closed;

 private:
  std::atomic<bool> busy_ = false;
};

TEST(ConnectionPool, TheKeptConnectionIsClosedWhenItsTimeIsUp) {
  std::future<void> closed;
  const auto make = [&] {
    auto connection = std::make_unique<Connection>();
    closed = connection->Closed.get_future();
    return connection;
  };
  ConnectionPool pool("timed", make, /*keep_ms=*/1);
  pool.Execute({});
  EXPECT_EQ(closed.wait_for(std::chrono::seconds(25)), std::future_status::ready);
}

TEST(ConnectionPool, CallsAtTheSameTimeNeverShareAConnection) {
  const auto call_often = [] {
    ConnectionPool pool("shared", std::make_unique<Connection>);
    for (int i = 0; i < 200; ++i) pool.Execute({});
  };
  const std::jthread threads[] = {std::jthread(call_often), std::jthread(call_often)};
}

TEST(ConnectionPool, EveryPartOfAnEndpointChangesItsKey) {
  const Endpoint endpoints[] = {
      {"host1", 443},
      {"host", 1443},
      {"host", 1443, {}, "ca"},
      {"host", 1443, {"proxy"}},
      {"host", 1443, {"proxy", 81}},
      {"host", 1443, {"proxy", 81, "ab", "c"}},
      {"host", 1443, {"proxy", 81, "a", "bc"}},
      {"host", 1443, {"proxy", 81, "a", "b"}},
  };
  std::set<std::string> keys;
  for (const Endpoint& endpoint : endpoints) keys.insert(Utils::MakeConnectionKey(endpoint));
  EXPECT_EQ(keys.size(), std::size(endpoints));
}

}  // namespace
}  // namespace OrvelStorage::RegServer
