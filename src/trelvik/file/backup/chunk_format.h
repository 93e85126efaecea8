#pragma once

// The payloads of the chunks (docs/backup-stream.md), for their writers and readers alike. A reader
// returns the chunk's own error, or "end of file" when the chunk ends inside a record.

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "trelvik/file/backup/chunk_stream.h"
#include "trelvik/file/dir.h"

// Data is copied in steps of this size, in both directions.
inline constexpr size_t kCopyStep = 16384;

inline constexpr uint32_t kDosDirectory = 0x10;

inline constexpr std::string_view kResourceForkName = "com.apple.ResourceFork";

// "Cancelled" when there is a callback and it says so, else success.
Common::Error CheckCanceled(backup_callback* callback);

// Reads exactly `size` bytes.
Common::Error ReadField(i_file& chunk, size_t size, std::string& bytes);

// The same for the head of a record, where the chunk may also end: then `bytes` is empty.
Common::Error ReadRecordHead(i_file& chunk, size_t size, std::string& bytes);

// Reads `size` bytes and drops them.
Common::Error SkipBytes(i_file& chunk, uint64_t size, backup_callback* callback);

// DOS attributes, inode flags and BSD flags are one word each.
std::string EncodeWord(uint32_t word);
Common::Error ReadWord(i_file& chunk, uint32_t& word);

// The modification and the creation time.
std::string EncodeTimes(const file_times& times);
Common::Error ReadTimes(i_file& chunk, file_times& times);

struct posix_identity {
  static constexpr size_t kMaxLinkTarget = UINT16_MAX;

  file_type Type = file_type::regular;
  uint32_t Owner = kUnknownAttribute;
  uint32_t Group = kUnknownAttribute;
  uint32_t Permissions = kUnknownAttribute;
  uint32_t DeviceMajor = 0;
  uint32_t DeviceMinor = 0;
  Common::String LinkTarget;
  // False for a record that is too short, by its own account, to hold owner and permissions.
  bool HasAccess = true;
};

std::string EncodeIdentity(const posix_identity& identity);
// "Corrupted" for a record that is too long, or too short for its type.
Common::Error ReadIdentity(i_file& chunk, posix_identity& identity);

// What stands in front of the value of an extended attribute.
struct attribute_head {
  std::string Name;
  uint64_t ValueSize = 0;
};

std::string EncodeAttributeHead(const attribute_head& head);
// Leaves `head` empty at the end of the chunk.
Common::Error ReadAttributeHead(i_file& chunk, std::optional<attribute_head>& head);

// What stands in front of the name and the bytes of a Windows backup stream.
struct win32_stream_id {
  static constexpr uint32_t kData = 1;
  static constexpr uint32_t kSparseBlock = 9;

  uint32_t StreamId = 0;
  uint32_t Attributes = 0;
  int64_t Size = 0;
  uint32_t NameSize = 0;
};

// Leaves `head` empty at the end of the chunk.
Common::Error ReadStreamHead(i_file& chunk, std::optional<win32_stream_id>& head);
