// The archive record. It only owns its members, and names their types without including them, so
// that every room may include it; a source includes the headers of the members that it uses.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>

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

// The fatal report for whoever uses an archive that is not open.
[[noreturn]] void ar_report_not_open();

// A member that there is a use for only from the beginning of an archive's open to the end of its
// close. Whoever reaches for it at another time gets the report, so no call has to ask first.
template <class Member>
class ar_while_open {
 public:
  ar_while_open(const bool& in_use, std::unique_ptr<Member> member)
      : in_use_(in_use), member_(std::move(member)) {}

  Member* operator->() const {
    if (!in_use_) ar_report_not_open();
    return member_.get();
  }
  Member& operator*() const { return *operator->(); }
  Member* at_any_time() const { return member_.get(); }

 private:
  const bool& in_use_;
  std::unique_ptr<Member> member_;
};

// `archive_alloc` makes the members in this order, and none is null until `archive_free`.
struct archive {
  archive();
  archive(const archive&) = delete;
  archive& operator=(const archive&) = delete;
  ~archive();

  kiv_process* const process;
  bool in_use = false;  // `opened`, or on the way there or back.
  bool opened = false;

  std::unique_ptr<ar_io> io;

  // state/
  std::unique_ptr<ar_settings> settings;
  std::unique_ptr<ar_transactions> transactions;
  std::unique_ptr<ar_named_locks> locks;
  std::unique_ptr<ar_position> position;
  ar_while_open<ar_maps> maps;
  std::unique_ptr<ar_throttle> throttle;
  std::unique_ptr<ar_statistics> statistics;
  ar_while_open<ar_keys> keys;

  std::unique_ptr<ar_space> space;
  ar_while_open<ar_slices> slices;
  std::unique_ptr<ar_segments> segments;
  ar_while_open<ar_items> items;
  std::unique_ptr<ar_autocommit> autocommit;

  // Set while the format is to be upgraded before the first change.
  int (*pending_upgrade)(archive*) = nullptr;
};

ar_io_read_queue* archive_io_read_queue(archive* ar);
