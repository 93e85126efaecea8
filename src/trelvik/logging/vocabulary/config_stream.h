// The tagged byte stream in which configurations travel between processes
// (docs/logging-udp.md).
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "trelvik/logging/vocabulary/channel_config.h"

namespace Logging {

// Thrown when a stream ends too early or holds something else than was asked for.
struct StreamFailure {
  uint64_t Position;
};

class Serializer {
 public:
  Serializer& operator<<(uint32_t value);
  Serializer& operator<<(bool value);
  Serializer& operator<<(const std::string& value);

  const std::string& Bytes() const { return bytes_; }

 private:
  std::string bytes_;
};

// Reads from bytes that outlive it. Every read may throw StreamFailure.
class Deserializer {
 public:
  explicit Deserializer(std::string_view bytes) : bytes_(bytes) {}

  Deserializer& operator>>(uint32_t& value);
  Deserializer& operator>>(bool& value);
  Deserializer& operator>>(std::string& value);

  uint64_t Position() const { return position_; }

 private:
  void CheckType(std::string_view tag);
  std::string_view Take(size_t count);
  uint32_t TakeNumber();

  std::string_view bytes_;
  size_t position_ = 0;
};

void StoreToStream(Serializer& stream, const ChannelConfig& config);

// Null for an unknown type, of which nothing more is read.
std::unique_ptr<ChannelConfig> RestoreFromStream(Deserializer& stream);

}  // namespace Logging
