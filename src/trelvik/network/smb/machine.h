#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <vector>

#include "trelvik/network/smb/mount_points.h"
#include "trelvik/network/smb/name_servers.h"
#include "trelvik/network/smb/velsmb_bin.h"

namespace LinuxEx {

// All that an SMB browser takes from the machine it runs on. The defaults are this machine's;
// tests put their own in.
struct SmbMachine {
  using Clock = std::chrono::steady_clock;

  VelsmbBin Helper;
  std::string MountPrefix = GetNetworkMountPrefix();
  std::function<SmbSuppDetails::DnsInfo()> QueryDnsInfo = SmbSuppDetails::QueryDnsInfo;
  std::function<bool(const std::string& mount_point)> IsHostDown = IsMountedHostDown;
  std::function<Clock::time_point()> Now = Clock::now;
};

// The one of the process-wide browser. It must not change once that browser exists.
inline SmbMachine& ThisMachine() {
  static auto* const machine = new SmbMachine;
  return *machine;
}

}  // namespace LinuxEx
