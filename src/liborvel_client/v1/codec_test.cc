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

// A field for each letter: b, d and q of 1, 4 and 8 bytes, s a string, N and n a count of one
// in 4 and 2 bytes. No two fields have the same bytes.
std::string FieldsOf(std::string_view layout) {
  std::string bytes;
  for (const char kind : layout) {
    const char filler = static_cast<char>('A' + bytes.size());
    if (kind == 's' || kind == 'N') bytes += from_hex("01000000");
    if (kind == 'n') bytes += from_hex("0100");
    bytes.append(kind == 'q' ? 8 : kind == 'd' ? 4 : kind == 'b' || kind == 's' ? 1 : 0, filler);
  }
  return bytes;
}

// Both readers take all of their message and no more, and both writers give it back.
template <class Request, class Answer>
void ExpectLayout(int (*recv_request)(msr_conn&, Request&),
                  int (*send_request)(msr_conn&, const Request&),
                  int (*recv_answer)(msr_conn&, Answer&),
                  int (*send_answer)(msr_conn&, const Answer&), uint64_t fn_id,
                  std::string_view request_layout, std::string_view answer_layout) {
  SCOPED_TRACE(testing::Message() << std::hex << fn_id);
  Request request;
  Answer answer;
  if constexpr (
      requires { answer.fn_id; } || requires { Request::kForms; })
    request.fn_id = fn_id;
  if constexpr (requires { answer.fn_id; }) answer.fn_id = fn_id;
  const std::string invoke_id(std::derived_from<Answer, v1_short_answer> ? 8 : 0, '\0');
  const std::string both = invoke_id + FieldsOf(request_layout) + from_hex("00000000") + invoke_id +
                           FieldsOf(answer_layout);
  scripted_conn conn(both + "next");
  EXPECT_EQ(recv_request(conn, request), 0);
  EXPECT_EQ(recv_answer(conn, answer), 0);
  EXPECT_EQ(conn.peer().input, "next");
  EXPECT_EQ(send_request(conn, request), 0);
  EXPECT_EQ(send_answer(conn, answer), 0);
  EXPECT_EQ(conn.peer().output, std::string(reinterpret_cast<const char*>(&fn_id), 8) + both);
}

#define V1_LAYOUT(word, ...)                                                   \
  ExpectLayout(orvel_onwire_v1req_recv_##word, orvel_onwire_v1req_send_##word, \
               orvel_onwire_v1resp_recv_##word, orvel_onwire_v1resp_send_##word, __VA_ARGS__)

TEST(Codec, EveryMessageHasItsNumberAndItsFields) {
  V1_LAYOUT(open, 0x56525704dd904e10, "ssbqb", "qqqq");
  V1_LAYOUT(lock, 0x75197f49275c44b9, "ssqb", "q");
  V1_LAYOUT(unlock, 0xae9dd83cb44e4aca, "ssq", "");
  V1_LAYOUT(read, 0xcd4348aa14506957, "ssqq", "d");
  V1_LAYOUT(append, 0xb39be649352837a0, "ssq", "ddqq");
  V1_LAYOUT(append, 0x3f77f91a127042a4, "ssq", "dq");
  V1_LAYOUT(append, 0x102240c4e493da33, "s", "ddqq");
  V1_LAYOUT(punch_holes, 0x9829a4998973610a, "ssqd", "");
  V1_LAYOUT(punch_holes, 0xbb5d9c373c4cee9c, "sd", "");
  V1_LAYOUT(punch_onehole, 0x83e93bb00a249b34, "sqq", "");
  V1_LAYOUT(dirlist, 0x7b88c836046c5142, "s", "d");
  V1_LAYOUT(getfilestat, 0x03c0619be3f3c540, "ss", "qqq");
  V1_LAYOUT(getfilestat, 0xd0127dd63c02f3b7, "ss", "qqqb");
  V1_LAYOUT(getfilestat, 0x937954ec2fc6df5d, "ss", "qq");
  V1_LAYOUT(getfilesize, 0xac7b685ec32afb63, "ss", "qqq");
  V1_LAYOUT(getfilesize, 1, "ss", "q");
  V1_LAYOUT(get_space_usage, 0xf498eaf781fde6ec, "s", "qqqqqq");
  V1_LAYOUT(getstoragesize, 0xb592bab6bf379040, "ssb", "qqq");
  V1_LAYOUT(get_file_state, 0x9f73956602fb78d1, "ss", "s");
  V1_LAYOUT(unlinkfile, 0xa164c38b156b6f33, "ssq", "");
  V1_LAYOUT(renamefile, 0x06e3bc0c13fb4d1a, "ssssq", "");
  V1_LAYOUT(swapfiles, 0xa6332ff2ac61efd6, "ssssqq", "");
  V1_LAYOUT(get_alloc_info, 0xcb18ef28539e65b6, "ssq", "ddNd");
  V1_LAYOUT(renameacc_grant, 0xac91faee3daa0b84, "ssss", "");
  V1_LAYOUT(renameacc_confirm, 0xbf691bd9aae84c71, "ssss", "");
  V1_LAYOUT(create_snapshot, 0x0a1d10feff9cb4b6, "ssqq", "");
  V1_LAYOUT(get_snapshots, 0x1638f513da1ae77e, "ssq", "dnqq");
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

    conn.peer().input = conn.peer().output;
    orvel_onwire_v1resp_dirlist received{.fn_id = form};
    orvel_onwire_v1resp_dirlist_entry entry{.fn_id = form};
    EXPECT_EQ(orvel_onwire_v1resp_recv_dirlist(conn, received), 0);
    EXPECT_EQ(orvel_onwire_v1resp_recv_dirlist_entry(conn, entry), 0);
    EXPECT_EQ(orvel_onwire_v1resp_recv_dirlist_tail(conn, received), 0);
    EXPECT_EQ(received.tail + entry.ondisk_size, 7);
    EXPECT_EQ(conn.peer().input, "");
  }
}

TEST(Fields, OnlyAPartialReadMayEndEarly) {
  scripted_conn conn("abcdefg");
  conn.peer().piece_size = 2;
  std::string bytes(4, '.');
  const iovec swapped[] = {{&bytes[2], 2}, {&bytes[0], 2}};
  EXPECT_EQ(msr_conn_readv(conn, swapped), 4);
  EXPECT_EQ(bytes, "cdab");
  EXPECT_EQ(msr_conn_read_partial(conn, bytes.data(), 4), 2);
  EXPECT_EQ(msr_conn_readv(conn, swapped), -KIV_ERR_NET_ABORT);
  EXPECT_EQ(msr_conn_read_partial(conn, bytes.data(), 4), 0);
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
