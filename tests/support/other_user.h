#pragma once

#include <sys/types.h>

#include <functional>

namespace TestSupport {

// Another user of the machine, who does `step` over and over beside the test until this object
// goes. Only root can start him: without that right there is none, and the test shall be skipped.
class OtherUser {
 public:
  static constexpr uid_t kId = 65534;

  explicit OtherUser(const std::function<void()>& step);
  ~OtherUser();

  explicit operator bool() const { return process_ > 0; }

 private:
  pid_t process_ = 0;
};

}  // namespace TestSupport
