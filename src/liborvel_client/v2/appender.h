#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>
#include <deque>
#include <span>
#include <vector>

#include "liborvel_client/memory/rlimit.h"
#include "liborvel_client/session/bytes.h"
#include "liborvel_client/session/connection.h"

struct v2_file;

inline constexpr size_t orvel_get_write_size() { return 256 << 10; }

// The writing side of an open file. It keeps every byte until the gateway has said that it is on
// its disk, since a gateway that loses the session may lose the rest with it.
//
//     0 ············· file.info.size ·············· submitted_ ·········· file.append_offset
//      on the disk     given to the session under    waiting for a
//                      the present handle            handle or for room
//
// The callers submit the writes themselves, which keeps them to the pace of the link. The writes
// then belong to the appender, and a coroutine takes their answers in order.
//
// The first failure is final. It cancels all that is on its way, and waits for nothing.
class v2_appender {
 public:
  explicit v2_appender(v2_file& file);
  ~v2_appender();

  // Drops what is not on the disk, and waits for the appender's coroutines. Call before it goes.
  void orvel_v2_appender_fini();

  // Waits for memory, takes a copy of the pieces, submits it, and returns its size.
  int orvel_v2_file_pwrite(std::span<const iovec> pieces);

  // Returns 0 once all that has been appended so far is on the disk.
  int orvel_v2_file_sync(uint32_t flags);

  // One attempt to claim the handle if it is lost, and to submit all that it has not been given.
  // Under the file's reopen mutex.
  int reopen_write();

  // Copies bytes that lie between the file's size and its append offset.
  void pread_from_appender(uint64_t offset, std::span<std::byte> buffer) const;

  int error() const { return error_; }

 private:
  struct write_req {
    uint64_t end() const { return offset + data.size(); }

    uint64_t offset;
    msr_bytes data;
  };
  struct submission {
    msr_ereq_ref request;
    uint64_t end;
  };

  int wait_can_write(size_t size);
  int pwrite_bqs(msr_bytes data);
  int write_reqs_resubmit();
  int write_req_submit(write_req write);
  int write_reqs_wait_co();
  void take_answer(const msr_ereq& req, int result);

  int orvel_v2_file_sync_once(uint32_t flags);
  void wait_for_answers(uint64_t offset);
  kiv_co_ref orvel_v2_file_start_reclaim_memory();

  int advance_last_sync_offset(uint64_t offset);
  void cancel_confirmed_requests(uint64_t offset);
  void write_queue_shrink(uint64_t offset);
  std::deque<write_req>::const_iterator write_at(uint64_t offset) const;

  void appender_cancel_submissions(int error, const char* reason);
  // Returns the error that stays.
  int appender_mark_failed(int error);
  // The same without a word in the log, for an appender that has no error yet.
  void __appender_mark_failed(int error);

  v2_file& file_;
  const kiv_context_ref context_;
  kiv_rlimit_user memory_;
  int error_ = 0;
  int refusal_ = 0;  // How the gateway has answered the last write; 0 once it has taken it.

  std::deque<write_req> writes_;  // From the file's size to its append offset, without a gap.
  uint64_t submitted_;
  std::deque<submission>
      in_flight_;                    // Whose answers have not been taken, in the order of the file.
  std::vector<msr_ereq_ref> syncs_;  // Those that are being waited for.
  kiv_co_ref write_wait_co_;
  kiv_co_waitqueue answers_wq_;
};
