#pragma once

#include <zlib.h>

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "trelvik/file/zip/zip_archive.h"

// An open entry of an archive. One that cannot be read starts with its error set.
class file_in_zip final : public si_file {
 public:
  // `entry` is one of the archive's.
  file_in_zip(std::shared_ptr<zip_file_state> archive, const zip_file_header& entry);
  ~file_in_zip() override;

  using i_file::Read;
  // The first call after the last byte compares the checksum.
  void Read(void* buffer, size_t size, size_t& done) override;
  // Unsupported.
  void Rewind() override;
  int64_t Size() override { return entry_.Size; }

 private:
  // Each fills as much of `buffer` as it can and returns the count.
  size_t ReadRaw(std::span<char> buffer);
  size_t Inflate(std::span<char> buffer);

  const std::shared_ptr<zip_file_state> archive_;
  const zip_file_header& entry_;
  int64_t data_position_ = 0;
  uint32_t compressed_left_;
  uint32_t left_;
  uLong crc_ = 0;
  z_stream decoder_{};
  std::vector<char> input_;
};
