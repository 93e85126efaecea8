#include <openssl/rand.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>

#include "bench/storage/conversations.h"

namespace {

constexpr uint32_t kSampleSize = 1 << 20;
constexpr uint32_t kLongestText = 64 << 10;

constexpr uint32_t kLastSample = 1u << 31;
constexpr uint32_t kZeroSample = 1u << 30;

enum Function : uint64_t {
  kOpen = 0x56525704dd904e10,
  kLock = 0x75197f49275c44b9,
  kUnlock = 0xae9dd83cb44e4aca,
  kRead = 0xcd4348aa14506957,
  kAppend = 0xb39be649352837a0,
};

constexpr uint8_t kTruncate = 2;  // of the flags of an open
constexpr uint64_t kLockId = 1;

std::string ReadText(Link& link) {
  const auto length = link.Read<uint32_t>();
  if (length > kLongestText) throw Hangup("a text of " + std::to_string(length) + " bytes");
  std::string text(length, '\0');
  link.Read(text.data(), length);
  return text;
}

void SkipFileName(Link& link) {
  ReadText(link);  // the name
  ReadText(link);  // the suffix
}

// An answer, which begins with the code 0.
class Answer {
 public:
  template <std::unsigned_integral Integer>
  Answer& Add(Integer value) {
    bytes_.append(reinterpret_cast<const char*>(&value), sizeof value);
    return *this;
  }

  Answer& Add(std::string_view text) {
    Add(static_cast<uint32_t>(text.size()));
    bytes_ += text;
    return *this;
  }

  void Send(Link& link) const { link.Write(bytes_.data(), bytes_.size()); }

 private:
  std::string bytes_ = std::string(4, '\0');
};

void Open(Link& link, StoredFile& file) {
  const auto invoke_id = link.Read<uint64_t>();
  SkipFileName(link);
  if (link.Read<uint8_t>() & kTruncate) file.size = 0;
  link.Read<uint64_t>();  // a lock that it has already
  link.Read<uint8_t>();   // the level
  const uint64_t size = file.size;
  Answer().Add(invoke_id).Add(kLockId).Add(uint64_t{0}).Add(size).Add(size).Send(link);
}

void Lock(Link& link) {
  const auto invoke_id = link.Read<uint64_t>();
  SkipFileName(link);
  const auto lock = link.Read<uint64_t>();
  link.Read<uint8_t>();  // the level
  Answer().Add(invoke_id).Add(lock).Send(link);
}

void Unlock(Link& link) {
  const auto invoke_id = link.Read<uint64_t>();
  SkipFileName(link);
  link.Read<uint64_t>();  // the lock
  Answer().Add(invoke_id).Send(link);
}

void Append(Link& link, StoredFile& file) {
  SkipFileName(link);
  link.Read<uint64_t>();  // the lock
  const uint64_t offset = file.size;
  Answer().Add(kSampleSize).Add(kSampleSize).Add(offset).Add(file.capacity - offset).Send(link);
  uint32_t sample = 0;
  while (!(sample & kLastSample)) {
    sample = link.Read<uint32_t>();
    const uint32_t length = sample & (kZeroSample - 1);
    if (sample & kZeroSample && length > 0) throw Hangup("zeros, which the benchmark never sends");
    file.Append(link, length);
  }
  Answer().Send(link);
}

void ReadFile(Link& link, StoredFile& file) {
  SkipFileName(link);
  const auto offset = link.Read<uint64_t>();
  const auto length = link.Read<uint64_t>();
  Answer().Add(kSampleSize).Send(link);
  const uint64_t size = file.size;
  uint64_t left = offset < size ? std::min(length, size - offset) : 0;
  const char* next = file.Bytes() + offset;
  do {
    const auto sample = static_cast<uint32_t>(std::min<uint64_t>(left, kSampleSize));
    left -= sample;
    const uint32_t header = sample | (left ? 0 : kLastSample);
    link.Write(&header, sizeof header);
    link.Write(next, sample);
    next += sample;
  } while (left > 0);
  Answer().Send(link);
}

// Returns whether the client asks for version 2.
bool ShakeHands(Link& link) {
  const auto invoke_id = link.Read<uint64_t>();
  ReadText(link);                                     // an empty one
  ReadText(link);                                     // the client's name
  for (int i = 0; i < 3; ++i) link.Read<uint32_t>();  // its version
  const std::string asked = ReadText(link);
  const bool is_v2 = asked.size() > 1 && asked[1] & 0x40;
  std::string granted(2, '\0');
  if (is_v2) {
    granted.resize(39);  // with the ids of the gateway and of the session
    granted[1] = '\x80';
    RAND_bytes(reinterpret_cast<unsigned char*>(&granted[2]), 32);
    std::memcpy(&granted[34], &kLargestPayload, sizeof kLargestPayload);
    granted[38] = '\x80';  // numbers in the window
  }
  Answer answer;
  answer.Add(invoke_id).Add("bench").Add(1u).Add(0u).Add(0u).Add(granted);
  answer.Add(uint16_t{0}).Add("").Send(link);
  return is_v2;
}

}  // namespace

void ServeStorage(Link& link, StoredFile& file) {
  if (ShakeHands(link)) {
    ServeFrames(link, file);
    return;
  }
  while (true) {
    const auto function = link.Read<uint64_t>();
    switch (function) {
      case kOpen:
        Open(link, file);
        break;
      case kLock:
        Lock(link);
        break;
      case kUnlock:
        Unlock(link);
        break;
      case kRead:
        ReadFile(link, file);
        break;
      case kAppend:
        Append(link, file);
        break;
      default:
        throw Hangup("unknown function " + std::to_string(function));
    }
  }
}
