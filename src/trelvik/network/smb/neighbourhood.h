#pragma once

#include <functional>
#include <list>
#include <map>
#include <string>
#include <vector>

#include "trelvik/core/error.h"
#include "trelvik/network/smb/machine.h"
#include "trelvik/network/smb/records.h"

namespace LinuxEx {

// The workgroups and hosts that an SMB browser knows, and the questions to the helper program by
// which it learns of more. Every call needs the browser's lock.
class Neighbourhood : Common::NonCopyable {
 public:
  // `on_new_workgroup` may call this object again.
  Neighbourhood(const SmbMachine& machine, std::function<void()> on_new_workgroup)
      : machine_(machine), on_new_workgroup_(std::move(on_new_workgroup)) {}

  RecordMap<WorkgroupInfo>& Workgroups() { return workgroups_; }
  // Those that are in no workgroup included.
  std::vector<HostInfo*> AllHosts();

  // Asks for all master browsers, and so learns their workgroups. A helper that fails adds nothing.
  void EnumerateMasters();
  // Reads the host lists that are still unread, after looking for master browsers if none is known.
  void EnumerateHosts(WorkgroupInfo& workgroup);

  // As BaseBrowser::ResolveHost, but `error` is only touched for a failure. A host that was found
  // is remembered for good, one that was not is asked for again.
  HostInfo* ResolveHost(const Common::String& name, Common::Error& error, WorkgroupInfo* workgroup,
                        const Credentials* credentials);
  // Finds the host's address unless it is known, and tells whether it is known then. It may fail
  // without setting `error`.
  bool ResolveHostIP(HostInfo& host, Common::Error& error, const Credentials* credentials);

 private:
  struct Answer {
    int Status = VelsmbBin::kFailed;
    HostInfo* Host = nullptr;  // of the last line
  };

  std::vector<std::string> NameServers() const;

  HostInfo& AssignHostInfo(const Common::String& workgroup_name, const Common::String& host_name,
                           const std::function<void(HostInfo&)>& update);
  HostInfo* AddHostIP(std::string_view line, const Common::String* requested_name);
  void AddHost(std::string_view line, HostInfo& lister);

  void AskForMasters(VelsmbBin::Arguments arguments);
  Answer AskForHost(VelsmbBin::Arguments arguments, const Credentials* credentials = nullptr,
                    const Common::String& requested_name = {});
  HostInfo* ResolveName(const Common::String& name, const std::string* server);
  HostInfo* ResolveUnknownHost(const Common::String& name, Common::Error& error,
                               const Credentials* credentials);
  void ResolveThroughServers(HostInfo& host);
  void ResolveThroughStatus(HostInfo& host, Common::Error& error, const Credentials* credentials);

  const SmbMachine& machine_;
  const std::function<void()> on_new_workgroup_;
  RecordMap<WorkgroupInfo> workgroups_;
  std::list<HostInfo> bare_hosts_;  // they denied access before an answer named their workgroup
  std::map<Common::String, HostInfo*> resolver_cache_;
};

}  // namespace LinuxEx
