// What an open file consists of.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "libkiv_io/poisoned.h"
#include "liborvel_client/file.h"
#include "liborvel_client/v1/appender.h"
#include "liborvel_client/v1/locks.h"
#include "liborvel_client/v1/names.h"
#include "liborvel_client/v1/request.h"

struct orvel_file : poisoned_when_freed {
  // Counts as one of the client's open files from here on, but holds no lock yet.
  orvel_file(orvel_client& its_client, v1_file_name its_name, std::string url, bool for_writing);
  ~orvel_file();

  const char* tag() const { return log_tag.c_str(); }

  orvel_client& client;
  const v1_file_name name;
  const std::string path;  // The URL, for the log.
  const bool writable;
  bool is_proxy = false;
  std::string log_tag;

  orvel_file_info info;        // Its size is what the gateway has acknowledged.
  uint64_t append_offset = 0;  // That size, and what the appender still holds.
  bool is_changing = false;    // An append, a sync or a truncation is running.
  bool is_closing = false;

  v1_lock lock;
  v1_batch reads;
  std::unique_ptr<v1_appender> appender;  // Of a write handle that is open.
};

// Readies a file whose lock is held and whose information is known for reads and appends, and hands
// it to the caller of an open function.
orvel_file* orvel_file_init_io(std::unique_ptr<orvel_file> file);
