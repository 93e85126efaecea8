// A writer for tests of crashes: it does at random all that changes an archive, and tells
// beforehand what a crash may leave.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "libvornik/archive/testing/test_archive.h"

// All that an archive shows, in one line: the description, and each slice's names with the sums of
// their bytes. A failure shows as a line that no whole archive has.
std::string Picture(archive* ar);

// Three finished slices of one chain, for a `BusyWriter` to export.
void FillExportSource(archive* source);

class BusyWriter {
 public:
  enum Work {
    kBackups,  // Slices, items, checkpoints and new chains. No older commit is damaged by those.
    kUpkeep,   // Also removal, clean-up, punching and export.
  };
  // With `confirmed` the archive has promised this picture. Without, a crash may leave it from now
  // on, and until the next that is confirmed.
  using Tell = std::function<void(const std::string& picture, bool confirmed)>;

  // Takes the archive as it finds it. Makes its trees merge after a few entries.
  BusyWriter(archive* ar, archive* export_source, Work work, uint64_t seed, Tell tell);

  // One piece of work, which ends committed. Gives the first failure.
  int Step();
  // The same, but it goes on with what was interrupted: the open slice, or the export.
  int Continue();

  struct Slice {
    uint64_t time = 0;  // Names it, also as a copy.
    bool open = false;
    std::map<std::string, size_t> sums;
  };
  struct State {
    std::string description;
    std::vector<Slice> slices;
  };

 private:
  uint64_t Below(uint64_t limit) { return random_() % limit; }
  bool HasOpenSlice() const { return !state_.slices.empty() && state_.slices.back().open; }
  // Tells that the state may last from now on, runs `make_it_last`, and tells that it does.
  int Confirm(const std::function<int()>& make_it_last);
  int Commit();

  int CreateSlice();
  int PutItem(const std::string& name, const std::string& bytes);
  int WriteItems();
  int WriteBesideAutocommits();
  int Finish();
  int Remove(size_t index);
  int CleanUp();
  int Export(uint64_t time);

  archive* const ar_;
  archive* const source_;
  const Work work_;
  std::mt19937_64 random_;
  const Tell tell_;
  State state_;
};
