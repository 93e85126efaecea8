#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "tests/support/temp_dir.h"
#include "trelvik/network/smb/machine.h"

namespace TestSupport {

using Lines = std::vector<std::string>;

// A shell script in the place of the SMB helper program. It records each call and plays the answer
// given for it, or ends with status 1. A call reads as its arguments, followed by " <" and its
// standard input if there is any.
class FakeHelper {
 public:
  FakeHelper();

  // `calls` is a shell pattern. The latest answer that matches counts.
  void Answer(std::string_view calls, std::string_view output, int status = 0);

  // The calls since the last time.
  Lines TakeCalls();
  std::string LastEnvironment() const { return ReadFile(folder_ / "environment"); }
  // The folders that exist under the machine's mount prefix.
  Lines MountPoints() const;

  std::string Path() const { return folder_ / "helper"; }
  // A machine with this helper, the name servers "ns1" and "ns2", and no domain to look up.
  LinuxEx::SmbMachine Machine() const;

 private:
  TempDir folder_;
  std::string answers_;
};

}  // namespace TestSupport
