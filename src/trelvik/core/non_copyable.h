#pragma once

namespace Common {

// A base for classes whose objects can be neither copied nor moved.
class NonCopyable {
 public:
  NonCopyable(const NonCopyable&) = delete;
  NonCopyable& operator=(const NonCopyable&) = delete;

 protected:
  constexpr NonCopyable() = default;
  ~NonCopyable() = default;
};

}  // namespace Common
