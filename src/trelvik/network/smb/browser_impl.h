#pragma once

#include <optional>
#include <string>

#include "trelvik/core/threads/mutex.h"
#include "trelvik/network/smb/browser.h"
#include "trelvik/network/smb/machine.h"
#include "trelvik/network/smb/neighbourhood.h"
#include "trelvik/network/smb/share_access.h"

namespace LinuxEx {

// The SMB browser that asks the helper program. It checks the handles, holds the lock and runs the
// callbacks; Neighbourhood and ShareAccess do the asking.
class SambaBrowserImpl final : public SambaBrowser {
 public:
  // The process-wide browser of ThisMachine. It is never destroyed, and unmounts at exit.
  static SambaBrowserImpl& Instance();

  // `machine` must outlive the browser.
  explicit SambaBrowserImpl(const SmbMachine& machine);
  ~SambaBrowserImpl() override;

  // The address of the host that ResolveHost finds, which may be empty; none without a host.
  std::optional<std::string> Resolve(const std::string& name, Common::Error& error);

  IteratorPtr CreateHostIterator(BaseHolder* workgroup, Common::Error& error) override;
  IteratorPtr CreateShareIterator(BaseHolder* host, Common::Error& error) override;
  IteratorPtr CreateIteratorByHolder(BaseHolder* holder, Common::Error& error) override;
  BaseHolder* FindShare(BaseHolder* host, const Common::String& name,
                        Common::Error& error) override;
  HostInfo* ResolveHost(const Common::String& name, Common::Error& error, BaseHolder* workgroup,
                        const Credentials* credentials) override;
  Common::Error QueryShareMountPoint(BaseHolder* share, Common::String& mount_point) override;
  Common::Error MountShare(BaseHolder* host, const Common::String& share_name,
                           Common::String& mount_point) override;
  Common::Error UmountShare(BaseHolder* host, const Common::String& share_name) override;
  Common::Error GetNameByHolder(BaseHolder* holder, Common::String& name) override;

  IteratorPtr CreateWorkgroupIterator(Common::Error& error) override;
  void RegisterWorkgroupNotificationCallback(WorkgroupCallback callback) override;
  void RegisterAskPasswordCallback(AskPasswordCallback callback) override;
  bool GetGlobalCredentials(Credentials& credentials) override;
  bool SetGlobalCredentials(const Credentials& credentials) override;
  bool GetHostCredentials(BaseHolder* host, Credentials& credentials) override;
  bool SetHostCredentials(BaseHolder* host, const Credentials& credentials) override;
  bool GetHostDescription(BaseHolder* host, Common::String& description) override;
  bool GetShareDescription(BaseHolder* share, Common::String& description) override;
  ShareInfo* GetShareHolderByName(BaseHolder* host, const Common::String& name) override;
  BaseHolder* FindWorkgroup(const Common::String& name) override;
  BaseHolder* GetWorkgroupByHost(BaseHolder* host) override;

 private:
  // These take the lock.
  void EnumerateWorkgroups();
  uint32_t EnumerateWorkgroupsThread();
  void CleanupMounts();

  // These are called with it.
  void NotifyOfWorkgroup();
  Common::Error AskPassword(HostInfo& host, const Common::String& share_name);

  // One lock for all that follows, held while the helper runs: an answer about one host may touch
  // any other, so locks of their own would have no order.
  Mutex lock_;
  Neighbourhood neighbourhood_;
  ShareAccess shares_;
  WorkgroupCallback on_new_workgroup_;
  AskPasswordCallback ask_password_;
  bool workgroups_asked_for_ = false;
  bool notifying_ = false;
};

}  // namespace LinuxEx
