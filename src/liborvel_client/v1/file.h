#pragma once

#include <memory>
#include <string>

#include "liborvel_client/records/file_record.h"
#include "liborvel_client/v1/appender.h"
#include "liborvel_client/v1/lock_renewer.h"
#include "liborvel_client/v1/locks.h"
#include "liborvel_client/v1/names.h"
#include "liborvel_client/v1/request.h"

inline constexpr size_t kV1LongestRead = size_t{1} << 31;

// A file that is open under version 1: a name, and a lock that must be kept alive.
struct v1_file final : orvel_file {
  // Holds no lock yet.
  v1_file(orvel_client& its_client, v1_lock_renewer& its_renewer, v1_file_name its_name,
          std::string url, bool for_writing);

  int append(std::span<const iovec> pieces) override { return appender->append(pieces); }
  int sync(uint32_t flags) override;
  int truncate() override { return appender->truncate(); }
  int pread(uint64_t offset, std::span<std::byte> buffer) override;
  int punch_holes(std::span<const orvel_punch_range> ranges, uint64_t end) override;
  int change_lock_level(int level) override;
  int refresh_info() override;
  int get_snapshots(orvel_snapshots& snapshots) override;
  int read_punch_holes_jrnl(uint64_t position, bufqueue& journal) override;
  int close() override;

  v1_lock_renewer& renewer;
  const v1_file_name name;
  v1_lock lock;
  v1_batch reads;
  size_t read_size = kV1LongestRead;      // What a request asks for at most.
  std::unique_ptr<v1_appender> appender;  // Of a write handle that is open.
};

// Readies a file whose lock is held and whose information is known for reads and appends.
std::unique_ptr<orvel_file> orvel_file_init_io(std::unique_ptr<v1_file> file);
