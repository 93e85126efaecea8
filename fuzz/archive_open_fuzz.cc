// Opens a damaged archive below TMPDIR, reads, validates and dumps it, and then writes to it. The
// input is a list of changes to a real archive of several volumes, after which the checksums are
// put right: a page, an offset of two bytes, and a value. Whatever they are, every call must
// return, and a reader must change nothing. Run it with -close_fd_mask=1.

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <span>
#include <sstream>
#include <string>
#include <vector>

#include "libkiv_io/bug.h"
#include "libkiv_io/process.h"
#include "libvornik/archive.h"
#include "libvornik/archive/record.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/inspect.h"
#include "libvornik/local.h"
#include "libvornik/pages/cache.h"
#include "libvornik/slice.h"
#include "libvornik/trees/lsm.h"
#include "libvornik/upkeep.h"

namespace {

namespace fs = std::filesystem;
using Files = std::map<std::string, std::string>;

class Scratch {
 public:
  Scratch() {
    if (!mkdtemp(path_.data())) std::abort();
  }
  ~Scratch() { fs::remove_all(path_); }

  Files Read() const {
    Files files;
    for (const auto& entry : fs::directory_iterator(path_)) {
      std::ostringstream bytes;
      bytes << std::ifstream(entry.path()).rdbuf();
      files[entry.path()] = bytes.str();
    }
    return files;
  }

  void Write(const Files& files) const {
    for (const auto& entry : fs::directory_iterator(path_)) fs::remove(entry.path());
    for (const auto& [path, bytes] : files) std::ofstream(path) << bytes;
  }

  void Dump() const {
    ar_io_dir* dir = nullptr;
    KIV_ASSERT(ar_io_open_local_dir(path_, nullptr, &dir, nullptr) == 0);
    const ar_dump_request everything{.last_volume = 99, .flags = ~0U};
    archive_dump_all_pages(dir, "a.qmrf", &everything, nullptr);
    archive_dump_headers(dir, "a.qmrf", AR_ANY_VOLUME, AR_NO_OFFSET, nullptr);
    ar_io_dir_put(dir);
  }

  // Gives the result of the open, or else of the close.
  int Use(uint32_t mode, void (*work)(archive*)) const {
    ar_page_cache_purge(ar_get_global_page_cache());
    ar_io_dir* dir = nullptr;
    KIV_ASSERT(ar_io_open_local_dir(path_, nullptr, &dir, nullptr) == 0);
    archive* ar = archive_alloc();
    int result = archive_open(ar, dir, "a.qmrf", mode, nullptr);
    if (result == 0) {
      work(ar);
      result = archive_close(ar, nullptr);
    }
    archive_free(ar);
    ar_io_dir_put(dir);
    return result;
  }

 private:
  std::string path_ = fs::temp_directory_path() / "archive-fuzz-XXXXXX";
};

// The trees merge after a few entries, so that there are pages with nodes.
void AddSlice(archive* ar) {
  for (lsm* map : {ar->maps->items, ar->maps->data, ar->maps->segments, ar->maps->dedup}) {
    lsm_set_merge_thresholds(*map, 200, 2);
  }
  archive_slice_finish(ar);
  archive_slice_create(ar, archive_get_slice_cnt(ar) == 0 ? AR_SLICE_FULL : AR_SLICE_INCREMENTAL);
  Put(ar, "small", "bytes");
  Put(ar, "large", std::string(100'000, 'x'));
  archive_commit(ar);
}

// Only the items' beginnings: a made-up size is no damage, since an item may be all holes.
void ReadAll(archive* ar) {
  ar_item_list list;
  for (int found = ar_item_list_start(ar, &list); found > 0; found = ar_item_list_next(&list)) {
    ar_item* item = nullptr;
    if (archive_item_query(ar, list.item.name, AR_LATEST_SLICE, &item) < 0) continue;
    std::string bytes(200'000, '?');
    archive_item_read_simple(item, 0, 0, bytes.data(), bytes.size());
    archive_item_close(item);
  }
  ar_item_list_release(&list);
  archive_validate_trees(0, ar, nullptr);
  archive_validate_segments(0, ar, AR_LATEST_SLICE, nullptr);
}

void ChangeAll(archive* ar) {
  AddSlice(ar);
  archive_slice_rm(ar, 1, nullptr);
  archive_punch_holes(ar);
}

Files MakeArchive(const Scratch& scratch) {
  const int result = scratch.Use(AR_MODE_REWRITE | AR_OPEN_CREATE, [](archive* ar) {
    archive_set_split_size(ar, 16 * AR_PAGE_SIZE);
    archive_set_dedup(ar, true);
    AddSlice(ar);
    AddSlice(ar);
  });
  KIV_ASSERT(result == 0);
  return scratch.Read();
}

// All pages; the newest of the headers and CI pages come first.
std::vector<uint8_t*> PagesToDamage(Files& files) {
  std::vector<uint8_t*> pages;
  const auto collect = [&](std::string& bytes) {
    for (size_t at = 0; at < bytes.size(); at += AR_PAGE_SIZE) {
      pages.insert(pages.begin(), reinterpret_cast<uint8_t*>(&bytes[at]));
    }
  };
  // The name of volume 0 sorts last.
  collect(files.rbegin()->second);
  for (auto file = files.begin(); std::next(file) != files.end(); ++file) collect(file->second);
  std::stable_partition(pages.begin(), pages.end(),
                        [](auto* page) { return page[1] == AR_PAGE_HDR || page[1] == AR_PAGE_CI; });
  return pages;
}

void Fuzz(std::span<const uint8_t> input) {
  static const Scratch scratch;
  static const Files whole = MakeArchive(scratch);
  Files files = whole;
  const std::vector<uint8_t*> pages = PagesToDamage(files);
  for (; input.size() >= 4; input = input.subspan(4)) {
    uint8_t* page = pages[input[0] % pages.size()];
    page[AR_PAGE_HEADER_SIZE + (input[1] << 8 | input[2]) % AR_PAGE_PAYLOAD_SIZE] = input[3];
    ar_page_fill_header(page, page[1]);
  }
  scratch.Write(files);

  scratch.Dump();
  if (scratch.Use(AR_MODE_READONLY, ReadAll) == AR_ERR_CORRUPTED) return;
  KIV_ASSERT(scratch.Read() == files);
  scratch.Use(input.size() % 2 == 0 ? AR_MODE_REWRITE : AR_MODE_APPEND, ChangeAll);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  // It never ends: workers that ended after OpenSSL would leak their state.
  static kiv_process& process = *new kiv_process;
  [[maybe_unused]] static const int started = kiv_process_start(process, "fuzz");
  run_in(process, [&] { Fuzz({data, size}); });
  return 0;
}
