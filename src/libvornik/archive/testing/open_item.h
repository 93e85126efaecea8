// Open items and streams that close themselves. A failure fails the test; one of the opening also
// ends the program, since nothing could follow.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "libkiv_io/bug.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/slice.h"
#include "libvornik/statistics.h"
#include "libvornik/stream.h"

class OpenItem {
 public:
  // For writing; it is created if need be.
  OpenItem(archive* ar, ar_name name) { KIV_ASSERT(archive_item_add(ar, name, 0, &item_) == 0); }
  // What a slice shows.
  OpenItem(archive* ar, ar_name name, uint32_t slice_id) {
    KIV_ASSERT(archive_item_query(ar, name, slice_id, &item_) == 1);
  }
  OpenItem(const OpenItem&) = delete;
  OpenItem& operator=(const OpenItem&) = delete;
  ~OpenItem() {
    if (item_ == nullptr) return;
    EXPECT_EQ(archive_item_close(item_), 0);
  }

  operator ar_item*() const { return item_; }
  ar_item* Release() { return std::exchange(item_, nullptr); }

 private:
  ar_item* item_ = nullptr;
};

class OpenStream {
 public:
  enum Access { kRead, kWrite };

  OpenStream(ar_item* item, Access access, uint8_t id = 0) {
    const auto get =
        access == kWrite ? archive_item_get_write_stream : archive_item_get_read_stream;
    KIV_ASSERT(get(item, id, &stream_) == 0);
  }
  OpenStream(const OpenStream&) = delete;
  OpenStream& operator=(const OpenStream&) = delete;
  ~OpenStream() { EXPECT_EQ(archive_stream_close(stream_), 0); }

  operator ar_stream*() const { return stream_; }

  int Write(uint64_t offset, std::string_view bytes, uint8_t cache_level = 0) const {
    return archive_stream_write(stream_, offset, bytes.data(), bytes.size(), cache_level);
  }

  // A failure gives the text of its code.
  std::string Read(uint64_t offset, uint32_t length) const {
    std::string bytes(length, '?');
    const int count = archive_stream_read_simple(stream_, offset, bytes.data(), length);
    if (count < 0) return ar_strerror(count);
    bytes.resize(count);
    return bytes;
  }
  std::string ReadAll() const { return Read(0, archive_stream_get_size(stream_)); }

 private:
  ar_stream* stream_ = nullptr;
};

// Writes into an item, which keeps its other bytes, and completes it.
inline void Patch(archive* ar, ar_name name, uint64_t offset, std::string_view bytes,
                  uint8_t stream_id = 0) {
  const OpenItem item(ar, name);
  EXPECT_EQ(OpenStream(item, OpenStream::kWrite, stream_id).Write(offset, bytes), 0);
  EXPECT_EQ(archive_item_complete(item), 0);
}

// What a slice shows under the name; without an id if nothing.
inline ar_item_info InfoOf(archive* ar, ar_name name, uint32_t slice_id = AR_LATEST_SLICE) {
  ar_item_info info;
  EXPECT_GE(archive_item_query_info(ar, name, slice_id, &info), 0);
  return info;
}

// Finishes the open slice and opens another.
inline void NextSlice(archive* ar, uint8_t type = AR_SLICE_INCREMENTAL) {
  ASSERT_EQ(archive_slice_finish(ar), 0);
  ASSERT_EQ(archive_slice_create(ar, type), 0);
}

// A new archive in a folder, with its full slice open.
struct ArchiveWithSlice : private TestStorage, TestArchive {
  ArchiveWithSlice() : TestArchive(dir()) {
    EXPECT_EQ(archive_slice_create(get(), AR_SLICE_FULL), 0);
  }

  ar_slice Slice() const {
    ar_slice slice;
    EXPECT_EQ(ar_slice_last(get(), &slice, true, false), 0);
    return slice;
  }

  // After a commit, so that all is counted.
  ar_space_usage Usage() const {
    EXPECT_EQ(archive_commit(get()), 0);
    ar_space_usage usage;
    archive_get_space_usage(get(), &usage);
    return usage;
  }
};
