#include "history.h"

#include <algorithm>
#include <filesystem>
#include <vector>

#include "libvornik/item.h"
#include "libvornik/slice.h"
#include "work.h"

void History::Use(uint32_t mode, const std::function<void(archive*)>& work) {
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

void History::AddDay(const std::function<void(archive*)>& work) {
  Use(AR_MODE_APPEND | AR_OPEN_CREATE, [&](archive* ar) {
    const uint8_t type = days_ == 0 ? AR_SLICE_FULL : AR_SLICE_INCREMENTAL;
    Check(archive_slice_create(ar, type), "create", "a slice");
    work(ar);
    Check(archive_slice_finish(ar), "finish", "a slice");
  });
  ++days_;
}

void History::Store(archive* ar, const std::string& name,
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

void History::Write(ar_stream* stream, uint64_t at, uint32_t size) {
  std::vector<uint64_t> words(size / sizeof(uint64_t));
  std::generate(words.begin(), words.end(), [&] { return kiv_random(random_); });
  Check(archive_stream_write(stream, at, words.data(), size, 0), "write", "an item");
}
