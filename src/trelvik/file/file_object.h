#pragma once

#include <cstdint>
#include <string_view>
#include <utility>

#include "trelvik/core/error.h"
#include "trelvik/core/non_copyable.h"
#include "trelvik/file/file_error.h"

// The code of a request: four characters, the first in the lowest byte.
constexpr uint64_t RequestCode(std::string_view name) {
  uint64_t code = 0;
  for (auto c = name.rbegin(); c != name.rend(); ++c) code = code << 8 | static_cast<uint8_t>(*c);
  return code;
}

// A request that no interface declares. Each kind derives from this record, adds its fields and
// names its code as `kCode`; "trelvik/file/requests.h" holds those of the file layer.
struct ioctl_argument {
  explicit ioctl_argument(uint64_t code) : Code(code) {}

  // This request as a `Request`, or null when it is of another kind.
  template <class Request>
  Request* As() {
    return Code == Request::kCode ? static_cast<Request*>(this) : nullptr;
  }

  const uint64_t Code;
};

// The root of every stream, file, directory and iterator.
//
// No operation of the family throws or returns an error code: a failure is stored in `last_error`,
// and callers look there after a sequence of calls (see FileUtils::CheckFileObject). The error of
// a file or iterator is sticky: operations that find it set do nothing, until somebody takes it.
//
// An object is used by one thread at a time.
class file_object : Common::NonCopyable {
 public:
  virtual ~file_object() = default;

  // Performs a request. One that the object does not know is "unsupported".
  virtual void IOCTL(ioctl_argument& request);

  bool HasError() const { return static_cast<bool>(last_error); }

  // Returns the last error and leaves success in its place, so that the object is usable again.
  Common::Error TakeError() { return std::exchange(last_error, Common::Success); }

  Common::Error last_error;

 protected:
  // Stores the file error "unsupported", unless an error is set.
  void RefuseAsUnsupported(const Common::LineTag& tag);
};
