// Copying a stream from one archive to another, through the ordinary read and write paths.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "libvornik/stream.h"

class ar_stream_copier {
 public:
  // `reached` is told how far into the stream a copy has come.
  explicit ar_stream_copier(std::function<void(uint64_t offset)> reached)
      : reached_(std::move(reached)) {}

  // Makes a stream of `target`, an item of the open slice, read like that of `source`. So far it
  // reads like that of `old`, another version in the source's archive; if that is null or has no
  // such stream, it is empty or missing. A stream without a change is not opened for writing.
  int copy(ar_item* target, ar_item* source, ar_item* old, uint8_t stream_id);

 private:
  int copy_open_streams(ar_stream* old);
  int copy_changes(ar_stream* old, uint64_t start, uint64_t end);
  int copy_range(uint64_t start, uint64_t end);
  int open_target();

  const std::function<void(uint64_t)> reached_;
  std::vector<uint8_t> buffer_;

  // Of the copy under way.
  ar_item* target_item_ = nullptr;
  uint8_t stream_id_ = 0;
  ar_stream* source_ = nullptr;
  ar_stream* target_ = nullptr;  // Null until it is needed.
};
