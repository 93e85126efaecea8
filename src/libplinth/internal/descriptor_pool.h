#pragma once

#include <sys/stat.h>

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <tuple>

#include "libplinth/internal/file_object.h"

namespace LinuxEx {

// Knows every descriptor that the library has handed out, and which of them are the same file.
// Results are a descriptor or 0, or -1 with errno. Thread-safe.
class DescriptorPool {
 public:
  // The pool of the process. It is never destroyed: files are still closed while the process exits.
  // A child of `fork` goes on with what its parent has open, and with no lock.
  static DescriptorPool& Instance();

  int GetDescriptor(const char* path, int flags, int mode);
  int ReleaseDescriptor(int fd);

  // Locks a region for its owner or, with LockType::kNone, releases it.
  int DoLockOp(const FileRegion& region, LockType type, bool wait);

 private:
  struct FileId {
    bool operator<(const FileId& other) const {
      return std::tie(Volume, Device, Inode) < std::tie(other.Volume, other.Device, other.Inode);
    }

    uint64_t Volume;
    dev_t Device;
    ino_t Inode;
  };

  struct OpenFile {
    std::unique_ptr<FileObject> Object;
    bool IsSmb = false;
    uint64_t RefCount = 0;  // descriptors handed out, and calls that are at work on the file
  };

  using FileMap = std::map<FileId, OpenFile>;

  struct Descriptor {
    int Kind;  // see FileObject::ReleaseDescriptor
    bool HasShareLock;
    FileMap::iterator File;
  };

  DescriptorPool() = default;
  void LeaveLocksToParent();

  // Each gives a registered descriptor, or -1.
  int ReuseSpare(const char* path, int flags);
  int OpenFresh(const char* path, int flags, int mode);

  // Ends what one count stood for. A file stays in the pool until its last `close` has returned.
  void Drop(FileMap::iterator file);

  // Null for a stranger. The object lives at least as long as the descriptor stays open.
  FileObject* GetFileObject(int fd);

  std::mutex mutex_;  // never held while a file's own is waited for, so `fork` can wait for it
  std::atomic<bool> is_inherited_ = false;  // from a `fork` to the child's first call
  FileMap files_;
  std::map<int, Descriptor> descriptors_;
};

}  // namespace LinuxEx
