#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "liborvel_client/records/file_record.h"
#include "liborvel_client/v2/appender.h"
#include "liborvel_client/v2/handle.h"

// A file that is open under version 2: a handle, which is got anew whenever the session is lost.
struct v2_file final : orvel_file {
  // Has no handle yet.
  v2_file(orvel_client& its_client, std::string gateway_path, std::string url, bool for_writing);

  // Opens the file, waiting while another holds it. `flags` are those of orvel_file_open.
  int orvel_v2_file_open_and_stat(int flags);
  // One attempt.
  int orvel_open_replica_and_stat(const orvel_req_open_replica& replica);

  int append(std::span<const iovec> pieces) override {
    return appender->orvel_v2_file_pwrite(pieces);
  }
  int sync(uint32_t flags) override { return appender->orvel_v2_file_sync(flags); }
  int truncate() override;
  int pread(uint64_t offset, std::span<std::byte> buffer) override;
  int punch_holes(std::span<const orvel_punch_range> ranges, uint64_t end) override;
  int change_lock_level(int level) override;
  int refresh_info() override { return 0; }
  int get_snapshots(orvel_snapshots& snapshots) override {
    return orvel_v2_file_get_snapshots(snapshots);
  }
  int read_punch_holes_jrnl(uint64_t position, bufqueue& journal) override {
    return orvel_v2_file_read_punch_holes_jrnl(position, journal);
  }
  int close() override;

  // 0, or the appender's failure, which ends the file's life for all but the close.
  int error() const { return appender ? appender->error() : 0; }

  // Returns 0 when the handle is good in the present session, and has been given all that was
  // appended. -KIV_ERR_LOCKED, once, if the file has changed while a read handle was lost.
  int wait_reopened();

  // Runs `attempt`, each time with such a handle, for as long as it meets errors that may pass.
  int with_handle(const std::function<int()>& attempt);

  v2_handle handle;
  std::optional<v2_appender> appender;  // Of a write handle that is open.
  kiv_co_mutex lone_read;               // Held by the only read over links that break early.

 private:
  int reopen_once();
  int reopen_read();
  int orvel_v2_file_advance_rgen();
  int orvel_v2_file_punch_holes(std::span<const orvel_punch_range> ranges);
  int orvel_v2_file_get_snapshots(orvel_snapshots& snapshots);
  int orvel_v2_file_read_punch_holes_jrnl(uint64_t position, bufqueue& journal);

  kiv_co_mutex reopen_mutex_;
};
