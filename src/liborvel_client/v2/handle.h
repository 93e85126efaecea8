#pragma once

#include <cstdint>
#include <string>

#include "liborvel_client/records/file_record.h"
#include "liborvel_client/v2/call.h"
#include "liborvel_client/v2/messages.h"

// The gateway's handle of an open file. It means something only in the session that gave it: in
// another, the same number is some other file. So every request that names it is made by `request`.
class v2_handle {
 public:
  // `path` is the gateway's.
  v2_handle(orvel_file& file, std::string path);
  ~v2_handle();

  // One attempt each. Success gives the file its information, and makes the handle usable.
  int orvel_v2_file_open_read();
  int orvel_v2_file_open_write(int open_flags);
  int orvel_v2_open_replica_and_stat(const orvel_req_open_replica& replica);
  // For a write handle that needs it. The file's size becomes what the gateway has of it.
  // `writer` is cancelled when the file will not be claimed again.
  int orvel_v2_file_claim_write_opened(const kiv_context_ref& writer);

  // A handle that is lost, with its session or without an answer, counts as closed, and so does one
  // that the gateway keeps refusing to close for now. The caller's deadline ends only the wait.
  int orvel_v2_file_close();

  bool needs_reopen() const;
  // Unless the handle has been replaced since `opening`.
  void mark_needs_reopen(unsigned opening) { is_stale_ = is_stale_ || opening == opening_; }

  // A request, below `parent`, that fails with -KIV_ERR_SESSION_LOST rather than go into another
  // session.
  msr_ereq_ref request(kiv_context* parent = kiv_co_ctx()) const;

  // v2_call with such a request. A handle that the gateway says is lost needs reopening then.
  template <class Response = v2_ignored_response>
  int call(const msr_ereq_ref& req, const auto& message, Response&& response = {}) {
    const unsigned opening = opening_;
    const int result = v2_call(req, message, response);
    if (result == -KIV_ERR_SESSION_LOST && req->answered) mark_needs_reopen(opening);
    return result;
  }

  const std::string& path() const { return path_; }
  // Tells the handles that the file has had apart, which their numbers do not.
  unsigned opening() const { return opening_; }

  uint64_t h = 0;
  uint64_t rgen = 0;  // Changes when what has been read may have changed.
  uint64_t wgen = 0;

 private:
  int open_for_writing(const auto& message);
  int close_once(bool& is_refused_for_now);
  // Takes over the handle that `req` has brought.
  void adopt(const msr_ereq& req, const auto& response, uint64_t size);

  orvel_file& file_;
  const std::string path_;
  orvel_wtoken wtoken_{};
  uint32_t reset_gen_ = 0;
  unsigned opening_ = 0;
  bool is_stale_ = true;
};
