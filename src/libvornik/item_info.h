// What an archive knows of one version of an item. Plain records that copy, move and free
// themselves; nothing here needs the event loop.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>

// An item's name, borrowed for the call: any bytes, with '/' between the components of a path.
using ar_name = std::string_view;
inline constexpr std::size_t AR_MAX_NAME_LENGTH = 32756;

// Bytes of the caller's own that are stored with an item, such as its attributes.
using ar_user_value = std::string;
inline constexpr std::size_t AR_MAX_USER_VALUE_SIZE = 1024;

struct ar_stream_info {
  uint8_t id = 0;
  bool modified = false;  // The version's slice has opened the stream for writing.
  uint64_t data_id = 0;   // Names the stream's bytes; linked names share it.
  uint64_t size = 0;

  bool operator==(const ar_stream_info&) const = default;
};

// By stream id. Stream 0, the main stream, is always there.
using ar_streams_info = std::map<uint8_t, ar_stream_info>;

struct ar_item_info {
  std::string name;
  uint8_t type = 0;       // The caller's own.
  uint32_t slice_id = 0;  // The slice that wrote this version.
  bool deleted = false;
  bool completed = false;  // The writer has declared the item finished.
  bool linked = false;     // Other names share the data ids.
  ar_streams_info streams;
  uint64_t data_id = 0;    // Of the main stream.
  uint64_t size = 0;       // Of the main stream.
  uint64_t notary_id = 0;  // 0 unless the item is notarised.
  ar_user_value user_value;

  bool operator==(const ar_item_info&) const = default;
};
