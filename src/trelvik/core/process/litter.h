#pragma once

#include <atomic>
#include <string_view>

#include "trelvik/core/non_copyable.h"

namespace Common {

// The name of a file, or of a folder that holds nothing else, which has to go when a signal ends
// the process. Otherwise its owner removes it, as ever.
class Litter : NonCopyable {
 public:
  enum class Kind { File, Folder };

  // The process has room for a few names; any more, and one of excessive length, are left out.
  Litter(Kind kind, std::string_view path);
  ~Litter();

 private:
  std::atomic<bool>* present_ = nullptr;
};

// Removes all that is named now. For signal handlers: nothing but `unlink` and `rmdir` is called.
void RemoveLitter();

}  // namespace Common
