#include "liborvel_client/session/link.h"

#include <deque>

#include "libkiv_io/testing/co_test.h"
#include "liborvel_client/session/request.h"
#include "liborvel_client/testing/scripted_peer.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The other end of a link, which a test plays frame by frame.
struct Wire {
  void Send(uint32_t magic, uint64_t seq, uint16_t fn_id, const msr_bytes& payload = {}) {
    const msr_frame_header header = {magic, next_lseq++, seq,
                                     fn_id, 0,           static_cast<uint32_t>(payload.size())};
    to_client.append(msr_encoded(header).view()).append(payload.view());
    kiv_co_waitqueue_wakeup_all(arrival);
    settle();
  }
  void Acknowledge(uint32_t ilseq) {
    Send(kMsrLinkMagic, 0, kMsrHeartbeat, msr_encoded(msr_heartbeat{ilseq}));
  }
  void Answer(uint64_t seq, uint64_t request) {
    Send(kMsrServiceMagic, seq, kMsrSetResponse, msr_encoded(msr_reply_prefix{request}));
  }

  // The frames that have come since the last call: "hb", or a word for the kind and the number.
  std::vector<std::string> Received() {
    settle();
    std::vector<std::string> frames;
    for (msr_frame_header header; !from_client.empty();
         from_client.erase(0, header.kSize + header.size)) {
      EXPECT_EQ(msr_decode(from_client.substr(0, header.kSize), header), 0);
      const char* kind = header.magic == kMsrRequestMagic ? "request "
                         : header.fn_id == kMsrNop        ? "nop "
                                                          : "reply ";
      frames.push_back(header.magic == kMsrLinkMagic ? "hb" : kind + std::to_string(header.seq));
    }
    return frames;
  }

  void Cut() {
    is_cut = true;
    kiv_co_waitqueue_wakeup_all(arrival);
    settle();
  }

  std::string to_client;
  std::string from_client;
  uint32_t next_lseq = 0;
  bool is_cut = false;
  bool is_closed = false;  // By the client.
  kiv_co_waitqueue arrival;
};

struct WireFile : scripted_peer {
  explicit WireFile(Wire& its_wire) : wire(its_wire) {}
  kiv_sys_result read(void* buffer, size_t size, uint64_t, unsigned) override {
    while (wire.to_client.size() < size) {
      if (wire.is_cut) return KIV_CONNECTION_RESET;
      if (const kiv_sys_result result = kiv_co_io_wait_cancelable_wq(wire.arrival); result.failed())
        return result;
    }
    wire.to_client.erase(0, wire.to_client.copy(static_cast<char*>(buffer), size));
    return kiv_sys_result::counted(size);
  }
  kiv_sys_result write(const void* data, size_t size, uint64_t, unsigned) override {
    wire.from_client.append(static_cast<const char*>(data), size);
    return kiv_sys_result::counted(size);
  }
  kiv_sys_result close() override {
    wire.is_closed = true;
    return KIV_OK;
  }
  Wire& wire;
};

struct Session : msr_session {
  Session() {
    settings.ack_delay_ms = 1'000'000;
    peer_iseqwnd = 2;
    msr_session_set_party_ids(*this, {1, 1}, {2, 2});
  }
  ~Session() {
    msr_session_abort(*this);
    msr_session_fini(*this);
  }

  Wire& Link() {
    auto file = std::make_unique<WireFile>(wires.emplace_back());
    msr_conn& conn =
        msr_session_bind_conn(*this, std::make_unique<msr_conn>(std::move(file), false));
    spawn([&conn] { msr_conn_run(&conn); });
    return wires.back();
  }

  msr_ereq_ref Submit(size_t size = 1) {
    msr_ereq_ref req = msr_ereq_alloc(*this);
    req->args.hdr = msr_copy_bytes(std::string(size, 'x'));
    spawn([req] { msr_ereq_submit(req); });
    settle();
    return req;
  }

  std::deque<Wire> wires;
};

CO_TEST(Link, ANewOneCarriesEveryNumberThatThePeerMayLackOrOwesAnAnswerTo) {
  Session session;
  Wire& first = session.Link();
  const msr_ereq_ref answered = session.Submit();
  const msr_ereq_ref acknowledged = session.Submit();
  const msr_ereq_ref given_up = session.Submit();
  const msr_ereq_ref unacknowledged = session.Submit();
  first.Acknowledge(2);
  first.Answer(0, 0);
  EXPECT_TRUE(answered->answered);
  msr_ereq_cancel(*given_up, -KIV_ERR_CANCELED, "test");
  first.Cut();
  msr_ereq_cancel(*session.Submit(), -KIV_ERR_CANCELED, "test");

  Wire& second = session.Link();
  EXPECT_THAT(second.Received(), ElementsAre("hb", "nop 1", "nop 2", "request 3", "nop 4"));
  second.Answer(0, 3);  // A number that has been here.
  second.Answer(2, 1);  // Ahead of its turn.
  EXPECT_TRUE(acknowledged->answered);
  EXPECT_FALSE(unacknowledged->complete);
  msr_session_reset(session);
  EXPECT_EQ(unacknowledged->err, -KIV_ERR_SESSION_LOST);
}

CO_TEST(Link, AcknowledgesSoonAndShowsThatItLives) {
  Session session;
  session.settings.ack_delay_ms = 1;
  Wire& wire = session.Link();
  wire.Send(kMsrServiceMagic, 0, kMsrNop);
  while (wire.from_client.empty()) kiv_co_sleep(1);
  EXPECT_EQ(wire.from_client.substr(0, 8), from_hex("5356434C 00000000"));
  EXPECT_EQ(wire.from_client.substr(64), from_hex("00000001 0000000000000001"));

  session.settings.frame_deadline_ms = 20;  // The reader is waiting under the old one.
  session.Submit();
  wire.Received();
  while (wire.from_client.empty() && !wire.is_closed) kiv_co_sleep(1);
  EXPECT_THAT(wire.Received(), testing::Contains("hb"));
}

