#include "trelvik/network/smb/browser_impl.h"

#include <cstdlib>
#include <utility>

#include "trelvik/core/text/utf8.h"
#include "trelvik/core/threads/thread.h"
#include "trelvik/file/file_error.h"
#include "trelvik/network/smb/errors.h"
#include "trelvik/network/smb/map_iterator.h"

namespace LinuxEx {
namespace {

using Common::Error;
using Common::LockGuard;
using Common::String;
using IteratorPtr = BaseBrowser::IteratorPtr;

// Lets go of a lock until the scope ends.
class [[nodiscard]] UnlockGuard : Common::NonCopyable {
 public:
  explicit UnlockGuard(Mutex& lock) : lock_(lock) { lock_.Unlock(); }
  ~UnlockGuard() { lock_.Lock(); }

 private:
  Mutex& lock_;
};

bool CopyCredentials(const SmbCredentialsImpl& stored, Credentials& copy) {
  if (stored.Get() == nullptr) return false;
  copy = *stored.Get();
  return true;
}

}  // namespace

SambaBrowserImpl& SambaBrowserImpl::Instance() {
  static SambaBrowserImpl* const browser = [] {
    std::atexit([] { Instance().CleanupMounts(); });
    return new SambaBrowserImpl(ThisMachine());
  }();
  return *browser;
}

SambaBrowserImpl::SambaBrowserImpl(const SmbMachine& machine)
    : neighbourhood_(machine, [this] { NotifyOfWorkgroup(); }),
      shares_(machine, neighbourhood_,
              [this](HostInfo& host, const String& share) { return AskPassword(host, share); }) {}

SambaBrowserImpl::~SambaBrowserImpl() { CleanupMounts(); }

std::optional<std::string> SambaBrowserImpl::Resolve(const std::string& name, Error& error) {
  const LockGuard guard(lock_);
  const HostInfo* const host = ResolveHost(Common::ConvertFromUtf8(name), error, nullptr, nullptr);
  if (host == nullptr) return std::nullopt;
  return host->Address;
}

IteratorPtr SambaBrowserImpl::CreateHostIterator(BaseHolder* workgroup, Error& error) {
  auto* const record = dynamic_cast<WorkgroupInfo*>(workgroup);
  error = record != nullptr ? Common::Success : FileError(LINE_TAG, kFileNotFound);
  if (error) return nullptr;
  const LockGuard guard(lock_);
  neighbourhood_.EnumerateHosts(*record);
  return MapIterator(lock_, record->Hosts);
}

IteratorPtr SambaBrowserImpl::CreateShareIterator(BaseHolder* host, Error& error) {
  auto* const record = dynamic_cast<HostInfo*>(host);
  const LockGuard guard(lock_);
  error = record != nullptr ? shares_.EnumerateShares(*record) : FileError(LINE_TAG, kFileNotFound);
  return error ? nullptr : CheckedSharesIterator(lock_, *record);
}

IteratorPtr SambaBrowserImpl::CreateIteratorByHolder(BaseHolder* holder, Error& error) {
  error = Common::Success;
  const LockGuard guard(lock_);
  if (auto* workgroup = dynamic_cast<WorkgroupInfo*>(holder)) {
    return MapIterator(lock_, neighbourhood_.Workgroups(), &workgroup->Name);
  }
  if (auto* host = dynamic_cast<HostInfo*>(holder)) {
    if (host->Workgroup == nullptr) neighbourhood_.ResolveHostIP(*host, error, nullptr);
    if (host->Workgroup == nullptr) return nullptr;
    return MapIterator(lock_, host->Workgroup->Hosts, &host->Name);
  }
  if (auto* share = dynamic_cast<ShareInfo*>(holder)) {
    return MapIterator(lock_, share->Host.Shares, &share->Name);
  }
  error = FileError(LINE_TAG, kFileNotFound);
  return nullptr;
}

BaseHolder* SambaBrowserImpl::FindShare(BaseHolder* host, const String& name, Error& error) {
  auto* const record = dynamic_cast<HostInfo*>(host);
  error = record != nullptr && !name.empty() ? Common::Success : FileError(LINE_TAG, kFileNotFound);
  if (error) return nullptr;
  const LockGuard guard(lock_);
  return &record->FindOrAddShare(name, /*checked=*/false);
}

HostInfo* SambaBrowserImpl::ResolveHost(const String& name, Error& error, BaseHolder* workgroup,
                                        const Credentials* credentials) {
  error = Common::Success;
  const LockGuard guard(lock_);
  return neighbourhood_.ResolveHost(name, error, dynamic_cast<WorkgroupInfo*>(workgroup),
                                    credentials);
}

Error SambaBrowserImpl::QueryShareMountPoint(BaseHolder* share, String& mount_point) {
  auto* const record = dynamic_cast<ShareInfo*>(share);
  if (record == nullptr) return FileError(LINE_TAG, kFileOpenError);
  const LockGuard guard(lock_);
  return shares_.QueryShareMountPoint(*record, mount_point);
}

Error SambaBrowserImpl::MountShare(BaseHolder* host, const String& share_name,
                                   String& mount_point) {
  auto* const record = dynamic_cast<HostInfo*>(host);
  if (record == nullptr || share_name.empty()) {
    return MakeMountError(LINE_TAG, share_name, FileError(LINE_TAG, kFileOpenError));
  }
  const LockGuard guard(lock_);
  return shares_.MountShare(*record, share_name, mount_point);
}

Error SambaBrowserImpl::UmountShare(BaseHolder* host, const String& share_name) {
  const LockGuard guard(lock_);
  ShareInfo* const share = GetShareHolderByName(host, share_name);
  if (share == nullptr || share_name.empty()) return FileError(LINE_TAG, kFileNotFound);
  return shares_.UmountShare(*share);
}

Error SambaBrowserImpl::GetNameByHolder(BaseHolder* holder, String& name) {
  if (holder == nullptr) return FileError(LINE_TAG, kFileNotFound);
  const LockGuard guard(lock_);
  name = holder->Name;
  return Common::Success;
}

IteratorPtr SambaBrowserImpl::CreateWorkgroupIterator(Error& error) {
  error = Common::Success;
  EnumerateWorkgroups();
  return MapIterator(lock_, neighbourhood_.Workgroups());
}

void SambaBrowserImpl::RegisterWorkgroupNotificationCallback(WorkgroupCallback callback) {
  const LockGuard guard(lock_);
  on_new_workgroup_ = std::move(callback);
}

void SambaBrowserImpl::RegisterAskPasswordCallback(AskPasswordCallback callback) {
  const LockGuard guard(lock_);
  ask_password_ = std::move(callback);
}

bool SambaBrowserImpl::GetGlobalCredentials(Credentials& credentials) {
  const LockGuard guard(lock_);
  return CopyCredentials(shares_.GlobalLogin(), credentials);
}

bool SambaBrowserImpl::SetGlobalCredentials(const Credentials& credentials) {
  const LockGuard guard(lock_);
  return shares_.GlobalLogin().Set(credentials);
}

bool SambaBrowserImpl::GetHostCredentials(BaseHolder* host, Credentials& credentials) {
  const auto* const record = dynamic_cast<HostInfo*>(host);
  const LockGuard guard(lock_);
  return record != nullptr && CopyCredentials(record->Login, credentials);
}

bool SambaBrowserImpl::SetHostCredentials(BaseHolder* host, const Credentials& credentials) {
  auto* const record = dynamic_cast<HostInfo*>(host);
  const LockGuard guard(lock_);
  return record != nullptr && record->Login.Set(credentials);
}

bool SambaBrowserImpl::GetHostDescription(BaseHolder* host, String& description) {
  if (dynamic_cast<HostInfo*>(host) == nullptr) return false;
  description.clear();
  return true;
}

bool SambaBrowserImpl::GetShareDescription(BaseHolder* share, String& description) {
  const auto* const record = dynamic_cast<ShareInfo*>(share);
  if (record == nullptr) return false;
  const LockGuard guard(lock_);
  description = record->Description;
  return true;
}

ShareInfo* SambaBrowserImpl::GetShareHolderByName(BaseHolder* host, const String& name) {
  auto* const record = dynamic_cast<HostInfo*>(host);
  const LockGuard guard(lock_);
  return record != nullptr ? FindRecord(record->Shares, name) : nullptr;
}

BaseHolder* SambaBrowserImpl::FindWorkgroup(const String& name) {
  EnumerateWorkgroups();
  const LockGuard guard(lock_);
  return FindRecord(neighbourhood_.Workgroups(), name);
}

BaseHolder* SambaBrowserImpl::GetWorkgroupByHost(BaseHolder* host) {
  const auto* const record = dynamic_cast<HostInfo*>(host);
  const LockGuard guard(lock_);
  return record != nullptr ? record->Workgroup : nullptr;
}

void SambaBrowserImpl::EnumerateWorkgroups() {
  bool needs_thread = false;
  {
    const LockGuard guard(lock_);
    // The workgroup callback runs under the lock, which another thread would wait for in vain.
    needs_thread = !workgroups_asked_for_ && !notifying_;
  }
  if (needs_thread) Common::Thread([this] { return EnumerateWorkgroupsThread(); }).Wait();
  // Finds nothing left to do, unless there was no thread.
  EnumerateWorkgroupsThread();
}

uint32_t SambaBrowserImpl::EnumerateWorkgroupsThread() {
  const LockGuard guard(lock_);
  if (!std::exchange(workgroups_asked_for_, true)) neighbourhood_.EnumerateMasters();
  return 0;
}

void SambaBrowserImpl::CleanupMounts() {
  const LockGuard guard(lock_);
  for (HostInfo* host : neighbourhood_.AllHosts()) shares_.CleanupHostMountPoints(*host);
}

// Both callbacks run as copies, because they may be replaced meanwhile.
void SambaBrowserImpl::NotifyOfWorkgroup() {
  const WorkgroupCallback callback = on_new_workgroup_;
  if (!callback) return;
  const bool was_notifying = std::exchange(notifying_, true);
  callback();
  notifying_ = was_notifying;
}

Error SambaBrowserImpl::AskPassword(HostInfo& host, const String& share_name) {
  const AskPasswordCallback callback = ask_password_;
  if (!callback) return FileError(LINE_TAG, kFileAccessDenied);
  const UnlockGuard unlocked(lock_);
  return callback(&host, share_name);
}

}  // namespace LinuxEx
