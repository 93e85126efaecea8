// What a gateway can send: its answer to the handshake, or that of a proxy before it; under version
// 2 a link's frames and the payload of every message; under version 1 every answer.

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <string>
#include <string_view>

#include "libkiv_io/process.h"
#include "liborvel_client/connect/handshake.h"
#include "liborvel_client/connect/proxy_tunnel.h"
#include "liborvel_client/session/link.h"
#include "liborvel_client/session/request.h"
#include "liborvel_client/testing/scripted_peer.h"
#include "liborvel_client/v1/codec.h"
#include "liborvel_client/v2/admin/codec.h"

namespace {

// What has been parsed must survive being saved and parsed again.
template <class Message>
void TryCodec(std::string_view payload, uint8_t options, int (*parse)(std::string_view, Message&),
              int (*save)(const Message&, msr_bytes&)) {
  Message message;
  if constexpr (requires { message.trailer; }) message.trailer.long_form = options & 4;
  if constexpr (requires { message.request_flags; }) message.request_flags = options & 3;
  if (parse(payload, message) != 0) return;
  // A parser takes flags that a writer is not allowed.
  if constexpr (requires { message.flags; }) message.flags = 0;
  msr_bytes saved;
  if (save(message, saved) == 0 && parse(saved.view(), message) != 0) std::abort();
}

// The same for version 1, whose answers say nothing of their length. The first bit of `options`
// chooses the form, where an answer has several.
template <class Answer>
void TryV1Answer(std::string_view bytes, uint8_t options, int (*receive)(msr_conn&, Answer&),
                 int (*send)(msr_conn&, const Answer&)) {
  Answer answer;
  if constexpr (requires { Answer::kForms; }) answer.fn_id = Answer::kForms[options & 1];
  scripted_conn gateway{std::string(bytes)};
  if (receive(gateway, answer) != 0) return;
  if constexpr (requires { answer.err; }) {
    if (answer.err != 0) return;  // Where a redirection leads is not passed on.
  }
  if (send(gateway, answer) != 0) return;
  scripted_conn again(gateway.peer().output);
  if (receive(again, answer) != 0) std::abort();
}

void TryBeginning(std::string_view bytes, uint8_t options) {
  scripted_peer proxy{std::string(bytes)};
  proxy.piece_size = options & 1 ? 1 : SIZE_MAX;
  unsigned status = 0;
  if (send_connect_req_to_proxy(proxy, "host", "", &status) > 0) std::abort();

  scripted_conn client{std::string(bytes)};
  orvel_handshake_req request;
  orvel_onwire_v1req_recv_handshake(client, request);

  scripted_conn gateway{std::string(bytes)};
  orvel_srv_info answer;
  answer.token_was_sent = options & 1;
  if (orvel_onwire_v1resp_recv_handshake(gateway, answer) != 0) return;
  answer.token_was_sent = false;
  scripted_conn again;
  if (orvel_onwire_v1resp_send_handshake(again, answer) != 0) std::abort();
  again.peer().input = again.peer().output;
  if (orvel_onwire_v1resp_recv_handshake(again, answer) != 0) std::abort();
}

// Gives the other coroutines a turn before each read, as a socket would.
struct SlowPeer : scripted_peer {
  using scripted_peer::scripted_peer;
  kiv_sys_result read(void* buffer, size_t size, uint64_t offset, unsigned flags) override {
    kiv_co_schedule();
    return scripted_peer::read(buffer, size, offset, flags);
  }
};

// One link brings the stream, and the next its second half again, to a session with requests under
// way.
void RunLinks(std::string_view stream) {
  msr_session session;
  session.settings.deadlock_wd_ms = 0;
  msr_session_set_party_ids(session, {1, 1}, {2, 2});
  const msr_ereq_ref requests[] = {msr_ereq_alloc(session), msr_ereq_alloc(session),
                                   msr_ereq_alloc(session)};
  for (const msr_ereq_ref& request : requests) msr_ereq_submit(request);
  for (const std::string_view half : {stream, stream.substr(stream.size() / 2)}) {
    auto peer = std::make_unique<SlowPeer>(std::string(half));
    msr_conn_run(
        &msr_session_bind_conn(session, std::make_unique<msr_conn>(std::move(peer), false)));
    msr_ereq_cancel(*requests[2], -KIV_ERR_CANCELED, "given up");
  }
  msr_session_reset(session);
  for (const msr_ereq_ref& request : requests) {
    if (!request->complete || request->err > 0) std::abort();
  }
  msr_session_abort(session);
  msr_session_fini(session);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static kiv_process& process = *new kiv_process;
  static const int started = kiv_process_start(process, "fuzz");
  if (started != 0) std::abort();
  if (size == 0) return 0;
  const uint8_t options = data[0];
  const std::string_view bytes(reinterpret_cast<const char*>(data) + 1, size - 1);
  if (options & 8) {
    run_in(process, [&] { RunLinks(bytes); });
    return 0;
  }
  if (options & 32) {
    run_in(process, [&] { TryBeginning(bytes, options); });
    return 0;
  }
  if (options & 16) {
    run_in(process, [&] {
#define TRY_V1_ANSWER(word) \
  TryV1Answer(bytes, options, orvel_onwire_v1resp_recv_##word, orvel_onwire_v1resp_send_##word);
      ORVEL_V1_MESSAGES(TRY_V1_ANSWER)
      TRY_V1_ANSWER(dirlist_entry)
    });
    return 0;
  }
#define ORVEL_V2_CODEC(side, word) \
  TryCodec(bytes, options, orvel_onwire_##side##_parse_##word, orvel_onwire_##side##_save_##word);
  ORVEL_V2_ALL_CODECS
  return 0;
}
