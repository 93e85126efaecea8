// Whole items in one call. Each gives 0 or the first failure, and leaves nothing open.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <string>

#include "libvornik/item_list.h"
#include "libvornik/slice.h"
#include "libvornik/stream.h"

// Creates or replaces an item of the open slice, and completes it.
inline int Put(archive* ar, ar_name name, std::string_view bytes, uint8_t cache_level = 0) {
  ar_item* item = nullptr;
  int result = archive_item_open(ar, name, 0, KIV_O_RDWR | KIV_O_CREAT | KIV_O_TRUNC, &item);
  if (result < 0) return result;
  const auto note = [&](int next) { result = result < 0 ? result : next; };
  ar_stream* stream = nullptr;
  note(archive_item_get_write_stream(item, 0, &stream));
  if (result == 0) {
    constexpr std::size_t kPiece = 1 << 20;
    for (std::size_t at = 0; at < bytes.size() && result == 0; at += kPiece) {
      note(archive_stream_write(stream, at, &bytes[at], std::min(kPiece, bytes.size() - at),
                                cache_level));
    }
    note(archive_stream_close(stream));
  }
  if (result == 0) note(archive_item_complete(item));
  note(archive_item_close(item));
  return result;
}

inline int Get(archive* ar, ar_name name, uint32_t slice_id, std::string* bytes) {
  ar_item* item = nullptr;
  int result = archive_item_query(ar, name, slice_id, &item);
  if (result < 0) return result;
  bytes->assign(archive_item_get_size(item), '?');
  result = archive_item_read_simple(item, 0, 0, bytes->data(), bytes->size());
  if (result >= 0) bytes->resize(result);
  const int closed = archive_item_close(item);
  return result < 0 ? result : closed;
}

// The bytes under each name that the slice shows. A failure shows as the text of its code, under
// the empty name if the listing has failed.
using Contents = std::map<std::string, std::string>;
inline Contents Shown(archive* ar, uint32_t slice_id = AR_LATEST_SLICE) {
  Contents shown;
  ar_item_list list;
  list.slice_id = slice_id;
  int found = ar_item_list_start(ar, &list);
  for (; found > 0; found = ar_item_list_next(&list)) {
    std::string& bytes = shown[list.item.name];
    if (const int result = Get(ar, list.item.name, slice_id, &bytes); result < 0) {
      bytes = ar_strerror(result);
    }
  }
  ar_item_list_release(&list);
  if (found < 0) shown[""] = ar_strerror(found);
  return shown;
}

// A whole slice that writes these items.
inline void BackUp(archive* ar, const Contents& contents, uint8_t type = AR_SLICE_FULL) {
  ASSERT_EQ(archive_slice_create(ar, type), 0);
  for (const auto& [name, bytes] : contents) ASSERT_EQ(Put(ar, name, bytes), 0) << name;
  ASSERT_EQ(archive_slice_finish(ar), 0);
}
