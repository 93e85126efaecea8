// What liborvel_client exports is enough to answer its protocol.

#include <gtest/gtest.h>

#include "liborvel_client/connect/handshake.h"
#include "liborvel_client/testing/scripted_peer.h"
#include "liborvel_client/v1/codec.h"

namespace {

uint64_t ReadFunctionId(msr_conn& conn) {
  uint64_t fn_id = 0;
  EXPECT_TRUE(kiv_co_file_read(*conn.file, &fn_id, sizeof fn_id).ok());
  return fn_id;
}

TEST(Codecs, AreExportedWithTheConnectionThatTheyWorkOn) {
  scripted_conn client;
  orvel_onwire_v1req_open sent{.file = {"name", "folder"}};
  sent.invoke_id = 7;
  ASSERT_EQ(orvel_onwire_v1req_send_handshake(client, {.ident = {"client", 1, 2, 3}}), 0);
  ASSERT_EQ(orvel_onwire_v1req_send_open(client, sent), 0);

  scripted_conn gateway(client.peer().output);
  orvel_handshake_req greeting;
  EXPECT_EQ(ReadFunctionId(gateway), 0x848129f9e6d41225);
  ASSERT_EQ(orvel_onwire_v1req_recv_handshake(gateway, greeting), 0);
  EXPECT_EQ(greeting.ident.name, "client");

  orvel_onwire_v1req_open request;
  EXPECT_EQ(ReadFunctionId(gateway), sent.fn_id);
  ASSERT_EQ(orvel_onwire_v1req_recv_open(gateway, request), 0);
  EXPECT_EQ(request.file.name, "name");
  EXPECT_EQ(request.invoke_id, 7);

  // The other direction.
  ASSERT_EQ(orvel_onwire_v1resp_send_handshake(gateway, {.ident = {"gateway", 4, 5, 6}}), 0);
  client.peer().input = gateway.peer().output;
  orvel_srv_info answer;
  ASSERT_EQ(orvel_onwire_v1resp_recv_handshake(client, answer), 0);
  EXPECT_EQ(answer.ident.name, "gateway");
}

}  // namespace
