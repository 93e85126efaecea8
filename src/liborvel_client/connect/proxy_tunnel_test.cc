#include "liborvel_client/connect/proxy_tunnel.h"

#include <gtest/gtest.h>

#include "liborvel_client/testing/scripted_peer.h"

TEST(ProxyTunnel, LeavesWhatFollowsTheAnswerUnread) {
  for (const std::string answer :
       {"HTTP/1.1 200 \r\n\r\n", "HTTP/1.0 200\r\n\r\n", "HTTP/1.0 200 OK\r\n\r\n",
        "HTTP/1.1 200 x\r\r\nA: b\r\n\rc\r\n\r\n"}) {
    for (const size_t piece_size : {1, 3, 1000}) {
      scripted_peer proxy(answer + "TLS");
      proxy.piece_size = piece_size;
      EXPECT_EQ(send_connect_req_to_proxy(proxy, "vuz", ""), 0) << answer;
      EXPECT_EQ(proxy.input, "TLS");
      EXPECT_EQ(proxy.output, "CONNECT vuz HTTP/1.1\r\nHost: vuz\r\n\r\n");
    }
  }
}

TEST(ProxyTunnel, AnyOtherAnswerIsARefusal) {
  for (const std::string& answer : std::initializer_list<std::string>{
           "", "HTTP/1.1 20", "HTTP/1.1 407 No\r\n\r\n", "HTTP/1.1 2000\r\n\r\n",
           "HTTP/1.1 200 OK\r\nA: b\r\n", std::string(1000, 'x'),
           "HTTP/1.1 200 " + std::string(70'000, 'x') + "\r\n\r\n"}) {
    scripted_peer proxy(answer);
    EXPECT_EQ(send_connect_req_to_proxy(proxy, "vuz:1", "me:"), -KIV_ERR_NET_ABORT)
        << answer.substr(0, 20);
    EXPECT_EQ(proxy.output,
              "CONNECT vuz:1 HTTP/1.1\r\nHost: vuz:1\r\nProxy-Authorization: Basic bWU6\r\n\r\n");
  }
}

TEST(ProxyTunnel, ALoginMayBeLong) {
  scripted_peer proxy("HTTP/1.1 200 OK\r\n\r\n");
  EXPECT_EQ(send_connect_req_to_proxy(proxy, "vuz", "me:" + std::string(3000, 'x')), 0);
  EXPECT_EQ(proxy.output.size(), std::string("CONNECT vuz HTTP/1.1\r\nHost: vuz\r\n"
                                             "Proxy-Authorization: Basic \r\n\r\n")
                                         .size() +
                                     3003 / 3 * 4);
}

TEST(ProxyTunnel, SendsNoHostThatWouldBreakTheRequest) {
  for (const std::string& host : {std::string("a\r\nB: c"), std::string("a b")}) {
    scripted_peer proxy;
    EXPECT_EQ(send_connect_req_to_proxy(proxy, host, ""), -KIV_ERR_INVALID_PARAMS);
    EXPECT_EQ(proxy.output, "");
  }
}