CO_TEST(Link, ALargeAnswerIsAcknowledgedAtOnceAndALinkThatRepeatsOneIsFruitful) {
  Session session;
  Wire& first = session.Link();
  session.Submit();
  first.Received();
  const msr_bytes prefix = msr_encoded(msr_reply_prefix{0});
  const msr_bytes answer = msr_copy_bytes(std::string(prefix.view()) + std::string(64 << 10, 'x'));
  first.Send(kMsrServiceMagic, 0, kMsrSetResponse, answer);
  EXPECT_THAT(first.Received(), ElementsAre("hb"));
  first.Cut();
  Wire& second = session.Link();
  second.Send(kMsrServiceMagic, 0, kMsrSetResponse, answer);
  second.Cut();
  EXPECT_EQ(session.nr_fruitless_conns, 0);
  session.Link().Cut();
  EXPECT_EQ(session.nr_fruitless_conns, 1);
}

CO_TEST(Link, ALargeRequestIsNotOvertakenInTheQueueAndAResetEndsTheWait) {
  Session session;
  const msr_ereq_ref small = session.Submit();
  const msr_ereq_ref large = session.Submit(session.settings.max_frame);
  const msr_ereq_ref later = session.Submit();
  EXPECT_FALSE(large->submitted || later->submitted);
  Wire& wire = session.Link();
  settle();
  EXPECT_THAT(wire.Received(), ElementsAre("request 0", "request 1", "request 2"));
  EXPECT_EQ(large->seq, 1);

  wire.Cut();
  const msr_ereq_ref waiting = session.Submit();
  EXPECT_FALSE(waiting->submitted);
  msr_session_reset(session);
  settle();
  EXPECT_EQ(waiting->err, -KIV_ERR_SESSION_LOST);
  EXPECT_EQ(session.Submit()->seq, 0);
}

CO_TEST(Link, OneThatHasRunTooFarAheadToCarryAnOldRequestIsReplaced) {
  Session session;
  Wire& first = session.Link();
  session.Submit();
  Wire& second = session.Link();
  // Requests that keep to the second link.
  for (int i = 0; i < 3; ++i) {
    const msr_ereq_ref req = msr_ereq_alloc(session);
    req->pinned = true;
    req->conn_id = kiv_container_of(session.conns_idle.prev, &msr_conn::link)->conn_id;
    msr_ereq_submit(req);
  }
  EXPECT_THAT(second.Received(), ElementsAre("request 1", "request 2", "request 3"));
  first.Cut();
  while (!second.is_closed) kiv_co_sleep(1);
  EXPECT_THAT(second.Received(), IsEmpty());
  EXPECT_THAT(session.Link().Received(),
              ElementsAre("request 0", "request 1", "request 2", "request 3"));
}

CO_TEST(Link, APeerThatAcknowledgesNoReplyLosesItsLink) {
  Session session;
  Wire& wire = session.Link();
  uint64_t requests = 0;
  for (; requests < 2000 && !wire.is_closed; ++requests) wire.Send(kMsrRequestMagic, requests, 61);
  EXPECT_TRUE(wire.is_closed);
  EXPECT_GT(requests, 1000);

  // One that does may send any number.
  Session other;
  Wire& honest = other.Link();
  uint32_t frames = 0;
  for (uint64_t i = 0; i < 2000; ++i) {
    honest.Send(kMsrRequestMagic, i, 61);
    honest.Acknowledge(frames += honest.Received().size());
  }
  EXPECT_FALSE(honest.is_closed);
}

CO_TEST(Link, ARequestWhoseAnswerNoLinkCarriesIsGivenUp) {
  constexpr uint32_t kAnswer = 1 << 20;
  Session session;
  const msr_ereq_ref req = session.Submit();
  req->divisible_answer = kAnswer;
  // That these break says nothing about the length.
  for (int i = 0; i < 5; ++i) {
    Wire& wire = session.Link();
    EXPECT_THAT(wire.Received(), ElementsAre("request 0"));
    wire.Cut();
  }
  EXPECT_FALSE(req->complete);
  // The peer answers before it acknowledges the request.
  for (int i = 0; i < 3; ++i) {
    EXPECT_FALSE(req->complete);
    Wire& wire = session.Link();
    EXPECT_THAT(wire.Received(), ElementsAre("request 0"));
    const msr_frame_header header = {kMsrServiceMagic, 0, 0, kMsrSetResponse, 0, kAnswer};
    wire.to_client.append(msr_encoded(header).view());
    wire.Cut();
  }
  EXPECT_TRUE(req->timed_out);
}

CO_TEST(Link, ARepeatedRequestOfThePeerMovesItsReplyToTheNewLink) {
  Session session;
  Wire& first = session.Link();
  first.Send(kMsrRequestMagic, 0, 61);
  EXPECT_THAT(first.Received(), ElementsAre("hb", "reply 0"));
  Wire& second = session.Link();
  second.Send(kMsrServiceMagic, 0, kMsrNop);
  EXPECT_THAT(second.Received(), testing::Contains("reply 0").Times(1));
  EXPECT_TRUE(first.is_closed);

  second.next_lseq = 0;
  second.Send(kMsrServiceMagic, 1, kMsrNop);
  settle();
  EXPECT_TRUE(second.is_closed);
}

}  // namespace
