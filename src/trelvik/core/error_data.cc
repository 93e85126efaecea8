#include "trelvik/core/error_data.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <type_traits>

namespace Common {
namespace {

// A record is freed without running a destructor, and its fields follow it without a gap.
static_assert(std::is_trivially_destructible_v<ErrorData>);
static_assert(std::is_trivially_destructible_v<ErrorField>);
static_assert(sizeof(ErrorData) % alignof(ErrorField) == 0);

constinit std::atomic<const uint8_t*> message_file = nullptr;

bool LiesInMessageFile(const uint8_t* file, const void* text) {
  if (file == nullptr) return false;
  uint32_t size = 0;
  std::memcpy(&size, file, sizeof(size));
  return reinterpret_cast<uintptr_t>(text) - reinterpret_cast<uintptr_t>(file) < size;
}

// Copies texts one behind the other into a block of memory. Without a block it only measures.
class TextStore {
 public:
  TextStore(const uint8_t* file, std::byte* block) : message_file_(file), block_(block) {}

  size_t Size() const { return size_; }

  template <typename Char>
  std::basic_string_view<Char> Keep(std::basic_string_view<Char> text) {
    if (LiesInMessageFile(message_file_, text.data())) return text;
    const size_t offset = size_ + size_ % sizeof(Char);
    size_ = offset + text.size() * sizeof(Char);
    if (block_ == nullptr) return text;
    auto* const copy = reinterpret_cast<Char*>(block_ + offset);
    std::copy(text.begin(), text.end(), copy);
    return {copy, text.size()};
  }

  ErrorText Keep(ErrorText text) {
    if (const auto narrow = text.AsNarrow()) return Keep(*narrow);
    if (const auto wide = text.AsWide()) return Keep(*wide);
    return text;
  }

  ErrorField Keep(ErrorField field) {
    field.Name = Keep(field.Name);
    field.Text = Keep(field.Text);
    return field;
  }

 private:
  const uint8_t* message_file_;
  std::byte* block_;
  size_t size_ = 0;
};

}  // namespace

ErrorData* ErrorData::Create(LineTag tag, ErrorCode code, ErrorText message,
                             std::span<const ErrorField> fields,
                             std::span<const ErrorField> more_fields) noexcept {
  // Read once: measuring and copying must agree even if the file is replaced in between.
  const uint8_t* const file = GetMessageFile();
  TextStore measure(file, nullptr);
  measure.Keep(message);
  for (const auto list : {fields, more_fields}) {
    for (const ErrorField& field : list) measure.Keep(field);
  }

  const size_t field_count = fields.size() + more_fields.size();
  const size_t texts_offset = sizeof(ErrorData) + field_count * sizeof(ErrorField);
  auto* const block =
      static_cast<std::byte*>(::operator new(texts_offset + measure.Size(), std::nothrow));
  if (block == nullptr) return nullptr;

  TextStore texts(file, block + texts_offset);
  message = texts.Keep(message);
  auto* const table = reinterpret_cast<ErrorField*>(block + sizeof(ErrorData));
  ErrorField* next = table;
  for (const auto list : {fields, more_fields}) {
    for (const ErrorField& field : list) std::construct_at(next++, texts.Keep(field));
  }
  return new (block) ErrorData(tag, code, message, {table, field_count});
}

ErrorData* ErrorData::OutOfMemory() noexcept {
  static constinit ErrorData record(LineTag{}, kOutOfMemory, {}, {&kModuleField, 1});
  return Hold(&record);
}

ErrorData* ErrorData::Hold(ErrorData* record) noexcept {
  if (record != nullptr) record->holders_.fetch_add(1, std::memory_order_relaxed);
  return record;
}

void ErrorData::Release(ErrorData* record) noexcept {
  while (record != nullptr && record->holders_.fetch_sub(1, std::memory_order_acq_rel) == 1) {
    ErrorData* const cause = record->cause_;
    ::operator delete(record);
    record = cause;
  }
}

String ErrorData::GetText() const {
  if (const auto narrow = message_.AsNarrow()) return Widen(*narrow);
  return String(message_.AsWide().value_or(StringView()));
}

const ErrorField* ErrorData::FindField(std::string_view name) const {
  const auto field = std::find_if(fields_.begin(), fields_.end(),
                                  [name](const ErrorField& each) { return each.Name == name; });
  return field != fields_.end() ? &*field : nullptr;
}

uint64_t ErrorData::GetNumber(std::string_view name) const {
  const ErrorField* const field = FindField(name);
  return field != nullptr ? field->Number : 0;
}

std::optional<std::string_view> ErrorData::GetAString(std::string_view name) const {
  const ErrorField* const field = FindField(name);
  return field != nullptr ? field->Text.AsNarrow() : std::nullopt;
}

std::optional<StringView> ErrorData::GetWString(std::string_view name) const {
  const ErrorField* const field = FindField(name);
  return field != nullptr ? field->Text.AsWide() : std::nullopt;
}

std::string ErrorData::GetFieldList() const {
  std::string list;
  for (const ErrorField& field : fields_) {
    if (!list.empty()) list += ',';
    list += field.Name;
  }
  return list;
}

void SetMessageFile(const void* file) noexcept {
  message_file.store(static_cast<const uint8_t*>(file), std::memory_order_release);
}

const uint8_t* GetMessageFile() noexcept { return message_file.load(std::memory_order_acquire); }

}  // namespace Common
