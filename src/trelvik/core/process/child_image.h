#pragma once

#include <string>
#include <vector>

#include "trelvik/core/non_copyable.h"

namespace LinuxEx {

// All that a forked child needs in order to become another program. It is put together before the
// fork, because the child of a threaded program must not allocate.
class ChildImage : Common::NonCopyable {
 public:
  // `arguments` is not empty. `entries` are as for Process::SetEnviron.
  ChildImage(std::vector<std::string> arguments, const std::vector<std::string>& entries,
             bool inherit_environment);

  // Runs the program; returns only if that was not possible.
  void Execute() const;

 private:
  std::vector<std::string> candidates_;
  std::vector<std::string> arguments_;
  std::vector<std::string> environment_;
  std::vector<char*> argument_pointers_;
  std::vector<char*> environment_pointers_;
};

// Adds NAME=value or a bare NAME to a list, in place of an entry with the same name.
void SetEnvironmentEntry(std::vector<std::string>& entries, const std::string& entry);

}  // namespace LinuxEx
