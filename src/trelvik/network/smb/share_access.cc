#include "trelvik/network/smb/share_access.h"

#include "trelvik/core/text/utf8.h"
#include "trelvik/file/file_error.h"
#include "trelvik/network/smb/answers.h"
#include "trelvik/network/smb/errors.h"
#include "trelvik/network/smb/mount_points.h"

namespace LinuxEx {
namespace {

using Common::Error;
using Common::String;

constexpr std::chrono::seconds kListingLifetime{300};

void AddShare(std::string_view line, HostInfo& host) {
  const std::optional<ShareLine> answer = ParseShareLine(line);
  if (!answer) return;
  ShareInfo& share = host.FindOrAddShare(answer->Name, /*checked=*/true);
  share.Name = answer->Name;
  share.Description = answer->Description;
}

ShareInfo& RecordMount(HostInfo& host, const String& name, const std::string& path) {
  ShareInfo& share = host.FindOrAddShare(name, /*checked=*/true);
  share.MountPoint = path;
  share.Mounted = true;
  share.Checked = true;
  return share;
}

Error HandOutMount(ShareInfo& share, String& mount_point) {
  ++share.MountCount;
  mount_point = Common::ConvertFromUtf8(share.MountPoint);
  return Common::Success;
}

}  // namespace

Error ShareAccess::EnumerateShares(HostInfo& host) {
  if (!host.Login.IsChanged() && machine_.Now() - host.SharesTime <= kListingLifetime) {
    return Common::Success;
  }
  while (true) {
    if (Error error; !neighbourhood_.ResolveHostIP(host, error, nullptr)) {
      return error ? error : FileError(LINE_TAG, kFileNotFound);
    }
    const int status = machine_.Helper.Execute(
        {"shares", host.Address, host.NameForShares()}, CredentialsFor(host),
        [&](std::string_view line) { AddShare(line, host); });
    if (status == VelsmbBin::kSuccess) break;
    if (status != VelsmbBin::kAccessDenied) return GetListingError(status);
    if (Error refusal = ask_password_(host, {})) return refusal;
  }
  host.Login.ClearChanged();
  host.SharesTime = machine_.Now();
  return Common::Success;
}

Error ShareAccess::QueryShareMountPoint(ShareInfo& share, String& mount_point) {
  if (share.MountPoint.empty()) share.MountPoint = NewMountPoint();
  if (share.MountPoint.empty()) return FileError(LINE_TAG, kFileOpenError);
  mount_point = Common::ConvertFromUtf8(share.MountPoint);
  return Common::Success;
}

Error ShareAccess::MountShare(HostInfo& host, const String& name, String& mount_point) {
  std::string path;
  // Each round starts afresh: another thread may mount the share while a password is asked for.
  while (true) {
    ShareInfo* const share = FindRecord(host.Shares, name);
    if (share != nullptr) RenewShareStatus(*share);
    if (share != nullptr && share->Mounted) return HandOutMount(*share, mount_point);

    if (Error error; !neighbourhood_.ResolveHostIP(host, error, nullptr)) {
      return MakeMountError(LINE_TAG, name, error);
    }
    if (Error error = PrepareMountPoint(share, path)) return MakeMountError(LINE_TAG, name, error);

    const String spelling = share != nullptr ? share->Name : name;
    const int status = machine_.Helper.Execute(
        {"mount", host.Address, host.NameForShares(), Common::ConvertToUtf8(spelling), path},
        CredentialsFor(host));
    if (status == VelsmbBin::kSuccess) {
      return HandOutMount(RecordMount(host, name, path), mount_point);
    }

    // Without a record, the clean-up would not find the folder.
    if (share == nullptr) SmbRemoveMountPoint(path);
    const Error error = status == VelsmbBin::kAccessDenied ? ask_password_(host, spelling)
                                                           : GetMountingError(status);
    if (error) return MakeMountError(LINE_TAG, name, error);
  }
}

Error ShareAccess::UmountShare(ShareInfo& share) {
  if (share.MountCount > 0) --share.MountCount;
  if (share.MountCount > 0 || !share.Mounted) return Common::Success;
  const bool unmounted = UnmountMountPoint(share.MountPoint);
  share.Mounted = false;
  SmbRemoveMountPoint(share.MountPoint);
  return unmounted ? Common::Success : FileError(LINE_TAG, kFileNotFound);
}

void ShareAccess::CleanupHostMountPoints(HostInfo& host) {
  for (auto& [key, share] : host.Shares) {
    if (share.Mounted && UnmountMountPoint(share.MountPoint)) share.Mounted = false;
    if (!share.Mounted && !share.MountPoint.empty()) SmbRemoveMountPoint(share.MountPoint);
  }
}

const Credentials* ShareAccess::CredentialsFor(const HostInfo& host) const {
  const Credentials* const own = host.Login.Get();
  return own != nullptr ? own : global_login_.Get();
}

std::string ShareAccess::NewMountPoint() const {
  return GenerateTempNetMountPoint("smb", machine_.MountPrefix);
}

// Sets `path` to the share's own mount point, else to a new one unless it holds one from an earlier
// round, and makes the folder.
Error ShareAccess::PrepareMountPoint(ShareInfo* share, std::string& path) const {
  if (share != nullptr && !share->MountPoint.empty()) path = share->MountPoint;
  if (path.empty()) path = NewMountPoint();
  if (path.empty()) return FileError(LINE_TAG, kFileCreateError);
  if (share != nullptr) share->MountPoint = path;
  return SmbCreateMountPoint(path);
}

bool ShareAccess::UnmountMountPoint(const std::string& path) const {
  const int pid = machine_.Helper.ExecuteNoWait({"umount", path});
  return VelsmbBin::WaitExit(pid) == VelsmbBin::kSuccess;
}

// A host that went down may come back under another address.
void ShareAccess::RenewShareStatus(ShareInfo& share) const {
  if (!share.Mounted || !machine_.IsHostDown(share.MountPoint)) return;
  UnmountMountPoint(share.MountPoint);
  share.Mounted = false;
  share.Host.Address.clear();
}

}  // namespace LinuxEx
