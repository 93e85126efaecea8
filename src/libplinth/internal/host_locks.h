#pragma once

// The two ways in which a file's locks are shown to other processes.

#include "libplinth/internal/file_object.h"

namespace LinuxEx {

// Record locks. They belong to the process, so a byte stays locked while any region covers it.
class PosixFileObject final : public FileObject {
 private:
  int SysLockOp(const FileRegion& region, LockType type, bool wait) const override;
  void DoUnlockRegion(const FileRegion& region) const override;
};

// For SMB volumes, where only the whole file can be locked and each descriptor has its own lock.
class WindowsFileObjectNoRanges final : public FileObject {
 private:
  int SysLockOp(const FileRegion& region, LockType type, bool wait) const override;
  void DoUnlockRegion(const FileRegion& region) const override;
};

}  // namespace LinuxEx
