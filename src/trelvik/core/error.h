#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <utility>
#include <vector>

#include "platform/export.h"
#include "trelvik/core/error_code.h"
#include "trelvik/core/error_data.h"
#include "trelvik/core/line_tag.h"

namespace Common {

// The one error value of the program, thrown or returned by value: a handle to a chain of records
// that leads from what was raised to what caused it. The empty handle is success.
//
//   throw Error(LINE_TAG, kFileNotFound, TEXT_FILE_NOT_FOUND);
//   throw Error(LINE_TAG, kLoginFailed, Core::FormatString(TEXT_X, user)).SetCause(inner);
//   const int number = errno;  // first: building the error may change it
//   return Error(LINE_TAG, kReadError, TEXT_FILE_READ_ERROR).AddPosixError(LINE_TAG, number);
//
// A kind of error is a function that gives its fields their names:
//
//   Error PosixFileError(LineTag tag, ErrorCode code, ErrorText text, StringView path) {
//     return Error(tag, code, text, {{"path", path}});
//   }
//
// Copies share the chain, cost one atomic increment and may go to other threads; a shared record
// never changes. One handle is no safer against concurrent assignment than a pointer. Nothing
// here throws for lack of memory but the binary form: the error becomes kOutOfMemory instead.
//
// FormatErrorMessage (error_message.h) gives the text of a chain.
class TRELVIK_EXPORT Error final {
 public:
  using ErrorData = Common::ErrorData;

  static constexpr LineTag SuccessTag{};

  constexpr Error() noexcept = default;
  // A chain of one record, with "$module" added to its fields. Code 0 makes success.
  Error(LineTag tag, ErrorCode code, ErrorText message = {},
        std::initializer_list<ErrorField> fields = {}) noexcept;

  // A kPosixError record alone: the system's text for the errno, and the errno as "code".
  static Error FromPosixError(LineTag tag, int number) noexcept;

  Error(const Error& other) noexcept : head_(ErrorData::Hold(other.head_)) {}
  Error(Error&& other) noexcept : head_(std::exchange(other.head_, nullptr)) {}
  Error& operator=(Error other) noexcept {
    std::swap(head_, other.head_);
    return *this;
  }
  constexpr ~Error() {
    if (head_ != nullptr) ErrorData::Release(head_);
  }

  // True for a failure.
  explicit operator bool() const noexcept { return head_ != nullptr; }
  // The code of the head record; 0 for success.
  ErrorCode Code() const noexcept { return head_ != nullptr ? head_->Code() : ErrorCode(); }
  // The head record with its text, tag and fields; null for success.
  const ErrorData* Head() const noexcept { return head_; }
  // The chain without its head; success when there is no cause.
  Error Cause() const noexcept;
  // The chain from its first record with that code on; success when there is none.
  Error Find(ErrorCode code) const noexcept;

  // Makes `cause` the cause of the head, in place of an earlier one; success becomes `cause`
  // itself. Other holders of the chain see no change.
  Error& SetCause(Error cause) noexcept;
  // SetCause with FromPosixError.
  Error& AddPosixError(LineTag tag, int number) noexcept;
  Error& AddPosixError(int number) noexcept;

  // The chain in the binary error form (docs/binary-error-form.md).
  std::vector<uint8_t> Serialize() const;
  // Rebuilds a chain. Damage ends the reading and the records before it stay, so the result may
  // be success: a caller who knows that something failed needs an error to fall back on.
  static Error Deserialize(std::span<const uint8_t> bytes);

  // Does nothing. Being the only virtual function, it ties the class's type identity to the
  // library that defines it, libplinth, so that all sides catch one and the same type.
  virtual void DummyVirtualMethod();

 private:
  // Takes over one reference.
  explicit Error(ErrorData* head) noexcept : head_(head) {}

  ErrorData* head_ = nullptr;
};

// Being constexpr, it needs no code before `main` or at exit. That matters to libplinth, which
// includes this header but does not have the code that releases a record.
inline constexpr Error Success;

// Throws `error` unless it is success.
inline void ThrowIfFailed(const Error& error) {
  if (error) throw Error(error);
}

}  // namespace Common
