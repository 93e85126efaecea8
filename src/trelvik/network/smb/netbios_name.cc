#include "trelvik/network/sockets/netbios_name.h"

#include "trelvik/network/smb/browser_impl.h"

namespace LinuxEx {

std::optional<std::string> ResolveNetbiosName(const std::string& name) {
  Common::Error ignored;
  return SambaBrowserImpl::Instance().Resolve(name, ignored);
}

}  // namespace LinuxEx
