#include "liborvel_client/v1/codec.h"

#include <algorithm>

#include "libkiv_io/bug.h"
#include "liborvel_client/errors.h"

namespace {

template <class Message>
concept has_invoke_id = requires(Message message) {
  message.invoke_id;
};

template <class Message>
void require_known_form([[maybe_unused]] const Message& message) {
  if constexpr (requires { Message::kForms; }) {
    KIV_ASSERT(std::ranges::count(Message::kForms, message.fn_id) == 1);
  }
}

// Sends `first`, the invoke id if there is one, and the body if `with_body`, in one write.
template <class Message>
int send(msr_conn& conn, const Message& message, std::unsigned_integral auto first,
         bool with_body) {
  require_known_form(message);
  bufqueue queue;
  v1_writer writer(queue);
  writer(first);
  if constexpr (has_invoke_id<Message>) writer(message.invoke_id);
  if (with_body) Message::fields(writer, message);
  return msr_conn_send_bq(conn, queue);
}

// Reads into a fresh record, so that the fields which this form lacks are empty.
template <class Message>
int recv_body(msr_conn& conn, Message& message) {
  require_known_form(message);
  const uint64_t fn_id = message.fn_id;
  message = {};
  message.fn_id = fn_id;
  v1_reader reader(conn);
  if constexpr (has_invoke_id<Message>) reader(message.invoke_id);
  Message::fields(reader, message);
  return reader.error();
}

void recv_redirect(v1_reader& reader, uint32_t code, orvel_v1_redirect& target) {
  if (code != kGatewayRedirected && code != kGatewayRedirectedTemp) return;
  reader.bytes(target.data(), target.size());
  if (code == kGatewayRedirectedTemp) reader.filler(sizeof(uint64_t));
}

template <class Answer>
int recv_answer(msr_conn& conn, Answer& answer) {
  require_known_form(answer);
  v1_reader reader(conn);
  reader(answer.err);
  if constexpr (has_invoke_id<Answer>) {
    uint64_t invoke_id = 0;
    reader(invoke_id);
    if (!reader.error() && invoke_id != answer.invoke_id) return -KIV_ERR_PROTOCOL;
  }
  if (answer.err == 0) Answer::fields(reader, answer);
  if constexpr (std::derived_from<Answer, v1_redirectable>)
    recv_redirect(reader, answer.err, answer.redirect);
  return reader.error();
}

}  // namespace

#define ORVEL_V1_DEFINE_CODEC(word)                                                               \
  int orvel_onwire_v1req_send_##word(msr_conn& conn, const orvel_onwire_v1req_##word& request) {  \
    return send(conn, request, request.fn_id, true);                                              \
  }                                                                                               \
  int orvel_onwire_v1req_recv_##word(msr_conn& conn, orvel_onwire_v1req_##word& request) {        \
    return recv_body(conn, request);                                                              \
  }                                                                                               \
  int orvel_onwire_v1resp_send_##word(msr_conn& conn, const orvel_onwire_v1resp_##word& answer) { \
    return send(conn, answer, answer.err, answer.err == 0);                                       \
  }                                                                                               \
  int orvel_onwire_v1resp_recv_##word(msr_conn& conn, orvel_onwire_v1resp_##word& answer) {       \
    return recv_answer(conn, answer);                                                             \
  }

ORVEL_V1_MESSAGES(ORVEL_V1_DEFINE_CODEC)

int orvel_onwire_v1resp_send_dirlist_entry(msr_conn& conn,
                                           const orvel_onwire_v1resp_dirlist_entry& entry) {
  require_known_form(entry);
  bufqueue queue;
  v1_writer writer(queue);
  orvel_onwire_v1resp_dirlist_entry::fields(writer, entry);
  return msr_conn_send_bq(conn, queue);
}

int orvel_onwire_v1resp_recv_dirlist_entry(msr_conn& conn,
                                           orvel_onwire_v1resp_dirlist_entry& entry) {
  return recv_body(conn, entry);
}

int orvel_onwire_v1resp_send_dirlist_tail(msr_conn& conn,
                                          const orvel_onwire_v1resp_dirlist& answer) {
  KIV_ASSERT(answer.err == 0);
  return answer.fn_id == kV1DirlistSizesOnly ? msr_conn_send_int(conn, answer.tail) : 0;
}

int orvel_onwire_v1resp_recv_dirlist_tail(msr_conn& conn, orvel_onwire_v1resp_dirlist& answer) {
  KIV_ASSERT(answer.err == 0);
  return answer.fn_id == kV1DirlistSizesOnly ? msr_conn_recv_int(conn, answer.tail) : 0;
}
