#include "trelvik/core/host/passwd.h"

#include <pwd.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <map>
#include <mutex>
#include <vector>

#include "trelvik/core/text/string.h"

namespace LinuxEx {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::seconds kLifetime{20};
constexpr long kDefaultBufferSize = 16384;
constexpr long kMaxSizeToDouble = 0x100000;

struct PwCacheEntry {
  PasswdEntry entry;
  Clock::time_point stored;
};

struct PwCache {
  std::mutex mutex;
  std::map<uint32_t, PwCacheEntry> entries;
};

PwCache& GetPwCache() {
  static PwCache& cache = *new PwCache;
  return cache;
}

PasswdEntry SysGetPasswdEntry(uint32_t uid) {
  long size = sysconf(_SC_GETPW_R_SIZE_MAX);
  if (size < 1 || size > kMaxSizeToDouble) size = kDefaultBufferSize;
  for (;; size *= 2) {
    std::vector<char> buffer(size);
    passwd record{};
    passwd* found = nullptr;
    const int result = getpwuid_r(uid, &record, buffer.data(), buffer.size(), &found);
    if (result != ERANGE || size > kMaxSizeToDouble) return PasswdEntry(found);
  }
}

}  // namespace

PasswdEntry::PasswdEntry(const passwd* record) {
  if (record == nullptr) return;
  Uid = record->pw_uid;
  Gid = record->pw_gid;
  UserName = Common::ViewOrEmpty(record->pw_name);
  Gecos = Common::ViewOrEmpty(record->pw_gecos);
  HomeDirectory = Common::ViewOrEmpty(record->pw_dir);
  Shell = Common::ViewOrEmpty(record->pw_shell);
}

bool GetPasswdEntry(uint32_t uid, PasswdEntry& entry, bool force) {
  PwCache& cache = GetPwCache();
  const std::lock_guard lock(cache.mutex);
  const Clock::time_point now = Clock::now();
  auto cached = cache.entries.find(uid);
  if (force || cached == cache.entries.end() || now - cached->second.stored > kLifetime) {
    cached = cache.entries.insert_or_assign(uid, PwCacheEntry{SysGetPasswdEntry(uid), now}).first;
  }
  entry = cached->second.entry;
  return entry.Uid != PasswdEntry::kNoId || !entry.UserName.empty();
}

}  // namespace LinuxEx
