#include "trelvik/file/zip/file_in_zip.h"

#include <algorithm>
#include <utility>

namespace {

constexpr size_t kInputSize = 32768;
constexpr int kRawDeflate = -MAX_WBITS;

Bytef* AsBytes(char* data) { return reinterpret_cast<Bytef*>(data); }

}  // namespace

file_in_zip::file_in_zip(std::shared_ptr<zip_file_state> archive, const zip_file_header& entry)
    : archive_(std::move(archive)),
      entry_(entry),
      compressed_left_(entry.CompressedSize),
      left_(entry.Size) {
  last_error = archive_->ReadLocalHeader(entry_, data_position_);
  if (HasError()) compressed_left_ = 0;  // Nothing is read, even if somebody takes the error.
  if (HasError() || entry_.Method != zip_file_header::kDeflated) return;
  input_.resize(kInputSize);
  if (inflateInit2(&decoder_, kRawDeflate) != Z_OK) {
    last_error = FileError(LINE_TAG, kFileOutOfMemory);
  }
}

// zlib knows a decoder that was never started.
file_in_zip::~file_in_zip() { inflateEnd(&decoder_); }

void file_in_zip::Read(void* buffer, size_t size, size_t& done) {
  done = 0;
  if (size == 0 || HasError()) return;
  if (left_ == 0) {
    if (crc_ != entry_.Crc) last_error = FileError(LINE_TAG, kFileCorrupted);
    return;
  }

  const std::span wanted(static_cast<char*>(buffer), std::min<size_t>(size, left_));
  done = entry_.Method == zip_file_header::kDeflated ? Inflate(wanted) : ReadRaw(wanted);
  left_ -= done;
  crc_ = crc32_z(crc_, AsBytes(wanted.data()), done);
  // A short count without an error would pass for the end of the data.
  if (done < wanted.size() && !HasError()) last_error = FileError(LINE_TAG, kFileCorrupted);
}

void file_in_zip::Rewind() { RefuseAsUnsupported(LINE_TAG); }

size_t file_in_zip::ReadRaw(std::span<char> buffer) {
  const size_t size = std::min<size_t>(buffer.size(), compressed_left_);
  size_t done = 0;
  last_error = archive_->ReadAt(data_position_, buffer.first(size), done);
  if (HasError()) return 0;
  data_position_ += static_cast<int64_t>(done);
  compressed_left_ -= done;
  return done;
}

size_t file_in_zip::Inflate(std::span<char> buffer) {
  decoder_.next_out = AsBytes(buffer.data());
  decoder_.avail_out = buffer.size();
  while (decoder_.avail_out > 0 && !HasError()) {
    if (decoder_.avail_in == 0 && compressed_left_ > 0) {
      decoder_.next_in = AsBytes(input_.data());
      decoder_.avail_in = ReadRaw(input_);
    }
    if (inflate(&decoder_, Z_SYNC_FLUSH) != Z_OK) break;
  }
  return buffer.size() - decoder_.avail_out;
}
