#pragma once

// The temporary folders on which network shares are mounted.

#include <string>
#include <string_view>

#include "trelvik/core/error.h"

namespace LinuxEx {

// The canonical path of /var/run, followed by "/.mnt_net_". Only root may create folders there.
const std::string& GetNetworkMountPrefix();

// A new path of the prefix, the protocol's three letters (else "unk"), "_" and a GUID; nothing is
// created. Empty when the system gives no GUID.
std::string GenerateTempNetMountPoint(std::string_view protocol,
                                      const std::string& prefix = GetNetworkMountPrefix());

// Makes the folder, for its owner alone, unless it exists.
Common::Error SmbCreateMountPoint(const std::string& path);
Common::Error SmbRemoveMountPoint(const std::string& path);

// Whether the host behind a mount point has gone away.
bool IsMountedHostDown(const std::string& path);

}  // namespace LinuxEx
