#include "trelvik/core/error.h"

#include <cstring>

namespace Common {

Error::Error(LineTag tag, ErrorCode code, ErrorText message,
             std::initializer_list<ErrorField> fields) noexcept {
  if (code == ErrorCode()) return;
  head_ = ErrorData::Create(tag, code, message, fields, {&kModuleField, 1});
  if (head_ == nullptr) head_ = ErrorData::OutOfMemory();
}

Error Error::FromPosixError(LineTag tag, int number) noexcept {
  return Error(tag, kPosixError, std::strerror(number), {{"code", static_cast<unsigned>(number)}});
}

Error Error::Cause() const noexcept {
  return Error(ErrorData::Hold(head_ != nullptr ? head_->cause_ : nullptr));
}

Error Error::Find(ErrorCode code) const noexcept {
  ErrorData* record = head_;
  while (record != nullptr && record->Code() != code) record = record->cause_;
  return Error(ErrorData::Hold(record));
}

Error& Error::SetCause(Error cause) noexcept {
  if (head_ == nullptr) return *this = std::move(cause);
  if (head_->IsShared()) {
    ErrorData* const copy = head_->MakeCopy();
    if (copy == nullptr) return *this;
    *this = Error(copy);
  }
  // The earlier cause goes away with the parameter.
  std::swap(head_->cause_, cause.head_);
  return *this;
}

Error& Error::AddPosixError(LineTag tag, int number) noexcept {
  return SetCause(FromPosixError(tag, number));
}

Error& Error::AddPosixError(int number) noexcept { return AddPosixError(LINE_TAG, number); }

}  // namespace Common
