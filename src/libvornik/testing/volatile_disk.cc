#include "libvornik/testing/volatile_disk.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <utility>

#include "libkiv_io/coroutine.h"

namespace {

constexpr size_t kPageSize = 4096;
constexpr size_t kSectorSize = 512;

using Change = VolatileDisk::Change;

void Apply(const Change& change, std::string& bytes) {
  const uint64_t end = change.offset + change.bytes.size();
  if (change.what == Change::kResize || (change.what == Change::kWrite && end > bytes.size())) {
    bytes.resize(end);
  }
  if (change.offset >= bytes.size()) return;
  change.bytes.copy(&bytes[change.offset], bytes.size() - change.offset);
}

Change PartOf(const Change& change, size_t start, size_t length) {
  return {change.what, change.offset + start, change.bytes.substr(start, length)};
}

void SetName(VolatileDisk::Names& names, const std::string& name, int file) {
  if (file != 0) {
    names[name] = file;
  } else {
    names.erase(name);
  }
}

}  // namespace

struct VolatileDisk::Slots {
  struct Handle : ar_io_file {
    VolatileDisk& disk;
    File& file;
  };

  struct Listing : kiv_dirent {
    int Next() {
      if (next == names.end()) return 0;
      name = (next++)->first.c_str();
      stat.mode = KIV_S_IFREG;
      return 1;
    }

    Names names;
    Names::iterator next;
  };

  static VolatileDisk& Of(ar_io_dir* dir) { return *static_cast<VolatileDisk*>(dir->private_data); }
  static Handle& Of(ar_io_file* file) { return *static_cast<Handle*>(file); }

  // Calls take their time, so that others run meanwhile and overtake them.
  static bool Answers(VolatileDisk& disk) {
    while (disk.Chance(0.6)) kiv_co_schedule();
    return !disk.dead_;
  }
  static bool Survives(VolatileDisk& disk, bool in_sync = false) {
    if (--disk.calls_left_ < 0 && (in_sync || !disk.dies_in_sync_)) disk.dead_ = true;
    return !disk.dead_;
  }

  static int Make(ar_io_file* handle, Change change) {
    VolatileDisk& disk = Of(handle).disk;
    File& file = Of(handle).file;
    if (!Answers(disk)) return -KIV_ERR_IO;
    if (disk.kind_ == kAppendOnly && change.what == Change::kWrite) {
      EXPECT_EQ(change.offset, file.seen.size());
    }
    if (!Survives(disk)) change.bytes.resize(disk.random_() % (change.bytes.size() + 1));
    Apply(change, file.seen);
    file.unsynced.push_back(std::move(change));
    return disk.dead_ ? -KIV_ERR_IO : 0;
  }

  static int Size(ar_io_file* handle, uint64_t* size, ar_error* /*error*/) {
    if (!Answers(Of(handle).disk)) return -KIV_ERR_IO;
    *size = Of(handle).file.seen.size();
    return 0;
  }

  static int Read(ar_io_file* handle, void* to, uint32_t length, uint64_t at, ar_error* /*error*/) {
    if (!Answers(Of(handle).disk)) return -KIV_ERR_IO;
    const std::string& bytes = Of(handle).file.seen;
    return at < bytes.size() ? static_cast<int>(bytes.copy(static_cast<char*>(to), length, at)) : 0;
  }

  static int Write(ar_io_file* handle, uint8_t /*write_class*/, const void* from, uint32_t length,
                   uint64_t at, ar_error* /*error*/) {
    const int result = Make(handle, {Change::kWrite, at, {static_cast<const char*>(from), length}});
    return result < 0 ? result : static_cast<int>(length);
  }

  static int Truncate(ar_io_file* handle, uint64_t size, ar_error* /*error*/) {
    if (Of(handle).disk.kind_ == kAppendOnly) return -KIV_ERR_NOT_SUPPORTED;
    return Make(handle, {Change::kResize, size, {}});
  }

  static int Punch(ar_io_file* handle, std::span<const ar_io_range> holes, ar_error* /*error*/) {
    for (const ar_io_range& hole : holes) {
      const int result = Make(handle, {Change::kPunch, hole.offset, std::string(hole.length, 0)});
      if (result < 0) return result;
    }
    return 0;
  }

  // It covers only what was done when it began.
  static int Sync(ar_io_file* handle, uint32_t /*flags*/, ar_error* /*error*/) {
    VolatileDisk& disk = Of(handle).disk;
    File& file = Of(handle).file;
    if (!Survives(disk, true)) return -KIV_ERR_IO;
    for (const Change& change : std::exchange(file.unsynced, {})) Apply(change, file.durable);
    return Answers(disk) ? 0 : -KIV_ERR_IO;
  }

  static int Lock(ar_io_file* handle, ar_lock_kind kind, ar_error* /*error*/) {
    if (!Answers(Of(handle).disk)) return -KIV_ERR_IO;
    return kind == AR_LOCK_EXCLUSIVE && Of(handle).disk.has_reader ? -KIV_ERR_LOCKED : 0;
  }

  static int Close(ar_io_file* handle, ar_error* /*error*/) {
    --Of(handle).disk.open_files_;
    delete &Of(handle);
    return 0;
  }

  static int ChangeName(VolatileDisk& disk, const std::string& name, int file) {
    SetName(disk.state.seen, name, file);
    if (disk.kind_ == kAppendOnly) {
      SetName(disk.state.durable, name, file);
    } else {
      disk.state.unsynced.emplace_back(name, file);
    }
    return Survives(disk) ? 0 : -KIV_ERR_IO;
  }

