// Error::Serialize and Error::Deserialize. The layout is in docs/binary-error-form.md.

#include <deque>
#include <new>
#include <optional>
#include <set>

#include "trelvik/core/error.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/threads/static_mutex.h"

namespace Common {
namespace {

constexpr uint8_t kVersion = 1;
constexpr int kByteBits = 8;

enum class FieldType : uint8_t { Narrow = 'A', Wide = 'W', Number = 'N' };

// The fields in which a record's tag travels.
constexpr std::string_view kFileField = "$file";
constexpr std::string_view kFunctionField = "$func";
constexpr std::string_view kLineField = "$line";

class Writer {
 public:
  Writer() { PutNumber(kVersion); }

  void PutRecord(const ErrorData& record) {
    const LineTag& tag = record.Tag();
    PutNumber(record.Code().Value());
    PutNumber(tag.Id);
    PutText(ConvertToUtf8(record.GetText()));
    for (const ErrorField& field : record.Fields()) PutField(field);
    if (tag.File != nullptr) PutField({kFileField, tag.File});
    if (tag.Function != nullptr) PutField({kFunctionField, tag.Function});
    if (tag.Line != 0) PutField({kLineField, tag.Line});
    PutText("");
  }

  std::vector<uint8_t> Finish() { return std::move(bytes_); }

 private:
  template <typename Number>
  void PutNumber(Number number) {
    for (size_t i = 0; i < sizeof(number); ++i) {
      bytes_.push_back(static_cast<uint8_t>(number >> i * kByteBits));
    }
  }

  void PutText(std::string_view text) {
    bytes_.insert(bytes_.end(), text.begin(), text.end());
    bytes_.push_back(0);
  }

  void PutType(FieldType type) { PutNumber(static_cast<uint8_t>(type)); }

  void PutField(const ErrorField& field) {
    // An empty name would read as the end of the record.
    if (field.Name.empty()) return;
    PutText(field.Name);
    if (const auto narrow = field.Text.AsNarrow()) {
      PutType(FieldType::Narrow);
      PutText(*narrow);
    } else if (const auto wide = field.Text.AsWide()) {
      PutType(FieldType::Wide);
      PutText(ConvertToUtf8(*wide));
    } else {
      PutType(FieldType::Number);
      PutNumber(field.Number);
    }
  }

  std::vector<uint8_t> bytes_;
};

// A record as it arrived. Its texts are borrowed from the input and from the reader.
struct ArrivedRecord {
  ErrorCode Code;
  uint64_t TagId = 0;
  StringView Text;
  std::vector<ErrorField> Fields;
};

// Every Take gives none when the input ends too early or is malformed.
class Reader {
 public:
  explicit Reader(std::span<const uint8_t> bytes)
      : rest_(reinterpret_cast<const char*>(bytes.data()), bytes.size()) {}

  bool TakeVersion() { return TakeNumber<uint8_t>() == kVersion; }

  // The record is valid until the next call.
  std::optional<ArrivedRecord> TakeRecord() {
    wide_texts_.clear();
    const auto code = TakeNumber<uint32_t>();
    const auto tag_id = TakeNumber<uint64_t>();
    const auto text = TakeWideText();
    if (!code || *code == 0 || !tag_id || !text) return std::nullopt;

    ArrivedRecord record{ErrorCode(*code), *tag_id, *text, {}};
    while (const auto name = TakeText()) {
      if (name->empty()) return record;
      const auto field = TakeField(*name);
      if (!field) break;
      record.Fields.push_back(*field);
    }
    return std::nullopt;
  }

 private:
  template <typename Number>
  std::optional<Number> TakeNumber() {
    if (rest_.size() < sizeof(Number)) return std::nullopt;
    uint64_t number = 0;
    for (size_t i = 0; i < sizeof(Number); ++i) {
      number |= uint64_t{static_cast<uint8_t>(rest_[i])} << i * kByteBits;
    }
    rest_.remove_prefix(sizeof(Number));
    return static_cast<Number>(number);
  }

  std::optional<std::string_view> TakeText() {
    const std::string_view text = UpToZero(rest_);
    if (text.size() == rest_.size()) return std::nullopt;
    rest_.remove_prefix(text.size() + 1);
    return text;
  }

  std::optional<StringView> TakeWideText() {
    const auto text = TakeText();
    if (!text || !ConvertFromUtf8(wide_texts_.emplace_back(), *text)) return std::nullopt;
    return wide_texts_.back();
  }

  std::optional<ErrorField> TakeField(std::string_view name) {
    // In the field list, a name with a comma would pass for two.
    if (name.find(',') != std::string_view::npos) return std::nullopt;
    switch (FieldType{TakeNumber<uint8_t>().value_or(0)}) {
      case FieldType::Narrow:
        return Named(name, TakeText());
      case FieldType::Wide:
        return Named(name, TakeWideText());
      case FieldType::Number:
        return Named(name, TakeNumber<uint64_t>());
    }
    return std::nullopt;
  }

  template <typename Value>
  static std::optional<ErrorField> Named(std::string_view name, std::optional<Value> value) {
    return value ? std::optional(ErrorField(name, *value)) : std::nullopt;
  }

  std::string_view rest_;
  std::deque<String> wide_texts_;
};

// A copy of the text that lives as long as the process, as the texts of a tag must.
const char* Intern(std::string_view text) {
  static constinit StaticMutex mutex;
  static auto& texts = *new std::set<std::string>;
  const LockGuard lock(mutex);
  return texts.emplace(text).first->c_str();
}

// False for a field that is no part of a tag.
bool PutIntoTag(const ErrorField& field, LineTag& tag) {
  const auto narrow = field.Text.AsNarrow();
  if (narrow && field.Name == kFileField) {
    tag.File = Intern(*narrow);
  } else if (narrow && field.Name == kFunctionField) {
    tag.Function = Intern(*narrow);
  } else if (!narrow && !field.Text.AsWide() && field.Name == kLineField) {
    tag.Line = static_cast<uint32_t>(field.Number);
  } else {
    return false;
  }
  return true;
}

}  // namespace

std::vector<uint8_t> Error::Serialize() const {
  Writer writer;
  for (const ErrorData* record = head_; record != nullptr; record = record->Cause()) {
    writer.PutRecord(*record);
  }
  return writer.Finish();
}

Error Error::Deserialize(std::span<const uint8_t> bytes) {
  Error chain;
  Reader reader(bytes);
  if (!reader.TakeVersion()) return chain;

  ErrorData** link = &chain.head_;
  while (const std::optional<ArrivedRecord> record = reader.TakeRecord()) {
    LineTag tag{.Id = record->TagId};
    std::vector<ErrorField> fields;
    for (const ErrorField& field : record->Fields) {
      if (!PutIntoTag(field, tag)) fields.push_back(field);
    }
    *link = ErrorData::Create(tag, record->Code, record->Text, fields);
    if (*link == nullptr) throw std::bad_alloc();
    link = &(*link)->cause_;
  }
  return chain;
}

}  // namespace Common
