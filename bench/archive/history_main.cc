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
#include <filesystem>
#include <functional>
#include <set>
#include <string_view>
#include <vector>

#include "libkiv_io/random.h"
#include "libvornik/item.h"
#include "libvornik/slice.h"
#include "libvornik/statistics.h"
#include "libvornik/stream.h"
#include "libvornik/upkeep.h"
#include "session.h"
#include "tests/support/temp_dir.h"
#include "work.h"

namespace {

constexpr const char* kImage = "image";
constexpr uint64_t kImageBytes = 128 << 20;
constexpr uint64_t kBlockBytes = 4096;
constexpr int kChangesADay = 300;
constexpr int kFiles = 5000;

// An archive in a folder that changes its name between two uses, so that the second finds nothing
// in the page cache.
class History {
 public:
  explicit History(kiv_process& process) : process_(process) {}

  // Stores the whole image on the first day, and then what has changed.
  void AddDayOfImage() {
    std::set<uint64_t> blocks;
    while (days_ != 0 && blocks.size() < kChangesADay) {
      blocks.insert(kiv_random(random_) % (kImageBytes / kBlockBytes) * kBlockBytes);
    }
    Use(AR_MODE_APPEND | AR_OPEN_CREATE, [&](archive* ar) {
      StartSlice(ar);
      Store(ar, kImage, [&](ar_stream* stream) {
        for (uint64_t at = 0; days_ == 0 && at < kImageBytes; at += kBufferBytes) {
          Write(stream, at, kBufferBytes);
        }
        for (const uint64_t at : blocks) Write(stream, at, kBlockBytes);
      });
      Check(archive_slice_finish(ar), "finish", "a slice");
    });
    ++days_;
  }

  // Stores all files on the first day, and then the next `changes` of them.
  void AddDayOfFiles(int changes = kFiles) {
    Use(AR_MODE_APPEND | AR_OPEN_CREATE, [&](archive* ar) {
      StartSlice(ar);
      for (int left = days_ == 0 ? kFiles : changes; left > 0; --left) {
        Store(ar, "folder/" + std::to_string(next_file_++ % kFiles),
              [&](ar_stream* stream) { Write(stream, 0, 64); });
      }
      Check(archive_slice_finish(ar), "finish", "a slice");
    });
    ++days_;
  }

  // The seconds of processor time that it takes to remove the slice in the middle.
  double RemoveADay() {
    std::clock_t taken = 0;
    Use(AR_MODE_APPEND, [&](archive* ar) {
      const std::clock_t start = std::clock();
      Check(archive_slice_rm(ar, 1 + days_ / 2, nullptr), "remove", "a slice");
      taken = std::clock() - start;
    });
    return static_cast<double>(taken) / CLOCKS_PER_SEC;
  }

  ar_space_usage Usage() {
    ar_space_usage usage;
    Use(AR_MODE_READONLY, [&](archive* ar) { archive_get_space_usage(ar, &usage); });
    return usage;
  }

  // The bytes that restoring the last day's image reads from the disk.
  uint64_t Restore() {
    uint64_t before = 0, after = 0;
    Use(AR_MODE_READONLY, [&](archive* ar) {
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

 private:
  void Use(uint32_t mode, const std::function<void(archive*)>& work) {
    const std::string path = folder_ / std::to_string(uses_ + 1);
    if (uses_ == 0) {
      std::filesystem::create_directory(path);
    } else {
      std::filesystem::rename(folder_ / std::to_string(uses_), path);
    }
    ++uses_;
    const Session session(process_, path, mode);
    run_in(process_, [&] { work(session.Archive()); });
  }

  void StartSlice(archive* ar) const {
    Check(archive_slice_create(ar, days_ == 0 ? AR_SLICE_FULL : AR_SLICE_INCREMENTAL), "create",
          "a slice");
  }

  static void Store(archive* ar, const std::string& name,
                    const std::function<void(ar_stream*)>& write) {
    ar_item* item = nullptr;
    Check(archive_item_add(ar, name, 0, &item), "open", name);
    ar_stream* stream = nullptr;
    Check(archive_item_get_write_stream(item, 0, &stream), "open", name);
    write(stream);
    Check(archive_stream_close(stream), "close", name);
    Check(archive_item_complete(item), "complete", name);
    Check(archive_item_close(item), "close", name);
  }

  void Write(ar_stream* stream, uint64_t at, uint32_t size) {
    std::vector<uint64_t> words(size / sizeof(uint64_t));
    std::generate(words.begin(), words.end(), [&] { return kiv_random(random_); });
    Check(archive_stream_write(stream, at, words.data(), size, 0), "write", kImage);
  }

  kiv_process& process_;
  const TestSupport::TempDir folder_;
  kiv_rng random_;
  int days_ = 0;
  int next_file_ = 0;
  int uses_ = 0;
};

void TellRestores(kiv_process& process, const std::vector<int>& days) {
  History history(process);
  std::printf("%8s %22s\n", "slices", "read over image size");
  for (int day = 1; day <= days.back(); ++day) {
    history.AddDayOfImage();
    if (std::find(days.begin(), days.end(), day) == days.end()) continue;
    std::printf("%8d %22.2f\n", day, static_cast<double>(history.Restore()) / kImageBytes);
    std::fflush(stdout);
  }
}

void TellRemovals(kiv_process& process, const std::vector<int>& days) {
  std::printf("%8s %22s\n", "slices", "seconds for a removal");
  for (const int count : days) {
    History history(process);
    for (int day = 0; day < count; ++day) history.AddDayOfFiles();
    std::printf("%8d %22.3f\n", count, history.RemoveADay());
    std::fflush(stdout);
  }
}

void TellKept(kiv_process& process, const std::vector<int>& days) {
  History history(process);
  std::printf("%8s %12s %12s\n", "slices", "needed MiB", "kept MiB");
  for (int day = 1; day <= days.back(); ++day) {
    history.AddDayOfFiles(kChangesADay);
    if (std::find(days.begin(), days.end(), day) == days.end()) continue;
    const ar_space_usage usage = history.Usage();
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
