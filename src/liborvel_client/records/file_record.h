#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "libkiv_io/poisoned.h"
#include "liborvel_client/file.h"

// An open file: what it has in every version of the protocol, and the operations that each version
// supplies. They are those of file.h, which has checked their arguments.
struct orvel_file : poisoned_when_freed {
  // Counts as one of the client's open files from here on.
  orvel_file(orvel_client& its_client, std::string url, bool for_writing);
  virtual ~orvel_file();

  virtual int append(std::span<const iovec> pieces) = 0;
  virtual int sync(uint32_t flags) = 0;
  virtual int truncate() = 0;
  virtual int pread(uint64_t offset, std::span<std::byte> buffer) = 0;
  // `end` is where the last of the ranges ends.
  virtual int punch_holes(std::span<const orvel_punch_range> ranges, uint64_t end) = 0;
  virtual int change_lock_level(int level) = 0;
  // Brings `info` up to date, if others can have changed the file.
  virtual int refresh_info() = 0;
  virtual int get_snapshots(orvel_snapshots& snapshots) = 0;
  virtual int read_punch_holes_jrnl(uint64_t position, bufqueue& journal) = 0;
  // Drops what is not synced, and gives the file back to the gateway.
  virtual int close() = 0;

  const char* tag() const { return log_tag.c_str(); }

  orvel_client& client;
  const std::string path;  // The URL, for the log.
  const bool writable;
  const size_t memory_need;  // What its data may take at once.
  bool is_proxy = false;
  std::string log_tag;
  std::optional<std::string> open_path;  // The caller's, of a handle that orvel_file_open has made.

  orvel_file_info info;        // Its size is what the gateway has confirmed.
  uint64_t append_offset = 0;  // That size, and what the appender still holds.
  bool is_changing = false;    // An append, a sync or a truncation is running.
  bool is_closing = false;
};

// The size of all the pieces; -KIV_ERR_INVALID_PARAMS from 2 GiB on.
int get_iov_size(std::span<const iovec> pieces);
