#pragma once

#include <optional>
#include <string>

namespace LinuxEx {

// The address of a host that the local network knows by that name, as the SMB helper program wrote
// it: unchecked, and empty for a host that is known without an address. None for an unknown name,
// and at once where no helper is installed. Any thread may call it; it blocks while the helper
// runs.
//
// Defined further up, in smb/, which itself resolves names.
std::optional<std::string> ResolveNetbiosName(const std::string& name);

}  // namespace LinuxEx
