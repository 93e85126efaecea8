#pragma once

#include <cstdint>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "libvornik/handles.h"

// A directory in memory that promises no more than a disk does: what was not synced may be there
// after a power cut, or not, or in part. It is made, used and ends in coroutines.
//
//     disk.DieAfter(20);
//     ...write until calls fail, and close all files...
//     disk.CutPower();  // Or `Revive`, if only the writer was killed.
class VolatileDisk {
 public:
  enum Kind {
    // Keeps any of the unsynced pages, some torn, and any of the unsynced changes of names.
    kLocal,
    // Has one volume, which can only grow, and keeps what was written up to any byte.
    kAppendOnly,
  };

  struct Change {
    enum { kWrite, kPunch, kResize } what;
    uint64_t offset;  // For `kResize` the size.
    std::string bytes;
  };
  struct File {
    std::string seen;
    std::string durable;
    std::vector<Change> unsynced;
  };
  using Names = std::map<std::string, int>;
  struct State {
    std::map<int, File> files;
    Names seen;
    Names durable;
    std::vector<std::pair<std::string, int>> unsynced;  // 0 for a name that was removed.
  };

  VolatileDisk(Kind kind, uint64_t seed);
  VolatileDisk(const VolatileDisk&) = delete;
  VolatileDisk& operator=(const VolatileDisk&) = delete;
  ~VolatileDisk();

  // The test may change its features and slots.
  ar_io_dir* dir() const { return handle_; }

  // So many more changes and syncs succeed. Of the next a part may be done; it fails, and so does
  // every call after it.
  void DieAfter(int calls) { calls_left_ = calls; }
  // The same, but it holds out until a file is to be synced.
  void DieInSyncAfter(int calls) { calls_left_ = calls, dies_in_sync_ = true; }
  bool dead() const { return dead_; }
  // Works again, and has lost nothing: what was unsynced still is.
  void Revive();
  // Works again, with what has happened to reach the disk.
  void CutPower();

  // No exclusive lock can be had.
  bool has_reader = false;
  // May be saved and put back while no file is open.
  State state;

 private:
  struct Slots;

  bool Chance(double probability) { return std::bernoulli_distribution(probability)(random_); }
  void KeepAnyPages(File& file, double share);
  void KeepBeginning(File& file);

  const Kind kind_;
  std::mt19937_64 random_;
  ar_io_dir* const handle_;
  int64_t calls_left_ = INT64_MAX;
  bool dies_in_sync_ = false;
  bool dead_ = false;
  int last_file_ = 0;
  int open_files_ = 0;
};
