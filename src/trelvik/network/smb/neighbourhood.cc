#include "trelvik/network/smb/neighbourhood.h"

#include <algorithm>

#include "trelvik/core/text/utf8.h"
#include "trelvik/file/file_error.h"
#include "trelvik/network/smb/answers.h"
#include "trelvik/network/smb/errors.h"

namespace LinuxEx {
namespace {

using Common::ConvertToUtf8;
using Common::Error;
using Common::String;
using Role = HostInfo::Role;

bool HasMaster(const WorkgroupInfo& workgroup) {
  return std::any_of(workgroup.Hosts.begin(), workgroup.Hosts.end(),
                     [](const auto& entry) { return entry.second.State != Role::Plain; });
}

}  // namespace

std::vector<HostInfo*> Neighbourhood::AllHosts() {
  std::vector<HostInfo*> hosts;
  for (auto& [workgroup_key, workgroup] : workgroups_) {
    for (auto& [host_key, host] : workgroup.Hosts) hosts.push_back(&host);
  }
  for (HostInfo& host : bare_hosts_) hosts.push_back(&host);
  return hosts;
}

void Neighbourhood::EnumerateMasters() {
  AskForMasters({"masters"});
  for (const std::string& server : NameServers()) AskForMasters({"masters", server});
}

void Neighbourhood::EnumerateHosts(WorkgroupInfo& workgroup) {
  if (!HasMaster(workgroup)) {
    const std::string name = ConvertToUtf8(workgroup.Name);
    AskForMasters({"master", name});
    for (const std::string& server : NameServers()) AskForMasters({"master", server, name});
  }
  for (auto& entry : workgroup.Hosts) {
    HostInfo& master = entry.second;
    if (master.State != Role::UnreadMaster) continue;
    master.State = Role::ReadMaster;
    machine_.Helper.Execute({"hosts", master.Address, ConvertToUtf8(master.Name)}, nullptr,
                            [&](std::string_view line) { AddHost(line, master); });
  }
}

HostInfo* Neighbourhood::ResolveHost(const String& name, Error& error, WorkgroupInfo* workgroup,
                                     const Credentials* credentials) {
  if (ConvertToUtf8(name).empty()) {
    error = FileError(LINE_TAG, kFileNotFound);
    return nullptr;
  }
  if (workgroup != nullptr) {
    if (HostInfo* member = FindRecord(workgroup->Hosts, name)) return member;
  }
  const auto cached = resolver_cache_.find(KeyOf(name));
  if (cached == resolver_cache_.end()) return ResolveUnknownHost(name, error, credentials);
  HostInfo* const host = cached->second;
  if (host->Workgroup == nullptr) ResolveHostIP(*host, error, credentials);
  return host;
}

bool Neighbourhood::ResolveHostIP(HostInfo& host, Error& error, const Credentials* credentials) {
  if (credentials == nullptr) credentials = host.Login.Get();
  if (host.Workgroup == nullptr && credentials == nullptr) {
    error = FileError(LINE_TAG, kFileAccessDenied);
    return false;
  }
  if (!host.Address.empty()) return true;
  if (host.Name.empty()) {
    error = FileError(LINE_TAG, kFileNotFound);
    return false;
  }
  ResolveThroughServers(host);
  if (host.Address.empty()) ResolveThroughStatus(host, error, credentials);
  return !host.Address.empty();
}

std::vector<std::string> Neighbourhood::NameServers() const {
  // Finding them takes a DNS look-up, and that is slow on just the machines where names fail.
  if (!machine_.Helper.IsInstalled()) return {};
  return SmbSuppDetails::QueryNameServers(machine_.QueryDnsInfo());
}

// A host stays in its workgroup: an answer that names another one makes a second record there.
HostInfo& Neighbourhood::AssignHostInfo(const String& workgroup_name, const String& host_name,
                                        const std::function<void(HostInfo&)>& update) {
  const auto [entry, is_new] = workgroups_.try_emplace(KeyOf(workgroup_name), workgroup_name);
  WorkgroupInfo& workgroup = entry->second;
  const String key = KeyOf(host_name);
  HostInfo& host = workgroup.Hosts.try_emplace(key, key).first->second;
  host.Workgroup = &workgroup;
  update(host);
  resolver_cache_[key] = &host;
  if (is_new) on_new_workgroup_();
  return host;
}

// The host is filed under `requested_name`, or under the answer's name if that is empty. It is null
// where the question was not about one host.
HostInfo* Neighbourhood::AddHostIP(std::string_view line, const String* requested_name) {
  const std::optional<AddressLine> answer = ParseAddressLine(line);
  if (!answer) return nullptr;
  const bool is_named = requested_name != nullptr && !requested_name->empty();
  const String& name = is_named ? *requested_name : answer->Name;
  return &AssignHostInfo(answer->Workgroup, name, [&](HostInfo& host) {
    host.Address = answer->Address;
    if (answer->IsMaster && host.State == Role::Plain) host.State = Role::UnreadMaster;
    if (requested_name != nullptr && *requested_name != answer->Name) {
      host.NetbiosName = answer->Name;
    }
  });
}

void Neighbourhood::AddHost(std::string_view line, HostInfo& lister) {
  const std::optional<HostLine> answer = ParseHostLine(line);
  if (!answer) return;
  AssignHostInfo(answer->Workgroup, answer->Name, [&](HostInfo& host) { host.Lister = &lister; });
}

void Neighbourhood::AskForMasters(VelsmbBin::Arguments arguments) {
  machine_.Helper.Execute(std::move(arguments), nullptr,
                          [this](std::string_view line) { AddHostIP(line, nullptr); });
}

Neighbourhood::Answer Neighbourhood::AskForHost(VelsmbBin::Arguments arguments,
                                                const Credentials* credentials,
                                                const String& requested_name) {
  Answer answer;
  const auto take_line = [&](std::string_view line) {
    if (HostInfo* host = AddHostIP(line, &requested_name)) answer.Host = host;
  };
  answer.Status = machine_.Helper.Execute(std::move(arguments), credentials, take_line);
  return answer;
}

HostInfo* Neighbourhood::ResolveName(const String& name, const std::string* server) {
  VelsmbBin::Arguments arguments = {"resolve"};
  if (server != nullptr) arguments.push_back(*server);
  arguments.push_back(ConvertToUtf8(name));
  const Answer answer = AskForHost(std::move(arguments));
  if (answer.Status != VelsmbBin::kSuccess || answer.Host == nullptr) return answer.Host;
  // The answer may name several hosts; the one that was asked for is preferred.
  HostInfo* const namesake = FindRecord(answer.Host->Workgroup->Hosts, name);
  return namesake != nullptr ? namesake : answer.Host;
}

HostInfo* Neighbourhood::ResolveUnknownHost(const String& name, Error& error,
                                            const Credentials* credentials) {
  const String key = KeyOf(name);
  for (const std::string& server : NameServers()) {
    if (HostInfo* host = ResolveName(key, &server)) return host;
  }
  if (HostInfo* host = ResolveName(key, nullptr)) return host;

  Answer answer = AskForHost({"status", ConvertToUtf8(key)}, credentials, name);
  if (answer.Status != VelsmbBin::kSuccess) error = GetVelsmbError(answer.Status, key);
  if (answer.Status == VelsmbBin::kAccessDenied) answer.Host = &bare_hosts_.emplace_back(key);
  if (answer.Host != nullptr) resolver_cache_[key] = answer.Host;
  return answer.Host;
}

// An answer that is about this record fills in its address as it is filed.
void Neighbourhood::ResolveThroughServers(HostInfo& host) {
  const auto ask = [&](const std::string* server) {
    if (host.Address.empty()) ResolveName(host.Name, server);
  };
  for (const std::string& server : NameServers()) ask(&server);
  ask(nullptr);
  if (host.Lister != nullptr) ask(&host.Lister->Address);
}

void Neighbourhood::ResolveThroughStatus(HostInfo& host, Error& error,
                                         const Credentials* credentials) {
  const VelsmbBin::Arguments question = {"status", ConvertToUtf8(host.Name)};
  Answer answer = AskForHost(question);
  HostInfo* answered = answer.Host;
  if (answer.Status == VelsmbBin::kAccessDenied) {
    if (VelsmbBin::CanLogIn(credentials)) answer = AskForHost(question, credentials);
    if (answer.Host != nullptr) answered = answer.Host;
    if (answer.Status != VelsmbBin::kSuccess) error = GetVelsmbError(answer.Status, host.Name);
  }
  if (answered == nullptr) return;

  resolver_cache_[host.Name] = answered;
  if (credentials != nullptr) answered->Login.Set(*credentials);
  if (host.Address.empty()) {
    host.Address = answered->Address;
    host.Workgroup = answered->Workgroup;
  }
}

}  // namespace LinuxEx
