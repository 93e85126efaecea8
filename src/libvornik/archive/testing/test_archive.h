// Archives for tests, on each of the three storages. All of it is made, used and ends in a
// coroutine, such as the body of a CO_TEST:
//
//     TestStorage storage;
//     TestArchive ar(storage);        // New, in append mode.
//     archive_set_meta(ar, ...);
//     ar.Reopen(AR_MODE_READONLY);    // Closes, and opens again with an empty page cache.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <memory>
#include <ostream>
#include <string>

#include "libkiv_io/testing/co_test.h"
#include "libvornik/archive.h"
#include "libvornik/archive/record.h"
#include "tests/support/temp_dir.h"

namespace TestSupport {
class StandIn;
}

enum class Storage { kFolder, kService, kObjects };
inline constexpr Storage kAllStorages[] = {Storage::kFolder, Storage::kService, Storage::kObjects};
std::ostream& operator<<(std::ostream& out, Storage storage);

// An empty directory: a local one, one of the stand-in service (which takes a moment to start), or
// one of the stand-in object store.
class TestStorage {
 public:
  explicit TestStorage(Storage kind = Storage::kFolder);
  // The directory of another TestStorage, also in another process, through a connection of its own.
  explicit TestStorage(const std::string& address);
  TestStorage(const TestStorage&) = delete;
  TestStorage& operator=(const TestStorage&) = delete;
  ~TestStorage();

  Storage kind() const { return kind_; }
  ar_io_dir* dir() const { return dir_; }
  operator ar_io_dir*() const { return dir_; }
  const std::string& address() const { return address_; }
  // Only for the one that has started it.
  TestSupport::StandIn& service() const { return *service_; }

  // Where a file or an object lies on this machine.
  std::string Path(const std::string& name) const { return folder_ + '/' + name; }
  // The bytes of all of them, by name.
  std::map<std::string, std::string> Files() const;

 private:
  void Connect();

  std::unique_ptr<TestSupport::TempDir> temp_;
  std::unique_ptr<TestSupport::StandIn> service_;
  std::string address_;
  Storage kind_ = Storage::kFolder;
  std::string folder_;
  ar_io_dir* dir_ = nullptr;
};

// Owns an archive. If it is open at the end, it is closed, and that must give 0.
class TestArchive {
 public:
  static constexpr const char* kName = "test.qmrf";
  using Configure = std::function<void(archive*)>;

  // Not open yet.
  TestArchive() = default;
  // Opens it; a failure fails the test and ends the program, since nothing could follow.
  explicit TestArchive(ar_io_dir* dir, uint32_t mode = AR_MODE_APPEND | AR_OPEN_CREATE,
                       Configure configure_each = {});
  TestArchive(const TestArchive&) = delete;
  TestArchive& operator=(const TestArchive&) = delete;
  ~TestArchive();

  // Each open begins with a new `archive`.
  archive* get() const { return ar_; }
  operator archive*() const { return ar_; }
  archive* operator->() const { return ar_; }

  int Open(ar_io_dir* dir, uint32_t mode, uint32_t volume = AR_ANY_VOLUME,
           uint64_t offset = AR_NO_OFFSET);
  int Close();
  // Closes it without a commit, as a killed writer would leave it but for what is still queued.
  void Abandon();
  // Closes it, if it is open, and opens it with an empty page cache; both must give 0.
  void Reopen(uint32_t mode);

  std::string name = kName;
  // Is called before each open: for the split size, the cipher engine and so on.
  Configure configure;
  ar_error error;  // Of the last open or close.

 private:
  void MustOpen(ar_io_dir* dir, uint32_t mode);

  archive* ar_ = nullptr;
  ar_io_dir* dir_ = nullptr;
};

// For `TestArchive::configure`.
inline TestArchive::Configure SplitAt(uint64_t bytes) {
  return [bytes](archive* ar) { archive_set_split_size(ar, bytes); };
}

// Drops all cached pages that nobody holds, so that what is read next comes from the storage.
void EmptyPageCache();
