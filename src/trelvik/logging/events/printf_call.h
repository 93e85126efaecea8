#pragma once

#include <cstdarg>
#include <cstddef>
#include <memory_resource>
#include <string>

#include "trelvik/core/non_copyable.h"

namespace Logging {

// A printf format with its arguments, which can be formatted any number of times while the
// variadic call that they belong to lasts. A null format gives no text.
class PrintfCall : Common::NonCopyable {
 public:
  PrintfCall(const char* format, va_list arguments) : format_(format) {
    va_copy(arguments_, arguments);
  }
  ~PrintfCall() { va_end(arguments_); }

  // Appends no more than `limit` bytes.
  void AppendTo(std::pmr::string& text, size_t limit) const;

 private:
  size_t Print(char* buffer, size_t size) const;

  const char* format_;
  mutable va_list arguments_;
};

}  // namespace Logging
