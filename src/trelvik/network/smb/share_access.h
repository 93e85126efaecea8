#pragma once

#include <functional>
#include <string>

#include "trelvik/core/error.h"
#include "trelvik/network/smb/machine.h"
#include "trelvik/network/smb/neighbourhood.h"
#include "trelvik/network/smb/records.h"

namespace LinuxEx {

// Lists, mounts and unmounts shares for an SMB browser, and asks for passwords for as long as the
// host denies access. browser.h tells what each operation promises. Every call needs the browser's
// lock.
class ShareAccess : Common::NonCopyable {
 public:
  // It lets go of the lock, so any record may have changed when it returns.
  using AskPassword = std::function<Common::Error(HostInfo&, const Common::String& share_name)>;

  ShareAccess(const SmbMachine& machine, Neighbourhood& neighbourhood, AskPassword ask_password)
      : machine_(machine), neighbourhood_(neighbourhood), ask_password_(std::move(ask_password)) {}

  SmbCredentialsImpl& GlobalLogin() { return global_login_; }

  // Adds and updates the host's shares; it never removes one.
  Common::Error EnumerateShares(HostInfo& host);

  Common::Error QueryShareMountPoint(ShareInfo& share, Common::String& mount_point);
  Common::Error MountShare(HostInfo& host, const Common::String& name, Common::String& mount_point);
  Common::Error UmountShare(ShareInfo& share);

  // Unmounts the host's shares whatever their counts, and removes the mount points that are free.
  void CleanupHostMountPoints(HostInfo& host);

 private:
  const Credentials* CredentialsFor(const HostInfo& host) const;
  std::string NewMountPoint() const;
  Common::Error PrepareMountPoint(ShareInfo* share, std::string& path) const;
  bool UnmountMountPoint(const std::string& path) const;
  void RenewShareStatus(ShareInfo& share) const;

  const SmbMachine& machine_;
  Neighbourhood& neighbourhood_;
  const AskPassword ask_password_;
  SmbCredentialsImpl global_login_;
};

}  // namespace LinuxEx
