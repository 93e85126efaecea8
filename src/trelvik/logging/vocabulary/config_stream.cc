#include "trelvik/logging/vocabulary/config_stream.h"

#include "trelvik/file/little_endian.h"

namespace Logging {
namespace {

constexpr std::string_view kNumberTag = "dwrd";
constexpr std::string_view kBoolTag = "bool";
constexpr std::string_view kTextTag = "str ";

}  // namespace

Serializer& Serializer::operator<<(uint32_t value) {
  bytes_ += kNumberTag;
  AppendLittleEndian<uint32_t>(bytes_, value);
  return *this;
}

Serializer& Serializer::operator<<(bool value) {
  bytes_ += kBoolTag;
  bytes_ += static_cast<char>(value);
  return *this;
}

Serializer& Serializer::operator<<(const std::string& value) {
  bytes_ += kTextTag;
  AppendLittleEndian<uint32_t>(bytes_, value.size());
  bytes_ += value;
  return *this;
}

Deserializer& Deserializer::operator>>(uint32_t& value) {
  CheckType(kNumberTag);
  value = TakeNumber();
  return *this;
}

Deserializer& Deserializer::operator>>(bool& value) {
  CheckType(kBoolTag);
  value = Take(1).front() != 0;
  return *this;
}

Deserializer& Deserializer::operator>>(std::string& value) {
  CheckType(kTextTag);
  value = Take(TakeNumber());
  return *this;
}

void Deserializer::CheckType(std::string_view tag) {
  if (!bytes_.substr(position_).starts_with(tag)) throw StreamFailure{position_};
  position_ += tag.size();
}

std::string_view Deserializer::Take(size_t count) {
  if (count > bytes_.size() - position_) throw StreamFailure{position_};
  const std::string_view taken = bytes_.substr(position_, count);
  position_ += count;
  return taken;
}

uint32_t Deserializer::TakeNumber() {
  return LoadLittleEndian<uint32_t>(Take(sizeof(uint32_t)), 0);
}

void StoreToStream(Serializer& stream, const ChannelConfig& config) {
  stream << static_cast<uint32_t>(config.GetType());
  config >> stream;
}

std::unique_ptr<ChannelConfig> RestoreFromStream(Deserializer& stream) {
  uint32_t type = 0;
  stream >> type;
  std::unique_ptr<ChannelConfig> config = ChannelConfig::CreateDefault(ChannelType{type});
  if (config) *config << stream;
  return config;
}

}  // namespace Logging
