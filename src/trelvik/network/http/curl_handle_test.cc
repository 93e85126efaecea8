#include "trelvik/network/http/curl_handle.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include "trelvik/core/text/utf8.h"
#include "trelvik/network/testing/listener.h"

namespace {

// With each number of descriptors up to enough for a connection.
TEST(CurlHandle, WithoutDescriptorsNoServerIsSaidToBeOutOfReach) {
  TestSupport::Listener server;
  server.Listen();
  rlimit usual;
  getrlimit(RLIMIT_NOFILE, &usual);
  const int next = dup(STDERR_FILENO);
  close(next);
  bool is_named = false;
  for (int spare = 0; spare < 8; ++spare) {
    Http::Curl::Handle handle;
    handle.SetProxy({});
    handle.SetTarget("http://127.0.0.1/", server.Address().GetPort());
    handle.Set(CURLOPT_CONNECT_ONLY, 1L);
    const rlimit few = {static_cast<rlim_t>(next + spare), usual.rlim_max};
    setrlimit(RLIMIT_NOFILE, &few);
    Http::TransportResult result;
    const CURLcode code = handle.Perform(result);
    setrlimit(RLIMIT_NOFILE, &usual);
    EXPECT_NE(code, CURLE_COULDNT_CONNECT) << spare;
    const std::string advice = Common::ConvertToUtf8(handle.DescribeFailure(code));
    is_named |= advice.find("Too many open files") != std::string::npos;
  }
  EXPECT_TRUE(is_named);
}

}  // namespace
