// What an archive costs that has been kept for long. Of a disk image only the changed blocks are
// backed up each day, and what its restore reads is a count, which does not depend on the machine.
// Beside it lie files that are all written anew each day: how much processor time does it take to
// remove one of the days? And if a few files change each day and no day is ever removed, how much
// does the archive take beyond its contents?
//
//     archive_history [DAYS...]       in $TMPDIR; by default 10, 30 and 100
//     archive_history --removals [DAYS...]                   by default 3, 30 and 300
//     archive_history --kept [DAYS...]                       by default 100 and 300

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <set>
#include <string_view>
#include <vector>

#include "history.h"
#include "libvornik/item.h"
#include "libvornik/statistics.h"
#include "libvornik/upkeep.h"
#include "work.h"

namespace {

constexpr const char* kImage = "image";
constexpr uint64_t kImageBytes = 128 << 20;
constexpr uint64_t kBlockBytes = 4096;
constexpr int kChangesADay = 300;
constexpr int kFiles = 5000;

// Stores the whole image on the first day, and then what has changed.
void AddDayOfImage(History& history) {
  std::set<uint64_t> blocks;
  while (history.Days() != 0 && blocks.size() < kChangesADay) {
    blocks.insert(history.Random(kImageBytes / kBlockBytes) * kBlockBytes);
  }
  history.AddDay([&](archive* ar) {
    History::Store(ar, kImage, [&](ar_stream* stream) {
      for (uint64_t at = 0; history.Days() == 0 && at < kImageBytes; at += kBufferBytes) {
        history.Write(stream, at, kBufferBytes);
      }
      for (const uint64_t at : blocks) history.Write(stream, at, kBlockBytes);
    });
  });
}

// Stores all files on the first day, and then the next `changes` of them.
void AddDayOfFiles(History& history, int changes = kFiles) {
  history.AddDay([&](archive* ar) {
    const int first = history.Days() == 0 ? 0 : (history.Days() - 1) * changes;
    const int count = history.Days() == 0 ? kFiles : changes;
    for (int file = first; file < first + count; ++file) {
      History::Store(ar, "folder/" + std::to_string(file % kFiles),
                     [&](ar_stream* stream) { history.Write(stream, 0, 64); });
    }
  });
}

// The seconds of processor time that it takes to remove the slice in the middle.
double RemoveADay(History& history) {
  std::clock_t taken = 0;
  history.Use(AR_MODE_APPEND, [&](archive* ar) {
    const std::clock_t start = std::clock();
    Check(archive_slice_rm(ar, 1 + history.Days() / 2, nullptr), "remove", "a slice");
    taken = std::clock() - start;
  });
  return static_cast<double>(taken) / CLOCKS_PER_SEC;
}

// The bytes that restoring the last day's image reads from the disk.
uint64_t RestoreImage(History& history) {
  uint64_t before = 0, after = 0;
  history.Use(AR_MODE_READONLY, [&](archive* ar) {
    before = archive_get_bytes_read(ar);
    ar_item* item = nullptr;
    Check(archive_item_query(ar, kImage, AR_LATEST_SLICE, &item), "open", kImage);
    std::vector<char> room(kBufferBytes);
    for (uint64_t at = 0; at < kImageBytes; at += room.size()) {
      Check(archive_item_read_simple(item, 0, at, room.data(), kBufferBytes), "restore", kImage);
    }
    Check(archive_item_close(item), "close", kImage);
    after = archive_get_bytes_read(ar);
  });
  return after - before;
}

void TellRestores(kiv_process& process, const std::vector<int>& days) {
  History history(process);
  std::printf("%8s %22s\n", "slices", "read over image size");
  for (int day = 1; day <= days.back(); ++day) {
    AddDayOfImage(history);
    if (std::find(days.begin(), days.end(), day) == days.end()) continue;
    std::printf("%8d %22.2f\n", day, static_cast<double>(RestoreImage(history)) / kImageBytes);
    std::fflush(stdout);
  }
}

void TellRemovals(kiv_process& process, const std::vector<int>& days) {
  std::printf("%8s %22s\n", "slices", "seconds for a removal");
  for (const int count : days) {
    History history(process);
    for (int day = 0; day < count; ++day) AddDayOfFiles(history);
    std::printf("%8d %22.3f\n", count, RemoveADay(history));
    std::fflush(stdout);
  }
}

void TellKept(kiv_process& process, const std::vector<int>& days) {
  History history(process);
  std::printf("%8s %12s %12s\n", "slices", "needed MiB", "kept MiB");
  for (int day = 1; day <= days.back(); ++day) {
    AddDayOfFiles(history, kChangesADay);
    if (std::find(days.begin(), days.end(), day) == days.end()) continue;
    ar_space_usage usage;
    history.Use(AR_MODE_READONLY, [&](archive* ar) { archive_get_space_usage(ar, &usage); });
    const uint64_t kept = usage.total - usage.deallocated;
    std::printf("%8d %12.1f %12.1f\n", day, static_cast<double>(kept - usage.unused) / (1 << 20),
                static_cast<double>(kept) / (1 << 20));
    std::fflush(stdout);
  }
}

}  // namespace

int main(int argc, char** argv) {
  const std::string_view what = argc > 1 ? argv[1] : "";
  auto tell = TellRestores;
  std::vector days{10, 30, 100};
  if (what == "--removals") {
    tell = TellRemovals;
    days = {3, 30, 300};
  } else if (what == "--kept") {
    tell = TellKept;
    days = {100, 300};
  }
  const int first = what.starts_with("--") ? 2 : 1;
  if (first < argc) days.clear();
  for (int i = first; i < argc; ++i) days.push_back(std::atoi(argv[i]));

  kiv_process process;
  Check(kiv_process_start(process, "archive_history"), "start", "the event loop");
  tell(process, days);
}
