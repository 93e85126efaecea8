#include "trelvik/file/backup/chunk_format.h"

#include <algorithm>

#include "trelvik/file/little_endian.h"

namespace {

constexpr size_t kTimesSize = 16;
constexpr size_t kAttributeHeadSize = 10;
constexpr size_t kStreamHeadSize = 20;
constexpr size_t kIdentityHeadSize = 20;
constexpr size_t kMaxIdentitySize =
    kIdentityHeadSize + sizeof(uint16_t) + sizeof(char16_t) * (posix_identity::kMaxLinkTarget + 1);

// Hands out the numbers of a record one after the other.
class FieldCursor {
 public:
  explicit FieldCursor(std::string_view bytes) : rest_(bytes) {}

  // False when the record ends before the last of them does.
  template <class... Numbers>
  bool Take(Numbers&... numbers) {
    return (TakeOne(numbers) && ...);
  }

 private:
  template <class Number>
  bool TakeOne(Number& number) {
    if (rest_.size() < sizeof number) return false;
    number = LoadLittleEndian<Number>(rest_, 0);
    rest_.remove_prefix(sizeof number);
    return true;
  }

  std::string_view rest_;
};

template <class... Numbers>
std::string Pack(Numbers... numbers) {
  std::string bytes;
  (AppendLittleEndian(bytes, numbers), ...);
  return bytes;
}

std::string EncodeIdentityTail(const posix_identity& identity) {
  if (IsDevice(identity.Type)) return Pack(identity.DeviceMajor, identity.DeviceMinor);
  if (identity.Type != file_type::symbolic_link) return {};
  std::string tail = Pack(static_cast<uint16_t>(identity.LinkTarget.size()));
  for (const char16_t unit : identity.LinkTarget) AppendLittleEndian(tail, unit);
  return tail + Pack(u'\0');
}

bool DecodeIdentityTail(std::string_view tail, posix_identity& identity) {
  FieldCursor fields(tail);
  if (IsDevice(identity.Type)) return fields.Take(identity.DeviceMajor, identity.DeviceMinor);
  if (identity.Type != file_type::symbolic_link) return true;

  // The terminating zero counts, not the length in front of the text.
  uint16_t length = 0;
  if (!fields.Take(length)) return false;
  for (char16_t unit = 0; fields.Take(unit);) {
    if (unit == u'\0') return true;
    identity.LinkTarget += unit;
  }
  return false;
}

}  // namespace

Common::Error CheckCanceled(backup_callback* callback) {
  return callback && callback->IsCanceled() ? FileError(LINE_TAG, kFileCanceled) : Common::Success;
}

Common::Error ReadField(i_file& chunk, size_t size, std::string& bytes) {
  bytes.resize(size);
  chunk.Read(bytes.data(), size);
  return chunk.TakeError();
}

Common::Error ReadRecordHead(i_file& chunk, size_t size, std::string& bytes) {
  bytes.resize(size);
  size_t done = 0;
  chunk.Read(bytes.data(), size, done);
  bytes.resize(done);
  if (chunk.HasError()) return chunk.TakeError();
  return done == 0 || done == size ? Common::Success : FileError(LINE_TAG, kFileEof);
}

Common::Error SkipBytes(i_file& chunk, uint64_t size, backup_callback* callback) {
  for (std::string piece; size > 0; size -= piece.size()) {
    if (auto error = CheckCanceled(callback)) return error;
    if (auto error = ReadField(chunk, std::min<uint64_t>(size, kCopyStep), piece)) return error;
  }
  return Common::Success;
}

std::string EncodeWord(uint32_t word) { return Pack(word); }

Common::Error ReadWord(i_file& chunk, uint32_t& word) {
  std::string bytes;
  if (auto error = ReadField(chunk, sizeof word, bytes)) return error;
  FieldCursor(bytes).Take(word);
  return Common::Success;
}

std::string EncodeTimes(const file_times& times) {
  return Pack(times.Modification, times.Creation);
}

Common::Error ReadTimes(i_file& chunk, file_times& times) {
  std::string bytes;
  if (auto error = ReadField(chunk, kTimesSize, bytes)) return error;
  FieldCursor(bytes).Take(times.Modification, times.Creation);
  return Common::Success;
}

std::string EncodeIdentity(const posix_identity& identity) {
  const std::string tail = EncodeIdentityTail(identity);
  return Pack(static_cast<uint32_t>(kIdentityHeadSize + tail.size()),
              static_cast<uint32_t>(identity.Type), identity.Owner, identity.Group,
              identity.Permissions) +
         tail;
}

Common::Error ReadIdentity(i_file& chunk, posix_identity& identity) {
  std::string bytes;
  if (auto error = ReadField(chunk, kIdentityHeadSize, bytes)) return error;
  uint32_t size = 0;
  uint32_t type = 0;
  identity = {};
  FieldCursor(bytes).Take(size, type, identity.Owner, identity.Group, identity.Permissions);
  identity.Type = static_cast<file_type>(type);
  identity.HasAccess = size >= kIdentityHeadSize;
  if (size > kMaxIdentitySize) return FileError(LINE_TAG, kFileCorrupted);

  const size_t tail_size = identity.HasAccess ? size - kIdentityHeadSize : 0;
  if (auto error = ReadField(chunk, tail_size, bytes)) return error;
  if (!DecodeIdentityTail(bytes, identity)) return FileError(LINE_TAG, kFileCorrupted);
  return Common::Success;
}

std::string EncodeAttributeHead(const attribute_head& head) {
  return Pack(static_cast<uint16_t>(head.Name.size() + 1), head.ValueSize) + head.Name + '\0';
}

Common::Error ReadAttributeHead(i_file& chunk, std::optional<attribute_head>& head) {
  head.reset();
  std::string bytes;
  if (auto error = ReadRecordHead(chunk, kAttributeHeadSize, bytes)) return error;
  uint16_t name_size = 0;
  uint64_t value_size = 0;
  if (!FieldCursor(bytes).Take(name_size, value_size)) return Common::Success;
  if (auto error = ReadField(chunk, name_size, bytes)) return error;
  head = {.Name = bytes.substr(0, bytes.find('\0')), .ValueSize = value_size};
  return Common::Success;
}

Common::Error ReadStreamHead(i_file& chunk, std::optional<win32_stream_id>& head) {
  head.reset();
  std::string bytes;
  if (auto error = ReadRecordHead(chunk, kStreamHeadSize, bytes)) return error;
  win32_stream_id id;
  if (FieldCursor(bytes).Take(id.StreamId, id.Attributes, id.Size, id.NameSize)) head = id;
  return Common::Success;
}
