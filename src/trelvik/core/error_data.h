#pragma once

#include <atomic>
#include <concepts>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>

#include "trelvik/core/error_code.h"
#include "trelvik/core/line_tag.h"
#include "trelvik/core/non_copyable.h"
#include "trelvik/core/text/string.h"
#include "trelvik/core/text_id.h"

namespace Common {

// A borrowed text on its way into an error record: a TEXT_* constant, UTF-16, narrow, or none (the
// default, and a null pointer). It ends at its first zero.
class ErrorText {
 public:
  constexpr ErrorText() = default;
  ErrorText(TextFromMessageFile id) : ErrorText(GetTextFromMessageFile(id)) {}
  constexpr ErrorText(std::string_view text) : text_(UpToZero(text)) {}
  ErrorText(StringView text) : text_(UpToZero(text)) {}
  ErrorText(const std::string& text) : ErrorText(text.c_str()) {}
  ErrorText(const String& text) : ErrorText(text.c_str()) {}
  ErrorText(const char* text) {
    if (text != nullptr) text_ = std::string_view(text);
  }
  ErrorText(const char16_t* text) {
    if (text != nullptr) text_ = StringView(text);
  }

  std::optional<std::string_view> AsNarrow() const { return As<std::string_view>(); }
  std::optional<StringView> AsWide() const { return As<StringView>(); }

 private:
  template <typename View>
  std::optional<View> As() const {
    const View* view = std::get_if<View>(&text_);
    return view != nullptr ? std::optional(*view) : std::nullopt;
  }

  std::variant<std::monostate, std::string_view, StringView> text_;
};

// A named detail of an error: a narrow (UTF-8) text, a UTF-16 text or, without a text, a number.
// The name is an ASCII word. A field only borrows; the record that takes it makes its own copy.
struct ErrorField {
  constexpr ErrorField(std::string_view name, ErrorText text) : Name(name), Text(text) {}
  template <std::integral Integer>
  ErrorField(std::string_view name, Integer number)
      : Name(name), Number(static_cast<uint64_t>(number)) {}

  std::string_view Name;
  ErrorText Text;
  uint64_t Number = 0;
};

// The last field of every error raised here names the module that raised it.
inline constexpr std::string_view kModuleName = "msp_trelvik_tool_macarm64_30119";
inline constexpr ErrorField kModuleField{"$module", kModuleName};

// One record of an error chain; see Common::Error, which owns it. Any thread may read it, and the
// views it hands out live as long as the record.
class ErrorData : NonCopyable {
 public:
  // Never 0.
  ErrorCode Code() const { return code_; }
  const LineTag& Tag() const { return tag_; }
  // The record of the error that led to this one, or null.
  const ErrorData* Cause() const { return cause_; }

  // The record's own text, without its causes'. A narrow message is widened, not decoded.
  String GetText() const;

  // The field of that name and type; 0 or none when the record has no such field.
  uint64_t GetNumber(std::string_view name) const;
  std::optional<std::string_view> GetAString(std::string_view name) const;
  std::optional<StringView> GetWString(std::string_view name) const;

  // All fields in order, and their names separated by commas.
  std::span<const ErrorField> Fields() const { return fields_; }
  std::string GetFieldList() const;

 private:
  friend class Error;

  constexpr ErrorData(LineTag tag, ErrorCode code, ErrorText message,
                      std::span<const ErrorField> fields)
      : code_(code), tag_(tag), message_(message), fields_(fields) {}

  // A record with one holder and no cause, with its fields and texts in the same allocation; null
  // when memory is short.
  static ErrorData* Create(LineTag tag, ErrorCode code, ErrorText message,
                           std::span<const ErrorField> fields,
                           std::span<const ErrorField> more_fields = {}) noexcept;
  // A new reference to the static record that stands in for one that could not be allocated.
  static ErrorData* OutOfMemory() noexcept;

  // Both take null. Release goes on along the causes for as long as it was the last holder.
  static ErrorData* Hold(ErrorData* record) noexcept;
  static void Release(ErrorData* record) noexcept;

  ErrorData* MakeCopy() const noexcept { return Create(tag_, code_, message_, fields_); }
  bool IsShared() const noexcept { return holders_.load(std::memory_order_acquire) > 1; }
  const ErrorField* FindField(std::string_view name) const;

  std::atomic<uint64_t> holders_ = 1;
  ErrorCode code_;
  ErrorData* cause_ = nullptr;
  LineTag tag_;
  ErrorText message_;
  std::span<const ErrorField> fields_;
};

// The message file in use (its first four bytes are its size), or null. Whoever loads the file
// publishes it here and keeps it for the rest of the run: records point into it instead of
// copying its texts.
void SetMessageFile(const void* file) noexcept;
const uint8_t* GetMessageFile() noexcept;

}  // namespace Common
