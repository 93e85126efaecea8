#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <limits>
#include <list>
#include <map>
#include <mutex>
#include <tuple>
#include <vector>

namespace LinuxEx {

// Where a region ends that reaches to the end of the file, however that grows.
inline constexpr int64_t kEndOfFile = std::numeric_limits<int64_t>::max();

enum class LockType { kNone, kShared, kExclusive };

// A range of bytes and the descriptor through which it is locked.
struct FileRegion {
  int64_t End() const { return Start + Len; }
  bool operator<(const FileRegion& other) const {
    return std::tie(Start, Len, OwnerFd) < std::tie(other.Start, other.Len, other.OwnerFd);
  }

  int64_t Start;
  int64_t Len;
  int OwnerFd;
};

// One file that the process has open: the regions that its descriptors hold, the requests that wait
// for one, and the descriptors that are parked because closing them would end those locks.
//
// A request is decided against the table first and then taken from the host, where other processes
// see it. Results are 0, or -1 with errno. Thread-safe.
class FileObject {
 public:
  virtual ~FileObject() = default;

  int LockRegion(const FileRegion& region, LockType type, bool wait);
  int UnlockRegion(const FileRegion& region);

  // Ends all locks of `fd`. Then closes it and the parked descriptors or, while others still hold
  // regions, parks it too. Closing may take long on a network share, and nobody locks meanwhile: it
  // would end the new lock. `kind` is what parked descriptors are told apart by: the access mode
  // and all other open flags that cannot be changed later.
  void ReleaseDescriptor(int fd, int kind, bool has_share_lock);

  // The kind of those that a child of `fork` shares with its parent: their position, flags and
  // share lock are the parent's. Nobody asks for a spare of this kind.
  static constexpr int kInherited = -1;

  // The descriptor of that kind that was parked first, or -1 when there is none or the effective
  // user may no longer open the file like that.
  int TakeSpare(int kind);

 protected:
  // Takes or releases the host's lock.
  virtual int SysLockOp(const FileRegion& region, LockType type, bool wait) const = 0;

  // Releases the host's lock of a region that has just left the table.
  virtual void DoUnlockRegion(const FileRegion& region) const = 0;

  // The held regions that overlap `range`, by their start. Needs the mutex.
  std::vector<FileRegion> GetOverlappedRegions(const FileRegion& range) const;

 private:
  struct LockStatus {
    LockType Type = LockType::kNone;
    uint32_t LockCount = 0;
    bool HeldAtHost = false;  // false while the first holder still waits for another process
  };

  struct LockRequest {
    FileRegion Region;
    LockType Type;
    bool Granted = false;
    std::condition_variable Wake;
  };

  // These need the mutex.
  bool IsCompatible(const FileRegion& region, LockType type) const;
  void Enter(const FileRegion& region, LockType type);
  void AwaitGrant(std::unique_lock<std::mutex>& lock, const FileRegion& region, LockType type);
  void RemoveAndSignalNext(const FileRegion& region, bool unlock_host);
  void CloseFds();

  std::mutex mutex_;
  std::map<FileRegion, LockStatus> regions_;
  std::list<LockRequest*> waiters_;        // each on the stack of its waiting thread
  std::map<int, std::deque<int>> spares_;  // by kind
};

}  // namespace LinuxEx
