#include "backup.h"

#include <mutex>
#include <set>

#include "calls.h"
#include "libkiv_io/locks.h"
#include "libkiv_io/process.h"
#include "work.h"

namespace {

// Compression goes on behind the writers' backs, so a few of them keep all cores fed.
constexpr unsigned kWriters = 4;

// Null if there is none.
std::optional<ar_slice> LastSlice(archive* ar) {
  ar_slice slice;
  const int result = Library().slice_last(ar, &slice, true, false);
  if (result == AR_ERR_NOT_FOUND) return std::nullopt;
  Check(result, "find", "the last slice");
  return slice;
}

ar_slice StartSlice(archive* ar) {
  if (const auto last = LastSlice(ar); last && last->unfinished) {
    Check(Library().slice_rm(ar, last->id, nullptr), "remove", "the open slice");
  }
  const uint8_t type = LastSlice(ar) ? AR_SLICE_INCREMENTAL : AR_SLICE_FULL;
  Check(Library().slice_create(ar, type), "create", "a slice");
  return LastSlice(ar).value();
}

class Backup {
 public:
  Backup(archive* ar, const Tree& tree, const ar_slice& slice)
      : ar_(ar), tree_(tree), slice_(slice), walk_(tree) {}

  // For any number of coroutines at once.
  void StoreBatches();
  void DeleteWhatHasGone();
  bool IsWhole() const { return left_out_.empty(); }

 private:
  std::vector<Entry> NextBatch();
  void StoreSmall(const std::vector<Entry>& batch);
  void StoreLarge(const Entry& file);
  // `write` puts the content into a stream and gives its size.
  template <class Writer>
  void Store(const Entry& entry, const Writer& write);
  void Write(ar_stream* stream, const Entry& entry, uint64_t offset, std::string_view bytes,
             const Buffer& owner);

  void LeaveOut(const Entry& file);
  void Stored(int result, const Entry& entry) const { Check(result, "store", entry.Path); }

  const Calls& library_ = Library();
  archive* const ar_;
  const Tree& tree_;
  const ar_slice slice_;
  kiv_co_mutex walk_mutex_;
  Walk walk_;
  std::set<std::string> left_out_;  // Names of items.
};

void Backup::StoreBatches() {
  for (std::vector<Entry> batch; !(batch = NextBatch()).empty();) {
    if (batch.front().Size < kBufferBytes) {
      StoreSmall(batch);
    } else {
      StoreLarge(batch.front());
    }
  }
}

std::vector<Entry> Backup::NextBatch() {
  std::unique_lock lock(walk_mutex_, std::defer_lock);
  if (kiv_in_coroutine()) lock.lock();
  return kiv_co_filejob([&] { return walk_.NextBatch(); });
}

void Backup::StoreSmall(const std::vector<Entry>& batch) {
  const Buffer buffer = TakeBuffer();
  std::span<char> room(buffer.get(), kBufferBytes);
  std::vector<std::optional<std::string_view>> contents;
  kiv_co_filejob([&] {
    for (const Entry& entry : batch) {
      contents.push_back(tree_.Load(entry, room.first(entry.Size)));
      room = room.subspan(entry.Size);
    }
  });
  for (std::size_t i = 0; i < batch.size(); ++i) {
    if (!contents[i]) {
      LeaveOut(batch[i]);
      continue;
    }
    Store(batch[i], [&](ar_stream* stream) {
      Write(stream, batch[i], 0, *contents[i], buffer);
      return contents[i]->size();
    });
  }
}

void Backup::StoreLarge(const Entry& file) {
  const Platform::UniqueFd source = kiv_co_filejob([&] { return tree_.Open(file); });
  if (!source) return LeaveOut(file);
  const auto read = [&](uint64_t, std::span<char> room) {
    return kiv_co_filejob([&] {
      const std::size_t size = Read(source, file, room);
      RequireUnchanged(source, file);
      return size;
    });
  };
  Store(file, [&](ar_stream* stream) {
    return Relay(file.Size, read,
                 [&](uint64_t offset, std::string_view bytes, const Buffer& owner) {
                   Write(stream, file, offset, bytes, owner);
                 });
  });
}

template <class Writer>
void Backup::Store(const Entry& entry, const Writer& write) {
  // In a later slice the item starts out with the bytes that the name had.
  const bool may_have_bytes = slice_.type != AR_SLICE_FULL;
  ar_item* item = nullptr;
  Stored(library_.item_add(ar_, ItemName(entry), 0, &item), entry);
  Stored(library_.item_set_user_value(item, UserValue(entry)), entry);
  if (entry.Size > 0 || may_have_bytes) {
    ar_stream* stream = nullptr;
    Stored(library_.get_write_stream(item, 0, &stream), entry);
    const uint64_t size = write(stream);
    if (may_have_bytes) Stored(library_.stream_truncate(stream, size), entry);
    Stored(library_.stream_close(stream), entry);
  }
  Stored(library_.item_complete(item), entry);
  Stored(library_.item_close(item), entry);
}

void Backup::Write(ar_stream* stream, const Entry& entry, uint64_t offset, std::string_view bytes,
                   const Buffer& owner) {
  if (bytes.empty()) return;
  Stored(library_.stream_write(stream, offset, bytes.data(), bytes.size(), owner, 0), entry);
}

void Backup::LeaveOut(const Entry& file) {
  Complain("store", file.Path, "another process has a lease on it");
  left_out_.insert(ItemName(file));
}

// All that is still there has just been written, or left out.
void Backup::DeleteWhatHasGone() {
  if (slice_.type == AR_SLICE_FULL) return;
  ar_item_list list;
  int found = library_.list_start(ar_, &list);
  for (; found > 0; found = library_.list_next(&list)) {
    if (list.item.slice_id == slice_.id || left_out_.contains(list.item.name)) continue;
    Check(library_.item_del(ar_, list.item.name, false), "delete", list.item.name);
  }
  Check(found, "list", "the slice");
}

}  // namespace

BackupResult BackUp(archive* ar, const Tree& tree) {
  const ar_slice slice = StartSlice(ar);
  Backup backup(ar, tree, slice);
  InCoroutines(kWriters, [&] { backup.StoreBatches(); });
  backup.DeleteWhatHasGone();
  Check(Library().slice_finish(ar), "finish", "the slice");
  Check(Library().commit(ar), "commit", "the slice");
  return {slice.id, backup.IsWhole()};
}
