// The messages that the client sends are tested against the stand-in gateway. Here are the rules of
// the codec itself, and forms that only it knows.

#include "liborvel_client/v1/codec.h"

#include <gtest/gtest.h>

#include "liborvel_client/testing/scripted_peer.h"

namespace {

const std::string kSeven = "0700000000000000";

TEST(Codec, WritesEnvelopeAndBodyAndReadsThemBack) {
  orvel_onwire_v1req_swapfiles request{.first = {"a", "b"}, .second = {"c", ""}, .unknown = {7, 7}};
  request.invoke_id = 0x01020304;
  scripted_conn client;
  ASSERT_EQ(orvel_onwire_v1req_send_swapfiles(client, request), 0);
  EXPECT_EQ(
      client.peer().output,
      from_hex("d6ef61acf22f33a6 0403020100000000 01000000 61 01000000 63 01000000 62 00000000" +
               kSeven + kSeven));

  scripted_conn gateway(client.peer().output.substr(sizeof request.fn_id));
  orvel_onwire_v1req_swapfiles received;
  ASSERT_EQ(orvel_onwire_v1req_recv_swapfiles(gateway, received), 0);
  EXPECT_EQ(received.invoke_id, request.invoke_id);
  EXPECT_EQ(received.first.suffix + received.second.name, "bc");
}

TEST(Codec, FieldsThatAFormLacksAreEmptyAndStringsKeepToTheirCapacity) {
  scripted_conn conn(from_hex("01000000 61"));
  orvel_onwire_v1req_append append{.file = {"old", "old"}, .lock_id = 5};
  append.fn_id = kV1AppendUnlocked;
  ASSERT_EQ(orvel_onwire_v1req_recv_append(conn, append), 0);
  EXPECT_TRUE(append.file.name == "a" && append.file.suffix.empty() && append.lock_id == 0);

  orvel_onwire_v1req_get_space_usage usage;
  conn.peer().input =
      from_hex(kSeven + "07000000") + "1234567" + from_hex(kSeven + "08000000") + "12345678";
  EXPECT_EQ(orvel_onwire_v1req_recv_get_space_usage(conn, usage), 0);
  EXPECT_EQ(orvel_onwire_v1req_recv_get_space_usage(conn, usage), -KIV_ERR_PROTOCOL);
  EXPECT_EQ(conn.peer().input, "12345678");
}

TEST(Codec, ARefusalHasNoBodyAndARedirectionATrailer) {
  const struct {
    std::string hex;
    int result;
    uint32_t code;
  } kCases[] = {
      {"10049800" + kSeven, 0, 0x00980410},
      {"80009800" + kSeven + std::string(2 * 24, 'e'), 0, 0x00980080},
      {"81009800" + kSeven + std::string(2 * 32, 'e'), 0, 0x00980081},
      {"00000000 0800000000000000", -KIV_ERR_PROTOCOL, 0},
      {"00000000" + kSeven + "01", -KIV_ERR_NET_ABORT, 0},
  };
  for (const auto& each : kCases) {
    scripted_conn conn(from_hex(each.hex));
    orvel_onwire_v1resp_lock answer;
    answer.invoke_id = 7;
    EXPECT_EQ(orvel_onwire_v1resp_recv_lock(conn, answer), each.result) << each.hex;
    EXPECT_EQ(answer.err, each.code);
    EXPECT_EQ(conn.peer().input, "") << each.hex;
    if (each.code == 0) continue;
    EXPECT_EQ(orvel_onwire_v1resp_send_lock(conn, answer), 0);
    EXPECT_EQ(conn.peer().output, from_hex(each.hex).substr(0, 12));
  }
}

TEST(Codec, ACountIsCheckedBeforeItsValuesAreRead) {
  scripted_conn conn(from_hex("00000000 0000000000000000 00000000 00000000 01010000 ff"));
  orvel_onwire_v1resp_get_alloc_info answer;
  EXPECT_EQ(orvel_onwire_v1resp_recv_get_alloc_info(conn, answer), -KIV_ERR_PROTOCOL);
  EXPECT_EQ(conn.peer().input, "\xff");
}

TEST(Codec, OnlyTheListingOfSizesHasATail) {
  for (const uint64_t form : {kV1DirlistSizesOnly, kV1Dirlist}) {
    scripted_conn conn;
    const orvel_onwire_v1resp_dirlist answer{.fn_id = form, .count = 1, .tail = 7};
    EXPECT_EQ(orvel_onwire_v1resp_send_dirlist(conn, answer), 0);
    EXPECT_EQ(orvel_onwire_v1resp_send_dirlist_entry(
                  conn, {.fn_id = form, .name = "a", .mtime_us = 7, .size = 7, .ondisk_size = 7}),
              0);
    EXPECT_EQ(orvel_onwire_v1resp_send_dirlist_tail(conn, answer), 0);
    EXPECT_EQ(conn.peer().output, from_hex("00000000 0000000000000000 01000000 01000000 61" +
                                           kSeven + kSeven + (form == kV1Dirlist ? kSeven : "")));
  }
}

TEST(Fields, AQueueThatHoldsTooLittleKeepsIt) {
  bufqueue queue;
  bq_put_string(queue, "ab");
  bq_put_int(queue, uint32_t{10});
  bufqueue_put_copy(queue, "12345", 5);
  std::string text;
  uint64_t number = 0;
  EXPECT_EQ(bq_get_string(queue, text), 0);
  EXPECT_EQ(text, "ab");
  EXPECT_EQ(bq_get_string(queue, text), -KIV_ERR_PROTOCOL);
  EXPECT_EQ(bq_get_int(queue, number), -KIV_ERR_PROTOCOL);
  EXPECT_EQ(bufqueue_get_size(queue), 5);
}

}  // namespace
