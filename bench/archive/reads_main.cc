// What ordinary work reads from an archive whose index exceeds the page cache. These are counts,
// which depend neither on the machine nor, but for random names and changes, on the run.
//
//     archive_reads       in $TMPDIR; needs 2 GiB of room there for a moment

#include <algorithm>
#include <cstdio>
#include <functional>
#include <string>
#include <vector>

#include "history.h"
#include "libkiv_io/format.h"
#include "libkiv_io/log.h"
#include "libvornik/item.h"
#include "libvornik/item_list.h"
#include "libvornik/upkeep.h"
#include "work.h"

namespace {

constexpr int kMails = 100'000;
constexpr int kNights = 130;
constexpr int kFiles = 430;
constexpr int kFilesANight = 43;
constexpr uint32_t kFileBytes = 100 << 10;
constexpr int kSegments = 100'000;
constexpr uint32_t kSegmentBytes = 64 << 10;  // The least that does not share one.

void Tell(const std::string& what, History& history, uint64_t cache,
          const std::function<void(archive*)>& work) {
  uint64_t bytes = 0;
  history.Use(AR_MODE_READONLY, [&](archive* ar) {
    archive_set_memory_limits({.page_cache = cache});
    const uint64_t before = archive_get_bytes_read(ar);
    work(ar);
    bytes = archive_get_bytes_read(ar) - before;
  });
  std::printf("%-50s %10.1f MiB\n", what.c_str(), static_cast<double>(bytes) / (1 << 20));
  std::fflush(stdout);
}

void LookUp(archive* ar, const std::vector<std::string>& names) {
  for (const std::string& name : names) {
    ar_item_info info;
    Check(archive_item_query_info(ar, name, AR_LATEST_SLICE, &info), "look up", name);
  }
}

void TellLookUps(kiv_process& process) {
  History history(process);
  std::vector<std::string> names(kMails);
  std::ranges::generate(names, [&] {
    return kiv_format("mail/cur/%016jx.M%06ju:2,S", uintmax_t{history.Random(UINT64_MAX)},
                      uintmax_t{history.Random(1'000'000)});
  });
  history.AddDay([&](archive* ar) {
    for (const std::string& name : names) {
      History::Store(ar, name, [&](ar_stream* stream) { history.Write(stream, 0, 64); });
    }
  });
  const std::string count = std::to_string(kMails);
  Tell(count + " names as the folder lists them", history, 1 << 20,
       [&](archive* ar) { LookUp(ar, names); });
  std::ranges::sort(names);
  Tell(count + " names, sorted", history, 1 << 20, [&](archive* ar) { LookUp(ar, names); });
}

void Restore(archive* ar) {
  std::vector<char> room(kFileBytes);
  ar_item_list list;
  int more = ar_item_list_start(ar, &list);
  for (; more > 0; more = ar_item_list_next(&list)) {
    ar_item* item = archive_item_open_by_info(ar, &list.item);
    Check(archive_item_read_simple(item, 0, 0, room.data(), kFileBytes), "read", list.item.name);
    Check(archive_item_close(item), "close", list.item.name);
  }
  Check(more, "list", "the items");
}

void TellRestore(kiv_process& process) {
  History history(process);
  for (int night = 0; night < kNights; ++night) {
    history.AddDay([&](archive* ar) {
      for (int i = 0; i < (night == 0 ? kFiles : kFilesANight); ++i) {
        const int file = night == 0 ? i : static_cast<int>(history.Random(kFiles));
        History::Store(ar, kiv_format("folder/%05d", file),
                       [&](ar_stream* stream) { history.Write(stream, 0, kFileBytes); });
      }
    });
  }
  Tell(kiv_format("restoring %u MiB after %d nights", kFiles * kFileBytes >> 20, kNights), history,
       32 << 20, Restore);
}

void TellValidation(kiv_process& process) {
  History history(process);
  history.AddDay([&](archive* ar) {
    std::vector<char> zeros(kSegmentBytes - sizeof(uint64_t));
    for (int i = 0; i < kSegments; ++i) {
      History::Store(ar, kiv_format("folder/%07d", i), [&](ar_stream* stream) {
        history.Write(stream, 0, sizeof(uint64_t));
        Check(archive_stream_write(stream, sizeof(uint64_t), zeros.data(), zeros.size(), 0),
              "write", "an item");
      });
    }
  });
  Tell(kiv_format("validating the trees of %d segments", kSegments), history, 1 << 20,
       [](archive* ar) {
         Check(archive_validate_trees(KIV_LOG_ERROR, ar, nullptr), "validate", "the trees");
       });
}

}  // namespace

int main() {
  kiv_process process;
  Check(kiv_process_start(process, "archive_reads"), "start", "the event loop");
  TellLookUps(process);
  TellRestore(process);
  TellValidation(process);
}
