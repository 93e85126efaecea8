#include <endian.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "bench/storage/conversations.h"

namespace {

enum Kind : uint32_t { kRequest = 0x46505046, kSession = 0x53564300, kLink = 0x5356434c };
enum Reply : uint16_t { kResponse = 2, kError = 3 };
enum Function : uint16_t {
  kOpenRead = 10,
  kOpenWrite = 11,
  kClose = 13,
  kPread = 20,
  kPwrite = 21,
  kSync = 25,
};

constexpr size_t kLongestHead = 32767;
constexpr uint16_t kHasAlignedPart = 1;
constexpr uint16_t kTruncate = 2;  // of the flags of an open
constexpr int32_t kNotSupported = -38;

// All numbers are big-endian.
template <std::unsigned_integral Integer>
Integer Swap(Integer value) {
  if constexpr (sizeof value == 8) return be64toh(value);
  if constexpr (sizeof value == 4) return be32toh(value);
  return be16toh(value);
}

class Reader {
 public:
  explicit Reader(const std::string& bytes) : bytes_(bytes) {}

  template <std::unsigned_integral Integer>
  Integer Take() {
    Integer value;
    if (bytes_.size() - position_ < sizeof value) throw Hangup("a request that is too short");
    std::memcpy(&value, &bytes_[position_], sizeof value);
    position_ += sizeof value;
    return Swap(value);
  }

  void Skip(size_t size) {
    while (size-- > 0) Take<uint8_t>();
  }

 private:
  const std::string& bytes_;
  size_t position_ = 0;
};

class Writer {
 public:
  template <std::unsigned_integral Integer>
  Writer& Add(Integer value) {
    value = Swap(value);
    bytes_.append(reinterpret_cast<const char*>(&value), sizeof value);
    return *this;
  }

  Writer& Add(const std::string& bytes) {
    bytes_ += bytes;
    return *this;
  }

  Writer& Zeros(size_t count) {
    bytes_.append(count, '\0');
    return *this;
  }

  const std::string& Bytes() const { return bytes_; }

 private:
  std::string bytes_;
};

struct Frame {
  uint32_t kind;
  uint32_t link_number;
  uint64_t number;
  uint16_t function;
  std::string head;
  uint32_t data_size;  // what follows on the link
};

Frame ReadFrame(Link& link) {
  std::string header(64, '\0');
  link.Read(header.data(), header.size());
  Reader reader(header);
  Frame frame;
  frame.kind = reader.Take<uint32_t>();
  frame.link_number = reader.Take<uint32_t>();
  frame.number = uint64_t{reader.Take<uint16_t>()} << 32;
  frame.number += reader.Take<uint32_t>();
  reader.Skip(32);
  frame.function = reader.Take<uint16_t>();
  const auto flags = reader.Take<uint16_t>();
  const auto size = reader.Take<uint32_t>();
  const uint32_t head_size = flags & kHasAlignedPart ? reader.Take<uint16_t>() : size;
  if (head_size > std::min<size_t>(size, kLongestHead)) throw Hangup("a frame with a wrong size");
  frame.head.resize(head_size);
  link.Read(frame.head.data(), head_size);
  frame.data_size = size - head_size;
  return frame;
}

// One link, which is the whole session: after a break the client gets a new one.
class Conversation {
 public:
  Conversation(Link& link, StoredFile& file) : link_(link), file_(file) {}

  void Serve() {
    while (true) {
      const Frame frame = ReadFrame(link_);
      if (frame.kind == kLink) continue;  // nothing that we sent is ever needed again
      next_link_number_ = frame.link_number + 1;
      next_number_ = frame.number + 1;
      if (frame.kind == kRequest) CarryOut(frame);
    }
  }

 private:
  void CarryOut(const Frame& request) {
    if (request.data_size > 0 && request.function != kPwrite) throw Hangup("data in a wrong place");
    Reader reader(request.head);
    switch (request.function) {
      case kOpenWrite:
        if (reader.Take<uint16_t>() & kTruncate) file_.size = durable_ = 0;
        durable_ = file_.size;
        // The handle, both generations, the write token, and the state of the file.
        Respond(request,
                Writer().Add(1ul).Add(1ul).Add(1ul).Zeros(16).Add(Size()).Add(Size()).Add(0ul));
        break;
      case kOpenRead:
        Respond(request, Writer().Add(1ul).Add(1ul).Add(Size()).Add(Size()).Add(0ul));
        break;
      case kClose:
        Respond(request, Writer());
        break;
      case kPread:
        Read(request, reader);
        break;
      case kPwrite:
        reader.Skip(16);
        if (reader.Take<uint64_t>() != file_.size) throw Hangup("a write that is not at the end");
        file_.Append(link_, request.data_size);
        Respond(request, Writer().Add(durable_));
        break;
      case kSync:
        durable_ = file_.size;
        Respond(request, Writer().Add(durable_));
        break;
      default:
        Send(request, kError,
             Writer().Add(static_cast<uint32_t>(kNotSupported)).Add(uint16_t{1}).Zeros(1));
    }
  }

  void Read(const Frame& request, Reader& reader) {
    reader.Skip(8);
    const auto offset = reader.Take<uint64_t>();
    const auto wanted = reader.Take<uint32_t>();
    const auto size =
        static_cast<uint32_t>(offset < Size() ? std::min(wanted + 0ul, Size() - offset) : 0);
    Respond(request, Writer(), size);
    link_.Write(file_.Bytes() + offset, size);
  }

  void Respond(const Frame& request, const Writer& body, uint32_t data_size = 0) {
    Send(request, kResponse, body, data_size);
  }

  // Acknowledges the request and answers it; the caller sends the aligned part.
  void Send(const Frame& request, Reply reply, const Writer& body, uint32_t data_size = 0) {
    constexpr uint32_t kPrefixSize = 40;
    const auto head_size = static_cast<uint32_t>(kPrefixSize + body.Bytes().size());
    Writer frames;
    AddHeader(frames, kLink, 0, 0, 12, 0);
    frames.Add(next_link_number_).Add(next_number_);
    AddHeader(frames, kSession, own_number_++, reply, head_size + data_size,
              data_size ? head_size : 0);
    frames.Add(request.number).Zeros(kPrefixSize - 8).Add(body.Bytes());
    link_.Write(frames.Bytes().data(), frames.Bytes().size());
  }

  void AddHeader(Writer& frames, Kind kind, uint64_t number, uint16_t function, uint32_t size,
                 uint32_t aligned_part) {
    frames.Add(uint32_t{kind}).Add(own_link_number_++);
    frames.Add(static_cast<uint16_t>(number >> 32)).Add(static_cast<uint32_t>(number)).Zeros(32);
    frames.Add(function).Add(aligned_part ? kHasAlignedPart : uint16_t{0}).Add(size);
    frames.Add(static_cast<uint16_t>(aligned_part)).Add(UINT32_MAX).Zeros(4);
  }

  uint64_t Size() const { return file_.size; }

  Link& link_;
  StoredFile& file_;
  uint64_t durable_ = 0;
  uint32_t next_link_number_ = 0;
  uint64_t next_number_ = 0;
  uint32_t own_link_number_ = 0;
  uint64_t own_number_ = 0;
};

}  // namespace

void ServeFrames(Link& link, StoredFile& file) { Conversation(link, file).Serve(); }
