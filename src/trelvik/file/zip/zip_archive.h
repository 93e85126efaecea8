#pragma once

// The records of a zip archive (docs/zip-archives.md).

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "trelvik/core/text/string.h"
#include "trelvik/file/file.h"

// One entry of the central directory.
struct zip_file_header {
  static constexpr uint16_t kStored = 0;
  static constexpr uint16_t kDeflated = 8;

  uint16_t Method;
  uint32_t Crc;
  uint32_t CompressedSize;
  uint32_t Size;
  int64_t LocalHeader;  // its position in the archive's file
  Common::String Name;
};

// An open archive, shared by its directories, iterators and open entries. Thread-safe once loaded.
class zip_file_state {
 public:
  explicit zip_file_state(std::unique_ptr<ri_file> source) : source_(std::move(source)) {}

  // Reads and checks the central directory.
  Common::Error Load();

  // At least one, after Load.
  const std::vector<zip_file_header>& Entries() const { return entries_; }

  // Checks the entry's local header against the central directory and tells where its data starts.
  Common::Error ReadLocalHeader(const zip_file_header& entry, int64_t& data_position);

  // Reads less than `buffer` holds only at the end of the archive's file.
  Common::Error ReadAt(int64_t position, std::span<char> buffer, size_t& done);

 private:
  Common::Error ReadRecord(int64_t position, size_t size, std::string& record);
  Common::Error SearchCentralDir(int64_t& end_record_position);
  bool ParseCentralDir(std::string_view directory, size_t count, int64_t archive_offset);

  // Guards the source and its position. Recursive, because an error of the source fetches its text,
  // which may come from this very archive.
  std::recursive_mutex mutex_;
  const std::unique_ptr<ri_file> source_;
  std::vector<zip_file_header> entries_;
};
