#pragma once

#include <string>

// While it lives, the host tells this program that `folder` and all below it lie on an SMB share.
// One at a time; make it while no handle is in use.
class PretendedShare {
 public:
  explicit PretendedShare(const std::string& folder);
  PretendedShare(const PretendedShare&) = delete;
  PretendedShare& operator=(const PretendedShare&) = delete;
  ~PretendedShare();
};
