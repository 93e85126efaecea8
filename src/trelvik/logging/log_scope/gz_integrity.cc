#include "trelvik/logging/log_scope/gz_integrity.h"

#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <cerrno>
#include <cinttypes>
#include <memory>
#include <optional>
#include <set>
#include <string_view>
#include <system_error>

#include "trelvik/file/little_endian.h"
#include "trelvik/logging/log_scope/log_scope_backend.h"

namespace Logging {
namespace {

constexpr int64_t kSearchWindow = 128 << 10;
constexpr int64_t kInflatePiece = 16 << 10;

// The magic number, "deflate" and no flags; further on, no extra flags.
constexpr std::string_view kHeaderStart("\x1F\x8B\x08\x00", 4);
constexpr size_t kExtraFlagsOffset = 8;
constexpr int64_t kHeaderSize = 10;
constexpr int64_t kLengthFieldSize = 4;  // The last field of a member.
constexpr int kGzipWindowBits = MAX_WBITS + 16;

std::string ReadRange(int fd, int64_t begin, int64_t end) {
  std::string bytes(end - begin, '\0');
  for (size_t done = 0; done < bytes.size();) {
    const ssize_t count = pread(fd, bytes.data() + done, bytes.size() - done, begin + done);
    if (count <= 0) throw std::system_error(count == 0 ? EIO : errno, std::generic_category());
    done += count;
  }
  return bytes;
}

// Walks backwards through the places that look like the header of a member.
class HeaderSearch {
 public:
  HeaderSearch(int fd, int64_t size) : fd_(fd), window_start_(size) {}

  std::optional<int64_t> Previous() {
    while (true) {
      while (std::ssize(window_) >= kHeaderSize) {
        const size_t position = window_.size() - kHeaderSize;
        const std::string_view header = std::string_view(window_).substr(position);
        const bool found = header.starts_with(kHeaderStart) && header[kExtraFlagsOffset] == '\0';
        window_.pop_back();
        if (found) return window_start_ + position;
      }
      if (window_start_ == 0) return std::nullopt;
      // What is left of the window may be the end of a header.
      const int64_t start = std::max<int64_t>(window_start_ - kSearchWindow, 0);
      window_.insert(0, ReadRange(fd_, start, window_start_));
      window_start_ = start;
    }
  }

 private:
  int fd_;
  int64_t window_start_;
  std::string window_;
};

struct Member {
  enum { kComplete, kCutShort, kCorrupt } State = kCutShort;
  int64_t End = 0;      // Of a complete one.
  uint64_t Length = 0;  // Of all text that came out.
  std::string Text;     // As much of it as was asked for.
};

// Inflates the member at `begin` as a stream, which also checks it against its trailer.
Member InflateMember(int fd, int64_t begin, int64_t end, size_t text_wanted) {
  const std::system_error out_of_memory(ENOMEM, std::generic_category());
  z_stream stream{};
  if (inflateInit2(&stream, kGzipWindowBits) != Z_OK) throw out_of_memory;
  const std::unique_ptr<z_stream, int (*)(z_stream*)> release(&stream, inflateEnd);

  Member member;
  std::string input;
  char output[kInflatePiece];
  int64_t position = begin;
  int status = Z_OK;
  while (status == Z_OK) {
    if (stream.avail_in == 0) {
      input = ReadRange(fd, position, std::min(position + kInflatePiece, end));
      position += std::ssize(input);
      stream.next_in = reinterpret_cast<Bytef*>(input.data());
      stream.avail_in = input.size();
    }
    stream.next_out = reinterpret_cast<Bytef*>(output);
    stream.avail_out = sizeof output;
    status = inflate(&stream, Z_NO_FLUSH);
    const size_t count = sizeof output - stream.avail_out;
    member.Length += count;
    member.Text.append(output, std::min(count, text_wanted - member.Text.size()));
  }
  if (status == Z_MEM_ERROR) throw out_of_memory;
  if (status == Z_STREAM_END) member.State = Member::kComplete;
  if (status == Z_DATA_ERROR) member.State = Member::kCorrupt;
  member.End = position - stream.avail_in;
  return member;
}

// Tells why the member that should end at `end` is not sound.
void ExplainDamage(int fd, const Member& member, int64_t end, LogScopeBackend& backend) {
  const std::string field = ReadRange(fd, end - kLengthFieldSize, end);
  const auto stated_length = LoadLittleEndian<uint32_t>(field, 0);
  if (member.Length != stated_length) {
    backend.DbgPrint("@@ length is not equal to specified in footer: %u", stated_length);
  } else if (member.Length == 0) {
    backend.DbgPrint("@@ drop empty chunk");
  } else {
    backend.DbgPrint("@@ crc32 mismatch");
  }
}

// The text of the members between the boundaries from `begin` on.
std::string RestoreText(int fd, const std::set<int64_t>& boundaries, int64_t begin) {
  std::string text;
  for (auto start = boundaries.lower_bound(begin); *start != *boundaries.rbegin(); ++start) {
    const Member member =
        InflateMember(fd, *start, *std::next(start), kMaxRestoredText - text.size());
    if (member.State != Member::kCorrupt) text += member.Text;
  }
  return text;
}

}  // namespace

bool HasMemberAt(int fd, int64_t offset) {
  char start[kHeaderStart.size()];
  const ssize_t count = pread(fd, start, sizeof start, offset);
  return count < 0 || std::string_view(start, count) == kHeaderStart;
}

ChainEnd FindLastValidChunk(int fd, int64_t size, LogScopeBackend& backend) {
  backend.DbgPrint("@@ verifying chunks in last %08" PRIX64 " bytes",
                   std::min(size, kSearchWindow));
  ChainEnd chain;
  // Where a sound member may end: at the end of the file, or at one of the headers behind it. Not
  // only at the next one, because its own data may look like a header.
  std::set<int64_t> boundaries{size};
  HeaderSearch search(fd, size);
  while (const std::optional<int64_t> offset = search.Previous()) {
    backend.DbgPrint("@@ analyzing chunk at %08" PRIX64, *offset);
    const Member member = InflateMember(fd, *offset, size, /*text_wanted=*/0);
    backend.DbgPrint("@@ InflateLastChunk returned %" PRIu64, member.Length);
    if (member.State == Member::kComplete && member.Length > 0 && boundaries.contains(member.End)) {
      backend.DbgPrint("@@ chunk is valid");
      chain = {*offset, member.End, member.Length};
      break;
    }
    ExplainDamage(fd, member, *boundaries.begin(), backend);
    boundaries.insert(*offset);
  }
  chain.RestoredText = RestoreText(fd, boundaries, chain.End);
  return chain;
}

}  // namespace Logging