  static int Open(ar_io_dir* dir, const std::string& name, uint32_t flags, ar_io_file** file,
                  ar_error* /*error*/) {
    VolatileDisk& disk = Of(dir);
    if (!Answers(disk)) return -KIV_ERR_IO;
    if (!disk.state.seen.contains(name)) {
      if ((flags & KIV_O_CREAT) == 0) return -KIV_ERR_NOT_FOUND;
      if (const int result = ChangeName(disk, name, ++disk.last_file_)) return result;
    }
    ar_io_file_ops ops = {.get_file_size = Size, .pread = Read, .close = Close, .lock = Lock};
    if ((flags & KIV_O_ACCMODE) != KIV_O_RDONLY) {
      ops.pwrite = Write;
      ops.sync = Sync;
      ops.trunc = Truncate;
      ops.punch_holes = Punch;
    }
    *file = new Handle{{dir->process, name, ops}, disk, disk.state.files[disk.state.seen[name]]};
    ++disk.open_files_;
    return 0;
  }

  static int Unlink(ar_io_dir* dir, const std::string& name, ar_error* /*error*/) {
    if (!Answers(Of(dir))) return -KIV_ERR_IO;
    return Of(dir).state.seen.contains(name) ? ChangeName(Of(dir), name, 0) : -KIV_ERR_NOT_FOUND;
  }

  static int SyncNames(ar_io_dir* dir, ar_error* /*error*/) {
    VolatileDisk& disk = Of(dir);
    if (!Survives(disk)) return -KIV_ERR_IO;
    disk.state.durable = disk.state.seen;
    disk.state.unsynced.clear();
    return Answers(disk) ? 0 : -KIV_ERR_IO;
  }

  static int List(ar_io_dir* dir, uint32_t /*flags*/, kiv_dirent** entry, ar_error* /*error*/) {
    if (!Answers(Of(dir))) return -KIV_ERR_IO;
    auto* listing = new Listing;
    listing->names = Of(dir).state.seen;
    listing->next = listing->names.begin();
    *entry = listing;
    return listing->Next();
  }
};

VolatileDisk::VolatileDisk(Kind kind, uint64_t seed)
    : kind_(kind), random_(seed), handle_(ar_io_dir_create("/volatile/" + std::to_string(seed))) {
  handle_->private_data = this;
  if (kind == kLocal) handle_->features = AR_IO_MULTIVOLUME | AR_IO_LOCAL | AR_IO_UNLINK_WHILE_OPEN;
  handle_->ops = {
      .find_first = Slots::List,
      .find_next = [](ar_io_dir*, kiv_dirent* entry,
                      ar_error*) { return static_cast<Slots::Listing*>(entry)->Next(); },
      .find_close = [](ar_io_dir*, kiv_dirent* entry) { delete entry; },
      .open_file = Slots::Open,
      .unlink_file = Slots::Unlink,
      .sync = kind == kLocal ? Slots::SyncNames : nullptr,
      .close =
          [](ar_io_dir* dir) {
            ar_io_dir_destroy(dir);
            return 0;
          },
  };
}

VolatileDisk::~VolatileDisk() {
  EXPECT_EQ(open_files_, 0);
  EXPECT_EQ(handle_->refcount, 1u);
  ar_io_dir_put(handle_);
}

void VolatileDisk::Revive() {
  EXPECT_EQ(open_files_, 0);
  dead_ = dies_in_sync_ = false;
  calls_left_ = INT64_MAX;
}

void VolatileDisk::CutPower() {
  Revive();
  // A single loss among much that has arrived is the hardest to notice, and so is the reverse.
  constexpr double kShares[] = {0.1, 0.5, 0.5, 0.9};
  const double share = kShares[random_() % std::size(kShares)];
  for (const auto& [name, file] : std::exchange(state.unsynced, {})) {
    if (Chance(share)) SetName(state.durable, name, file);
  }
  state.seen = state.durable;

  std::map<int, File> named;
  for (const auto& [name, number] : state.seen) {
    File& file = named[number] = std::move(state.files[number]);
    if (file.unsynced.empty()) continue;
    if (kind_ == kLocal) {
      KeepAnyPages(file, share);
    } else {
      KeepBeginning(file);
    }
    file.unsynced.clear();
    file.seen = file.durable;
  }
  state.files = std::move(named);
}

void VolatileDisk::KeepAnyPages(File& file, double share) {
  for (const Change& change : file.unsynced) {
    if (change.what == Change::kResize && Chance(share)) Apply(change, file.durable);
    for (size_t page = 0; page < change.bytes.size(); page += kPageSize) {
      if (!Chance(share)) continue;
      const bool torn = Chance(0.15);
      const size_t end = std::min(page + kPageSize, change.bytes.size());
      for (size_t sector = page; sector < end; sector += kSectorSize) {
        if (!torn || Chance(0.5)) Apply(PartOf(change, sector, kSectorSize), file.durable);
      }
    }
  }
  // The size may arrive without the bytes.
  if (Chance(0.3)) file.durable.resize(file.seen.size());
}

void VolatileDisk::KeepBeginning(File& file) {
  const size_t whole = random_() % (file.unsynced.size() + 1);
  for (size_t i = 0; i < whole; ++i) Apply(file.unsynced[i], file.durable);
  if (whole == file.unsynced.size()) return;
  const Change& last = file.unsynced[whole];
  Apply(PartOf(last, 0, random_() % (last.bytes.size() + 1)), file.durable);
}
