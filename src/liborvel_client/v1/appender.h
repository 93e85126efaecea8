#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <span>

#include "libkiv_io/bufqueue.h"
#include "libkiv_io/waits.h"
#include "liborvel_client/v1/request.h"

struct v1_file;

// The writing side of an open file: a coroutine that streams what was appended to the gateway, and
// keeps every byte until the gateway has acknowledged it.
//
//     0 ············· file.info.size ·············· ················ file.append_offset
//      acknowledged:   unconfirmed_: sent, and kept  u_tx_: not sent
//      on its disk     to be sent again              yet
//
// Only an acknowledgement moves file.info.size. That bytes have arrived at the gateway does not:
// they may not be on its disk yet. A proxy handle keeps nothing that it has sent, so its size moves
// at once, and it cannot recover from a break.
//
// The first failure is final, and every later call returns it.
class v1_appender {
 public:
  explicit v1_appender(v1_file& file);
  // Stops the coroutine, and drops what has not been acknowledged.
  ~v1_appender();

  // Waits for memory, takes a copy of the pieces, and returns their size.
  int append(std::span<const iovec> pieces);

  // Returns 0 once all that has been appended so far is acknowledged.
  int sync();

  int truncate();

  // 0, or the failure. A proxy handle tells it once, and from then on that its lease is gone.
  int report_error();

  bool is_idle() const { return acknowledged_ == accepted_; }

  // The bytes beyond file.info.size that are still here, and a copy of some of them.
  uint64_t size_in_memory() const;
  void copy_from_memory(uint64_t offset, std::span<std::byte> buffer) const;

 private:
  // The callers' side.
  int orvel_u_tx_write(std::span<const iovec> pieces, uint32_t size);

  // The coroutine's side.
  void appender_co();
  int run_request();
  int start(v1req_ptr& req);
  int send_samples(v1req& req);
  int send_sample(v1req& req, bool flush, bool& was_last);
  int force_sync(v1req& req);
  bool cork(const v1req& req);
  int resend_unconfirmed_data();
  int resend_unconfirmed_chunk(uint64_t& arrived);

  void set_next_sample_size(uint32_t size);
  void drop_unconfirmed(uint32_t size);
  void acknowledge(uint64_t size);
  void mark_failed(int error);
  void clear_u_tx();

  v1_file& file_;
  bufqueue u_tx_;
  bufqueue unconfirmed_;
  int error_ = 0;

  // Counts of bytes since the file was opened.
  uint64_t accepted_ = 0;
  uint64_t sent_ = 0;
  uint64_t acknowledged_ = 0;
  uint64_t sync_target_ = 0;  // Somebody waits until so many are acknowledged.

  // The terms of the open request.
  uint32_t next_sample_size_ = 0;
  uint32_t typical_sample_size_ = 0;
  uint32_t window_ = 0;  // The request ends when so much is unconfirmed.

  kiv_co_waitqueue appender_wq_;
  kiv_co_waitqueue writers_wq_;
  kiv_co_waitqueue sync_wq_;
  kiv_context_ref context_;
  kiv_co_ref coroutine_;
};
