#include "restore.h"

#include <functional>
#include <map>
#include <mutex>

#include "calls.h"
#include "host.h"
#include "libkiv_io/locks.h"
#include "libkiv_io/process.h"
#include "work.h"

namespace {

constexpr unsigned kReaders = 8;

struct Version {
  ar_item_info Item;
  Entry File;
};

uint32_t FinishedSlice(archive* ar, std::optional<uint32_t> id) {
  const std::string name = id ? "slice " + std::to_string(*id) : "the last slice";
  ar_slice slice;
  Check(
      id ? Library().slice_query(ar, *id, &slice) : Library().slice_last(ar, &slice, false, false),
      "restore", name);
  if (slice.unfinished) Fail("restore", name, "it is unfinished");
  return slice.id;
}

class Restoration {
 public:
  Restoration(archive* ar, uint32_t slice_id, const std::string& folder) : ar_(ar), tree_(folder) {
    list_.slice_id = slice_id;
    has_next_ = Check(library_.list_start(ar, &list_), "list", "the slice") > 0;
  }

  // For any number of coroutines at once.
  void RestoreBatches();
  void FinishFolders() const;

 private:
  std::vector<Version> NextBatch();
  void Prepare(const Entry& entry);
  void RestoreSmall(const std::vector<Version>& batch);
  void RestoreLarge(const Version& version);

  ar_item* Open(const Version& version);
  std::size_t Read(ar_item* item, const Entry& entry, uint64_t offset, std::span<char> room);
  void Close(ar_item* item, const Entry& entry) {
    Check(library_.item_close(item), "restore", entry.Path);
  }

  const Calls& library_ = Library();
  archive* const ar_;
  const Tree tree_;
  kiv_co_mutex list_mutex_;
  ar_item_list list_;
  bool has_next_ = false;
  std::map<std::string, Entry, std::greater<>> folders_;  // Each before the one that it lies in.
};

void Restoration::RestoreBatches() {
  for (std::vector<Version> batch; !(batch = NextBatch()).empty();) {
    if (batch.front().File.Size < kBufferBytes) {
      RestoreSmall(batch);
    } else {
      RestoreLarge(batch.front());
    }
  }
}

// Its folders are made before the next batch is given out, which may need them.
std::vector<Version> Restoration::NextBatch() {
  std::unique_lock lock(list_mutex_, std::defer_lock);
  if (kiv_in_coroutine()) lock.lock();
  std::vector<Version> batch;
  for (BatchSize size; has_next_ && size.Add(list_.item.size);) {
    batch.push_back({list_.item, EntryOf(list_.item)});
    has_next_ = Check(library_.list_next(&list_), "list", "the slice") > 0;
  }
  kiv_co_filejob([&] {
    for (const Version& version : batch) Prepare(version.File);
  });
  return batch;
}

// Whatever an archive says, things are only put into folders that this restore has made: neither
// ".." nor a link leads outside.
void Restoration::Prepare(const Entry& entry) {
  const std::string_view path = entry.Path;
  const std::size_t slash = path.rfind('/');
  if (path.find('\0') != path.npos ||
      (slash != path.npos && !folders_.contains(path.substr(0, slash)))) {
    Fail("restore", path, "it lies in no folder of the slice");
  }
  if (!S_ISDIR(entry.Mode)) return;
  tree_.MakeFolder(entry);
  folders_.emplace(path, entry);
}

void Restoration::RestoreSmall(const std::vector<Version>& batch) {
  const Buffer buffer = TakeBuffer();
  std::span<char> room(buffer.get(), kBufferBytes);
  for (const Version& version : batch) {
    if (version.File.Size == 0) continue;
    ar_item* item = Open(version);
    room = room.subspan(Read(item, version.File, 0, room.first(version.File.Size)));
    Close(item, version.File);
  }
  kiv_co_filejob([&] {
    const char* content = buffer.get();
    for (const auto& [item, entry] : batch) {
      if (!S_ISDIR(entry.Mode)) tree_.Save(entry, {content, entry.Size});
      content += entry.Size;
    }
  });
}

void Restoration::RestoreLarge(const Version& version) {
  const Entry& entry = version.File;
  Platform::UniqueFd file = kiv_co_filejob([&] { return tree_.Create(entry); });
  ar_item* item = Open(version);
  Relay(
      entry.Size,
      [&](uint64_t offset, std::span<char> room) { return Read(item, entry, offset, room); },
      [&](uint64_t, std::string_view bytes, const Buffer&) {
        kiv_co_filejob([&] { Write(file, entry, bytes); });
      });
  Close(item, entry);
  kiv_co_filejob([&] { Finish(std::move(file), entry); });
}

ar_item* Restoration::Open(const Version& version) {
  ar_item* item = library_.item_open_by_info(ar_, &version.Item);
  if (item == nullptr) Fail("restore", version.File.Path, "too many items are open");
  return item;
}

std::size_t Restoration::Read(ar_item* item, const Entry& entry, uint64_t offset,
                              std::span<char> room) {
  const std::size_t size =
      Check(library_.item_read(item, 0, offset, room.data(), room.size()), "restore", entry.Path);
  if (size != room.size()) Fail("restore", entry.Path, "it ends early");
  return size;
}

void Restoration::FinishFolders() const {
  for (const auto& [path, folder] : folders_) {
    if (path != kRoot) tree_.FinishFolder(folder);
  }
  if (const auto root = folders_.find(kRoot); root != folders_.end()) {
    tree_.FinishFolder(root->second);
  }
}

}  // namespace

void Restore(archive* ar, std::optional<uint32_t> slice_id, const std::string& folder) {
  const uint32_t finished = FinishedSlice(ar, slice_id);
  MakeOwnFolder(folder);
  Restoration restoration(ar, finished, folder);
  InCoroutines(kReaders, [&] { restoration.RestoreBatches(); });
  kiv_co_filejob([&] { restoration.FinishFolders(); });
}
