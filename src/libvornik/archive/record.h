// The archive record. It only owns its members, and names their types without including them, so
// that every room may include it; a source includes the headers of the members that it uses.
#pragma once

#include <cstdint>
#include <memory>

#include "libvornik/archive.h"

struct ar_io;
struct ar_io_read_queue;
struct ar_settings;
class ar_transactions;
struct ar_named_locks;
class ar_position;
class ar_maps;
class ar_throttle;
class ar_statistics;
class ar_keys;
class ar_space;
class ar_slices;
class ar_segments;
class ar_items;
class ar_autocommit;

// `archive_alloc` makes the members in this order, and none is null until `archive_free`.
struct archive {
  archive();
  archive(const archive&) = delete;
  archive& operator=(const archive&) = delete;
  ~archive();

  kiv_process* const process;
  bool opened = false;

  std::unique_ptr<ar_io> io;

  // state/
  std::unique_ptr<ar_settings> settings;
  std::unique_ptr<ar_transactions> transactions;
  std::unique_ptr<ar_named_locks> locks;
  std::unique_ptr<ar_position> position;
  std::unique_ptr<ar_maps> maps;
  std::unique_ptr<ar_throttle> throttle;
  std::unique_ptr<ar_statistics> statistics;
  std::unique_ptr<ar_keys> keys;

  std::unique_ptr<ar_space> space;
  std::unique_ptr<ar_slices> slices;
  std::unique_ptr<ar_segments> segments;
  std::unique_ptr<ar_items> items;
  std::unique_ptr<ar_autocommit> autocommit;

  // Set while the format is to be upgraded before the first change.
  int (*pending_upgrade)(archive*) = nullptr;
};

ar_io_read_queue* archive_io_read_queue(archive* ar);
