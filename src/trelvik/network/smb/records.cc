#include "trelvik/network/smb/records.h"

#include "trelvik/core/text/letter_case.h"
#include "trelvik/core/text/utf8.h"

namespace LinuxEx {

Common::String KeyOf(Common::String name) {
  Common::ConvertToUpperCase(name);
  return name;
}

bool SmbCredentialsImpl::Set(const Credentials& credentials) {
  if (credentials.UserName.empty()) return false;
  if (credentials != value_) {
    value_ = credentials;
    changed_ = true;
  }
  return true;
}

ShareInfo& HostInfo::FindOrAddShare(const Common::String& name, bool checked) {
  return Shares.try_emplace(KeyOf(name), name, *this, checked).first->second;
}

std::string HostInfo::NameForShares() const {
  return Common::ConvertToUtf8(NetbiosName.empty() ? Name : NetbiosName);
}

}  // namespace LinuxEx
