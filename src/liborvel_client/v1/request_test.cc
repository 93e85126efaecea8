// Whole requests are tested against the stand-in gateway.

#include "liborvel_client/v1/request.h"

#include <gtest/gtest.h>

#include "libkiv_io/testing/co_test.h"
#include "liborvel_client/client.h"
#include "liborvel_client/testing/scripted_peer.h"

namespace {

TEST(V1Request, CarriesSingleFieldsAndKeepsItsFirstFailure) {
  RunningProcess process;
  run_in(process, [] {
    orvel_client* client = orvel_client_alloc();
    {
      scripted_conn conn(from_hex("02000000 00ff  01001000"));
      v1req req(*client, "");
      req.conn = &conn;
      EXPECT_EQ(v1req_put_int(req, uint16_t{0x0102}), 0);
      EXPECT_EQ(v1req_put_string(req, "a"), 0);
      EXPECT_EQ(conn.peer().output, from_hex("0201 01000000 61"));

      std::vector<uint8_t> bytes;
      uint32_t number = 0;
      EXPECT_EQ(v1req_get_u8list(req, bytes), 0);
      EXPECT_EQ(v1req_get_u8list(req, bytes), -KIV_ERR_PROTOCOL);  // One byte above the limit.
      EXPECT_EQ(v1req_get_int(req, number), -KIV_ERR_NET_ABORT);
      EXPECT_EQ(bytes, (std::vector<uint8_t>{0, 0xff}));
      EXPECT_EQ(req.err, -KIV_ERR_PROTOCOL);
      req.conn = nullptr;  // It is not the pool's.
    }
    orvel_client_put(client);
  });
}

}  // namespace
