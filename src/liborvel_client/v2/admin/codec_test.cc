// The stand-in checks what the client writes and reads. These are the gateway's side and the edges.

#include "liborvel_client/v2/admin/codec.h"

#include <gtest/gtest.h>

#include <typeinfo>

#include "liborvel_client/testing/scripted_peer.h"

namespace {

// The payload parses and is saved as it was, and no longer or shorter one parses.
template <class Message>
void ExpectExact(int (*parse)(std::string_view, Message&), int (*save)(const Message&, msr_bytes&),
                 const std::string& hex, const Message& blank = {}) {
  SCOPED_TRACE(hex);
  const std::string payload = from_hex(hex);
  Message message = blank;
  ASSERT_EQ(parse(payload, message), 0);
  msr_bytes saved;
  ASSERT_EQ(save(message, saved), 0);
  EXPECT_EQ(saved.view(), payload);
  for (const std::string& wrong : {payload + '\0', payload.substr(0, payload.size() - 1)})
    EXPECT_EQ(parse(wrong, message = blank), -KIV_ERR_PROTOCOL);
}

#define CODEC(side, word) orvel_onwire_##side##_parse_##word, orvel_onwire_##side##_save_##word

TEST(V2Codec, TakesExactlyWhatItWrites) {
  const std::string u64 = "0102030405060708";
  ExpectExact(CODEC(req, rename), "0000 0002 0003 6100 626300");
  ExpectExact(CODEC(req, pread_hash), "0000000000000010 0000000000001122 00001000 0000");
  ExpectExact(CODEC(req, punch_holes), u64 + u64 + "0001" + u64 + u64);
  ExpectExact(CODEC(req, report_metrics), "00000001 0001 0001 0001 0000000000000001");
  ExpectExact(CODEC(req, sysinfo), "00000002 6100");
  ExpectExact(CODEC(req, account_auth_set),
              "00000007 0001 0002 0001 6100 00 0020" + u64 + u64 + u64 + u64);
  ExpectExact(CODEC(req, account_pull_configure_dst_multisource),
              "0002 0005 0001 0000 6100 0001 0002 00 6200");
  ExpectExact(CODEC(req, proxy_session_open),
              u64 + u64 + u64 + "0000000000000000 00000003 0002" + u64 + "6e00");
  ExpectExact(CODEC(req, proxy_session_close), u64 + u64 + "0000");
  ExpectExact(CODEC(resp, dirlist), "01 0001 02 0002 6100" + u64 + u64 + u64 + "00000001 0002 6100",
              {.request_flags = 3});
  ExpectExact(CODEC(resp, get_info_file), "0002 6100" + u64 + u64 + u64,
              {.trailer = {.long_form = true}});
}

// The client uses one side of each record. The other must fit it.
template <class Message>
void ExpectBothSidesAgree(int (*parse)(std::string_view, Message&),
                          int (*save)(const Message&, msr_bytes&)) {
  msr_bytes saved, again;
  Message message{};
  ASSERT_EQ(save(message, saved), 0) << typeid(Message).name();
  ASSERT_EQ(parse(saved.view(), message), 0) << typeid(Message).name();
  ASSERT_EQ(save(message, again), 0);
  EXPECT_EQ(again.view(), saved.view());
}

TEST(V2Codec, EveryMessageParsesAsItWasSaved) {
#define ORVEL_V2_CODEC(side, word) \
  ExpectBothSidesAgree(orvel_onwire_##side##_parse_##word, orvel_onwire_##side##_save_##word);
  ORVEL_V2_ALL_CODECS
#undef ORVEL_V2_CODEC
}

TEST(V2Codec, RefusesBrokenStringsAndCounts) {
  for (const char* hex : {"0000", "0001 61", "0002 00", "0001"}) {
    orvel_resp_get_trust_secret response;
    EXPECT_EQ(orvel_onwire_resp_parse_get_trust_secret(from_hex(hex), response), -KIV_ERR_PROTOCOL)
        << hex;
  }
  orvel_req_account_auth_set auth;
  EXPECT_EQ(orvel_onwire_req_parse_account_auth_set(
                from_hex("00000007 0001 0001 0001 00 00 001f") + std::string(32, 'd'), auth),
            -KIV_ERR_PROTOCOL);

  msr_bytes payload;
  EXPECT_EQ(orvel_onwire_req_save_get_info_file({std::string(32766, 'p')}, payload), 0);
  EXPECT_EQ(payload.view().substr(0, 2), from_hex("7fff"));
  EXPECT_EQ(orvel_onwire_req_save_get_info_file({std::string(32767, 'p')}, payload),
            -KIV_ERR_INVALID_PARAMS);
  EXPECT_EQ(
      orvel_onwire_req_save_punch_holes({.ranges = std::vector<orvel_punch_range>(32768)}, payload),
      -KIV_ERR_INVALID_PARAMS);
}

}  // namespace
