// One request of protocol version 1, from taking a connection to giving it back. Nothing here sets
// a deadline or repeats a request: that is the operation's business (connect/retry.h).
//
//     const v1req_ptr req = v1req_alloc(client);
//     const int result = v1req_call(*req, request, answer);
#pragma once

#include <concepts>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "libkiv_io/locks.h"
#include "libkiv_io/log.h"
#include "libkiv_io/poisoned.h"
#include "liborvel_client/v1/messages.h"

struct orvel_client;

// The reads of one file. They are sent back to back on one connection and answered in order.
struct v1_batch {
  cd_list requests;    // In the order of sending.
  kiv_co_mutex mutex;  // Held while a request is being sent.
};

struct v1req : poisoned_when_freed {
  v1req(orvel_client& its_client, std::string its_tag);
  // Gives the connection back. It is closed if the request has an error, so whoever stops before
  // the end of an answer must have set one.
  ~v1req();

  orvel_client& client;
  cd_list link;              // In the session's list, or in its batch.
  msr_conn* conn = nullptr;  // While the request runs.
  uint64_t seq = 0;          // The request's number.
  uint64_t fn_id = 0;
  bufqueue args;              // The body, until it is sent.
  int err = 0;                // The first failure.
  const std::string tag;      // The file's log tag, or empty.
  v1_batch* batch = nullptr;  // The batch that a stream request is to join.
  bool was_sent = false;      // Some of it may have reached the gateway.
  uint32_t gateway_code = 0;  // The refusal, if there was one.
};

using v1req_ptr = std::unique_ptr<v1req>;

inline v1req_ptr v1req_alloc(orvel_client& client, std::string tag = {}) {
  return std::make_unique<v1req>(client, std::move(tag));
}

// Logs a line that begins with the request's tag and number.
#define v1req_log(req, level, format, ...) \
  kiv_co_log(level, "%srq#%ju: " format, (req).tag.c_str(), (req).seq __VA_OPT__(, ) __VA_ARGS__)

// Records `error` unless the request has one, and returns it.
int v1req_set_err(v1req& req, int error);

// Passes on a result (0 or a count gives 0), having recorded it if it is an error.
inline int v1req_note(v1req& req, int result) {
  return result < 0 ? v1req_set_err(req, result) : 0;
}

// Records a gateway code other than 0 as the request's error; returns its negated runtime number.
int v1req_note_code(v1req& req, uint32_t code);

// Both get a connection, send `fn_id` and `args`, and read the envelope of the answer. After 0 the
// answer's body comes next.
int v1req_get_short(v1req& req);
int v1req_get_stream(v1req& req);

// The same on a connection that the caller has taken from the pool. The request gives it back.
int v1req_get_short_conn(v1req& req, msr_conn& conn);
int v1req_get_stream_conn(v1req& req, msr_conn& conn);

// Single fields on the request's connection (session/conn_io.h). A failure is also recorded.

int v1req_put_int(v1req& req, std::unsigned_integral auto value) {
  return v1req_note(req, msr_conn_send_int(*req.conn, value));
}
inline int v1req_put_string(v1req& req, std::string_view text) {
  return v1req_note(req, msr_conn_send_string(*req.conn, text));
}
inline int v1req_put_data(v1req& req, std::span<const iovec> pieces) {
  return v1req_note(req, msr_conn_writev(*req.conn, pieces));
}
inline int v1req_put_bq(v1req& req, bufqueue& queue) {
  return v1req_note(req, msr_conn_send_bq(*req.conn, queue));
}
int v1req_get_int(v1req& req, std::unsigned_integral auto& value) {
  return v1req_note(req, msr_conn_recv_int(*req.conn, value));
}
inline int v1req_get_string(v1req& req, std::string& text) {
  return v1req_note(req, msr_conn_recv_string(*req.conn, text, kV1MaxStringSize));
}
inline int v1req_get_u8list(v1req& req, std::vector<uint8_t>& bytes) {
  std::string text;
  if (const int error = v1req_get_string(req, text)) return error;
  bytes.assign(text.begin(), text.end());
  return 0;
}

// Reads a body, or a record that follows one.
template <class Record>
int v1req_get_fields(v1req& req, Record& record) {
  v1_reader reader(*req.conn, v1_reader::text_limit::kMaxStringSize);
  Record::fields(reader, record);
  return v1req_note(req, reader.error());
}

// What the log says when the two halves of a call fail.
struct v1_failure_texts {
  const char* send = "failed to send the request";
  const char* receive = "failed to receive a response";
};

// Returns `result`, having logged `text` if it is an error.
int v1req_log_failure(const v1req& req, const char* text, int result);

// Sends `request`, followed by whatever `args` holds already, and reads the body of its answer.
// -KIV_ERR_INVALID_PARAMS for a name or a path that is longer than a gateway takes.
template <class Request, class Answer>
int v1req_call(v1req& req, const Request& request, Answer& answer,
               const v1_failure_texts& texts = {}) {
  bufqueue body;
  v1_writer writer(body);
  Request::fields(writer, request);
  // The gateway would close the connection, and each new one too.
  if (!writer.ok())
    return v1req_log_failure(req, texts.send, v1req_set_err(req, -KIV_ERR_INVALID_PARAMS));
  bufqueue_splice_head(req.args, body);
  req.fn_id = request.fn_id;
  const int result =
      std::derived_from<Answer, v1_short_answer> ? v1req_get_short(req) : v1req_get_stream(req);
  if (result != 0) return v1req_log_failure(req, texts.send, result);
  return v1req_log_failure(req, texts.receive, v1req_get_fields(req, answer));
}

// The same for a short request whose answer has no body.
template <class Request>
int v1req_call(v1req& req, const Request& request) {
  v1_short_answer answer;
  const int result = v1req_call(req, request, answer);
  if (result == 0) v1req_log(req, KIV_LOG_INFO, "resp = {}");
  return result;
}
