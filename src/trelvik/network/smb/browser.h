#pragma once

// The SMB network neighbourhood: workgroups, their hosts, and the hosts' shares.
//
// Names are compared without regard to case. Nothing throws; an `error` argument is always set,
// to success if nothing failed. Any thread may call; a call waits for the SMB helper program, and
// for the calls of other threads.

#include <functional>
#include <memory>

#include "trelvik/core/error.h"
#include "trelvik/core/non_copyable.h"
#include "trelvik/network/smb/velsmb_bin.h"

namespace LinuxEx {

// The handle of a workgroup, a host or a share. It is valid for as long as its browser.
class BaseHolder;

// A null handle, or one of the wrong kind, is kFileNotFound or false unless said otherwise.
class BaseBrowser : Common::NonCopyable {
 public:
  // Walks in the order of the upper-case names. It must not outlive its browser.
  class Iterator : Common::NonCopyable {
   public:
    virtual ~Iterator() = default;

    // Null at the end.
    virtual BaseHolder* GetHolder() const = 0;
    virtual void Next() = 0;
  };
  // Null after a failure.
  using IteratorPtr = std::unique_ptr<Iterator>;

  // Unmounts what is still mounted.
  virtual ~BaseBrowser() = default;

  // Each master browser of the workgroup is asked once.
  virtual IteratorPtr CreateHostIterator(BaseHolder* workgroup, Common::Error& error) = 0;
  // The shares that were ever listed or mounted, but for those that FindShare made up and that were
  // not mounted. A listing counts for 300 seconds, or until the host's credentials change.
  virtual IteratorPtr CreateShareIterator(BaseHolder* host, Common::Error& error) = 0;
  // Starts at `holder` and goes on through its known siblings. Null for a host whose workgroup
  // cannot be found out.
  virtual IteratorPtr CreateIteratorByHolder(BaseHolder* holder, Common::Error& error) = 0;

  // The host's share of that name, made up if it is not known. The host is not asked.
  virtual BaseHolder* FindShare(BaseHolder* host, const Common::String& name,
                                Common::Error& error) = 0;
  // The host of that name, first looked for in `workgroup`; null if there is none. A host that
  // denies access gives both a handle, which can take credentials, and an error.
  virtual BaseHolder* ResolveHost(const Common::String& name, Common::Error& error,
                                  BaseHolder* workgroup, const Credentials* credentials) = 0;

  // Where the share is or will be mounted; nothing is created. kFileOpenError for a wrong handle.
  virtual Common::Error QueryShareMountPoint(BaseHolder* share, Common::String& mount_point) = 0;
  // Mounts are counted: all users of a share get one mount, which the last UmountShare ends. Every
  // failure is kSmbMountFailed, with the reason as its cause.
  virtual Common::Error MountShare(BaseHolder* host, const Common::String& share_name,
                                   Common::String& mount_point) = 0;
  // kFileNotFound also when unmounting fails; the mount is forgotten all the same.
  virtual Common::Error UmountShare(BaseHolder* host, const Common::String& share_name) = 0;

  // Hosts have their names in upper case.
  virtual Common::Error GetNameByHolder(BaseHolder* holder, Common::String& name) = 0;
};

class SambaBrowser : public BaseBrowser {
 public:
  // Tells of a new workgroup, on the thread that learned of it. It may call the browser, but must
  // neither throw nor wait for another thread that calls it.
  using WorkgroupCallback = std::function<void()>;
  // Called when a host denies access to a share or, with an empty name, to its list of shares. It
  // stores other credentials and answers success to try again, or a failure to give up with. Other
  // threads can use the browser meanwhile.
  using AskPasswordCallback =
      std::function<Common::Error(BaseHolder* host, const Common::String& share_name)>;

  // The network is searched for workgroups once.
  virtual IteratorPtr CreateWorkgroupIterator(Common::Error& error) = 0;

  // Null removes the callback.
  virtual void RegisterWorkgroupNotificationCallback(WorkgroupCallback callback) = 0;
  virtual void RegisterAskPasswordCallback(AskPasswordCallback callback) = 0;

  // The global credentials serve hosts that have none of their own. Get is false when there are
  // none; Set refuses an empty user name.
  virtual bool GetGlobalCredentials(Credentials& credentials) = 0;
  virtual bool SetGlobalCredentials(const Credentials& credentials) = 0;
  virtual bool GetHostCredentials(BaseHolder* host, Credentials& credentials) = 0;
  virtual bool SetHostCredentials(BaseHolder* host, const Credentials& credentials) = 0;

  // A host's is always empty: the helper tells none.
  virtual bool GetHostDescription(BaseHolder* host, Common::String& description) = 0;
  virtual bool GetShareDescription(BaseHolder* share, Common::String& description) = 0;

  // Null when there is none. Only FindWorkgroup may ask the network.
  virtual BaseHolder* GetShareHolderByName(BaseHolder* host, const Common::String& name) = 0;
  virtual BaseHolder* FindWorkgroup(const Common::String& name) = 0;
  virtual BaseHolder* GetWorkgroupByHost(BaseHolder* host) = 0;
};

}  // namespace LinuxEx
