#include "liborvel_client/connect/handshake.h"

#include <gtest/gtest.h>

#include "liborvel_client/testing/scripted_peer.h"

namespace {

const std::string kIdent = "01000000 78 01000000 02000000 03000000";  // "x" 1.2.3
const std::string kOk = "00000000 0000000000000000" + kIdent;
const std::string kNoRedirection = "0000 00000000";
const std::string kId = "01000000000000000000000000000000";
const std::string kZeroId(32, '0');

TEST(Handshake, ARequestWithATokenIsFollowedByItsInstallation) {
  scripted_conn conn;
  const orvel_handshake_req request = {.ident = {"x", 1, 2, 3},
                                       .flags = {.has_token = true, .rp_peer = true},
                                       .token = secret_text({"T"})};
  ASSERT_EQ(orvel_onwire_v1req_send_handshake(conn, request), 0);
  EXPECT_EQ(conn.peer().output,
            from_hex("2512d4e6f9298184 0000000000000000 00000000" + kIdent +
                     "01000000 4c 25f00aaba904a448 0100000000000000 01000000 54"));
}

TEST(Handshake, AnAnswerIsReadToItsEndOrRefused) {
  const struct {
    std::string hex;
    int result;
  } kCases[] = {
      {kOk + "00000000" + kNoRedirection, 0},
      {kOk + "01000000 20" + kNoRedirection, 0},
      {kOk + "27000000 2000" + std::string(74, 'f') + kNoRedirection, 0},
      {kOk + "02000000 0080" + kId + kId + "00000000 80" + kNoRedirection, 0},
      {kOk + "27000000 0080" + kZeroId + kId + "00000000 80", -KIV_ERR_PROTOCOL},
      {kOk + "27000000 0080" + kId + kZeroId + "00000000 80", -KIV_ERR_PROTOCOL},
      {kOk + "05000000", -KIV_ERR_PROTOCOL},
      {kOk + "00000000 0100 00000000", -KIV_ERR_PROTOCOL},
      {kOk + "02000000 00", -KIV_ERR_NET_ABORT},
      {"00000000 0000000000000000 80000000", -KIV_ERR_PROTOCOL},
      {"00000000 0100000000000000", -KIV_ERR_PROTOCOL},
      {"ce009800 0000000000000000", -KIV_ERR_SSL_CERT_EXPIRED},
  };
  for (const auto& each : kCases) {
    scripted_conn conn(from_hex(each.hex));
    orvel_srv_info answer;
    EXPECT_EQ(orvel_onwire_v1resp_recv_handshake(conn, answer), each.result) << each.hex;
    EXPECT_EQ(conn.peer().input, "") << each.hex;
  }
}

TEST(Handshake, TheGatewaysSideReadsTheLongRequestAndWritesBothAnswers) {
  for (const std::string& conn_id : {kId, kZeroId}) {
    scripted_conn conn(from_hex("0000000000000000 00000000" + kIdent + "42000000 14c0" + kId +
                                kZeroId + conn_id + "00044000 80" + std::string(22, '0')));
    orvel_handshake_req request;
    EXPECT_EQ(orvel_onwire_v1req_recv_handshake(conn, request),
              conn_id == kId ? 0 : -KIV_ERR_PROTOCOL);
    EXPECT_TRUE(request.flags.zeph_peer && request.flags.ask_for_v2 && !request.flags.bit0);
    EXPECT_EQ(request.max_frame, 0x400400);
    EXPECT_EQ(conn.peer().input, "");
  }
  scripted_conn conn;
  EXPECT_EQ(orvel_onwire_v1resp_send_handshake(
                conn, {.ident = {"x", 1, 2, 3}, .caps = {.dirlistex = true, .snapshots = true}}),
            0);
  EXPECT_EQ(orvel_onwire_v1resp_send_handshake(conn, {.ident = {"x", 1, 2, 3},
                                                      .caps = {.proto_v2 = true},
                                                      .zeph_instance_id = {1},
                                                      .iseq_wnd = 9}),
            0);
  EXPECT_EQ(conn.peer().output,
            from_hex(kOk + "02000000 4040" + kNoRedirection + kOk + "27000000 0080" + kId +
                     kZeroId + "00000000 09" + kNoRedirection));
}

}  // namespace
