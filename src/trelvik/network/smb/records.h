#pragma once

// What an SMB browser knows. Records never move and are never removed; the browser's lock guards
// them all.

#include <chrono>
#include <cstdint>
#include <map>
#include <string>

#include "trelvik/core/non_copyable.h"
#include "trelvik/core/text/string.h"
#include "trelvik/network/smb/velsmb_bin.h"

namespace LinuxEx {

// The form under which a name is filed: upper case.
Common::String KeyOf(Common::String name);

// Records by the keys of their names.
template <typename Record>
using RecordMap = std::map<Common::String, Record>;

// Null when there is no record of that name.
template <typename Record>
Record* FindRecord(RecordMap<Record>& records, const Common::String& name) {
  const auto found = records.find(KeyOf(name));
  return found != records.end() ? &found->second : nullptr;
}

// Stored credentials, which know whether they have changed since they were last of use.
class SmbCredentialsImpl {
 public:
  // Null when there are none.
  const Credentials* Get() const { return value_.UserName.empty() ? nullptr : &value_; }
  // False, with nothing changed, for an empty user name.
  bool Set(const Credentials& credentials);

  bool IsChanged() const { return changed_; }
  void ClearChanged() { changed_ = false; }

 private:
  Credentials value_;
  bool changed_ = true;
};

class BaseHolder : Common::NonCopyable {
 public:
  explicit BaseHolder(Common::String name) : Name(std::move(name)) {}
  virtual ~BaseHolder() = default;

  Common::String Name;
};

struct HostInfo;
struct WorkgroupInfo;

struct ShareInfo : BaseHolder {
  ShareInfo(Common::String name, HostInfo& host, bool checked)
      : BaseHolder(std::move(name)), Host(host), Checked(checked) {}

  HostInfo& Host;
  Common::String Description;
  std::string MountPoint;   // kept once chosen, mounted or not
  uint32_t MountCount = 0;  // mounts handed out and not yet released
  bool Mounted = false;
  bool Checked;  // false while the share is only a caller's claim
};

// Its name is the key under which it was made.
struct HostInfo : BaseHolder {
  enum class Role { Plain, UnreadMaster, ReadMaster };

  using BaseHolder::BaseHolder;

  // The share of that name; `checked` counts only if it is new.
  ShareInfo& FindOrAddShare(const Common::String& name, bool checked);

  // What the helper must call the host in order to reach its shares.
  std::string NameForShares() const;

  Common::String NetbiosName;  // what an answer called it, if not by the requested name
  std::string Address;         // empty until known
  SmbCredentialsImpl Login;
  Role State = Role::Plain;  // a master browser is read once its host list was asked for
  std::chrono::steady_clock::time_point SharesTime;  // of the last successful listing
  RecordMap<ShareInfo> Shares;
  HostInfo* Lister = nullptr;          // the master browser whose list named it
  WorkgroupInfo* Workgroup = nullptr;  // null until an answer places it
};

struct WorkgroupInfo : BaseHolder {
  using BaseHolder::BaseHolder;

  RecordMap<HostInfo> Hosts;
};

}  // namespace LinuxEx
