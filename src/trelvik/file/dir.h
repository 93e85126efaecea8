#pragma once

// The interfaces of directories. The prefixes tell which files a directory hands out (see file.h).
//
// An operation that fails returns null or nothing and leaves its error in the directory. Unlike a
// file's, that error is not sticky: the next operation replaces it. What an operation returns
// belongs to the caller and outlives the directory. Names are relative to the directory; times are
// milliseconds since 1970 UTC.
//
// Each level narrows the results of OpenI, OpenDir, OpenDirOfFile and OpenSpecialDir. Smart
// pointers are not covariant, so an implementation overrides their protected Do… twins, which
// return what `new` gave.

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <variant>

#include "trelvik/core/text/string.h"
#include "trelvik/file/file.h"
#include "trelvik/file/file_type.h"
#include "trelvik/file/identifier.h"

class rio_dir;
class ro_dir;

// How an opened file is shared with other openers, in this process and in others.
enum class lock_mode {
  // Locked while it is open: shared for reading, exclusively for writing. An open that meets a
  // conflicting holder fails at once with a lock error. The file's range locks do nothing.
  whole_file,
  // Nothing is locked at opening; LockShared, LockExclusive and Unlock work.
  byte_ranges,
};

// How a new entry may be accessed. Where a pointer to it is null, the back end's defaults hold.
struct file_access_internals {
  static constexpr uint32_t kDefaultFileMode = 0644;

  uint32_t UnixMode = kDefaultFileMode;
  // Whether creating a file where a symbolic link stands opens the link's target, or fails.
  bool FollowsLink = true;
  // Creating a file fails where the name is taken.
  bool MustBeNew = false;
};

// What an iterator answers for attributes, permissions and owners that it does not know.
inline constexpr uint32_t kUnknownAttribute = 0xFFFFFFFF;

// Stands on one entry of a directory; known as i_dir::iterator. It starts on the first entry. Past
// the last one, or in an empty directory, its error is "end of file", and it stops for good at its
// first error. Texts that an entry does not have are empty.
class dir_iterator : public virtual file_object {
 public:
  virtual void Next() = 0;

  virtual std::unique_ptr<file_identifier> GetIdentifier() = 0;
  virtual Common::String FileName() = 0;
  virtual Common::String ShortName() { return {}; }
  virtual Common::String DisplayName() { return FileName(); }
  virtual Common::String PrincipalName() { return {}; }
  virtual int64_t Size() = 0;
  virtual int64_t SizeOnDisk() { return Size(); }
  virtual file_type FileType() = 0;
  virtual int64_t ModificationTime() { return 0; }
  virtual int64_t StatusChangeTime() { return 0; }
  virtual int64_t CreationTime() { return 0; }
  virtual int64_t AccessTime() { return 0; }
  virtual uint32_t DOSAttributes() { return kUnknownAttribute; }
  // The whole mode word, with its type bits.
  virtual uint32_t UnixPermissions() { return kUnknownAttribute; }
  virtual bool IsHidden() { return false; }
  virtual uint32_t OwnerID() { return kUnknownAttribute; }
  virtual uint32_t GroupID() { return kUnknownAttribute; }
  virtual const void* OwnerSID() { return nullptr; }
  virtual uint32_t HardLinkCount() { return 1; }
  virtual uint32_t DeviceMajor() { return 0; }
  virtual uint32_t DeviceMinor() { return 0; }
  virtual bool HasSubdirectories() { return true; }
  virtual uint64_t InodeId() { return 0; }
  virtual Common::String SymbolicLinkTarget() { return {}; }
};

// One entry of a directory, for the length of a call: by name, by the iterator that stands on it,
// or by identifier.
using entry_ref = std::variant<Common::StringView, dir_iterator*, const file_identifier*>;

// How a directory stands to another one.
enum class dir_relation { same = 0, contains = 1, unrelated = 2 };

// The read side of a directory. Operations with a default are unsupported unless it says otherwise.
class i_dir : public virtual file_object {
 public:
  using iterator = dir_iterator;
  class notification;

  // An entry together with the directory that holds it.
  struct located_entry {
    std::unique_ptr<i_dir> Dir;
    std::unique_ptr<file_identifier> Identifier;
  };

  std::unique_ptr<i_file> OpenI(entry_ref entry, lock_mode locks);
  std::unique_ptr<i_dir> OpenDir(entry_ref entry);
  // Opens the directory part of `name` and leaves only the last component in it.
  std::unique_ptr<i_dir> OpenDirOfFile(Common::StringView& name);
  std::unique_ptr<i_dir> OpenSpecialDir(file_type folder);
  // This directory once more, for writing too; null without an error when it cannot be written.
  virtual std::unique_ptr<rio_dir> OpenRIODir();

  // Lists all entries.
  virtual std::unique_ptr<iterator> GetIterator() = 0;
  // Stands on one entry: the way to ask whether it exists and what it is.
  virtual std::unique_ptr<iterator> GetIterator(Common::StringView name) = 0;
  virtual std::unique_ptr<iterator> GetIterator(const file_identifier* identifier) = 0;
  // Stands on the directory itself.
  virtual std::unique_ptr<iterator> GetSelfIterator() = 0;

  // Empty by default: not every directory has a path.
  virtual Common::String FullPath() { return {}; }
  virtual dir_relation CompareDir(const i_dir* other) = 0;
  // Negative, zero or positive, as for names.
  virtual int CompareIDs(const file_identifier& first, const file_identifier& second) = 0;

  virtual file_type DriveType() { return file_type::unknown_drive; }
  // Bytes of the file system; `available` is the free space that an ordinary user may take.
  // Every one is 0 after a failure.
  virtual void GetDriveSize(int64_t& total, int64_t& free, int64_t& available);
  // Fills `label` with a zero-terminated text.
  virtual void GetVolumeLabel(std::span<char16_t> label);

  virtual bool IsPathSeparator(char16_t unit) const { return unit == u'/' || unit == u'\\'; }
  virtual char16_t PathSeparator() const { return u'\\'; }
  // Whether FullPath is a path of the operating system.
  virtual bool IsNativePath() const { return false; }

  void IOCTL(ioctl_argument& request) override;

  // Tells `listener` of the next change of the directory; null stops the watching. After a change
  // was reported, nothing more is until ResumeNotification.
  virtual void EnableNotification(notification* listener);
  virtual void ResumeNotification() {}

  // By default the entry stays where it is: this directory once more, and a clone of `identifier`.
  virtual located_entry ResolveSymLinks(const file_identifier* identifier, uint32_t flags);

  // Objects of a desktop shell; none by default.
  virtual void* GetShellIDLIST(const file_identifier*, bool) { return nullptr; }
  virtual located_entry ResolveShellIDLIST(const void*) { return {}; }
  virtual void* GetShellObject() { return nullptr; }

 protected:
  virtual i_file* DoOpenI(entry_ref entry, lock_mode locks) = 0;
  virtual i_dir* DoOpenDir(entry_ref entry) = 0;
  virtual i_dir* DoOpenDirOfFile(Common::StringView& name) = 0;
  virtual i_dir* DoOpenSpecialDir(file_type folder);
};

// A counted listener for the changes of a directory. Its creator holds the first reference.
class i_dir::notification {
 public:
  // Called on the notification thread; `dir` is valid only during the call.
  virtual void Notify(i_dir* dir) = 0;

  void AddRef();
  void Release();

 protected:
  virtual ~notification() = default;

 private:
  std::atomic<int64_t> references_ = 1;
};

class si_dir : public i_dir {
 public:
  std::unique_ptr<si_file> OpenI(entry_ref entry, lock_mode locks);
  std::unique_ptr<si_dir> OpenDir(entry_ref entry);
  std::unique_ptr<si_dir> OpenDirOfFile(Common::StringView& name);
  std::unique_ptr<si_dir> OpenSpecialDir(file_type folder);

 protected:
  si_file* DoOpenI(entry_ref entry, lock_mode locks) override = 0;
  si_dir* DoOpenDir(entry_ref entry) override = 0;
  si_dir* DoOpenDirOfFile(Common::StringView& name) override = 0;
  si_dir* DoOpenSpecialDir(file_type folder) override;
};

class ri_dir : public si_dir {
 public:
  std::unique_ptr<ri_file> OpenI(entry_ref entry, lock_mode locks);
  std::unique_ptr<ri_dir> OpenDir(entry_ref entry);
  std::unique_ptr<ri_dir> OpenDirOfFile(Common::StringView& name);
  std::unique_ptr<ri_dir> OpenSpecialDir(file_type folder);

 protected:
  ri_file* DoOpenI(entry_ref entry, lock_mode locks) override = 0;
  ri_dir* DoOpenDir(entry_ref entry) override = 0;
  ri_dir* DoOpenDirOfFile(Common::StringView& name) override = 0;
  ri_dir* DoOpenSpecialDir(file_type folder) override;
};

// The write side of a directory. Operations with a default are unsupported.
class o_dir : public virtual file_object {
 public:
  // Opens a file that exists.
  virtual std::unique_ptr<ro_file> OpenO(entry_ref entry, lock_mode locks) = 0;
  // Creates a file, or empties the one that exists.
  virtual std::unique_ptr<ro_file> CreateO(Common::StringView name, lock_mode locks,
                                           const file_access_internals* access) = 0;
  virtual std::unique_ptr<ro_dir> OpenDirO(Common::StringView name) = 0;
  virtual std::unique_ptr<ro_dir> OpenDirOfFileO(Common::StringView& name) = 0;

  virtual void Remove(Common::StringView name) = 0;
  // The same for an entry whose name may be no valid text.
  virtual void RemoveEntry(Common::StringView name, const file_identifier* /*identifier*/) {
    Remove(name);
  }
  virtual void Rename(Common::StringView old_name, Common::StringView new_name) = 0;
  // With the name "." CreateDir and RemoveDir act on the directory itself, which need not exist to
  // be opened.
  virtual void CreateDir(Common::StringView name, const file_access_internals* access) = 0;
  virtual void RemoveDir(Common::StringView name) = 0;

  virtual void CreateHardLink(Common::StringView new_name, Common::StringView existing_name);
  virtual void CreateSymLink(Common::StringView new_name, Common::StringView target, file_type type,
                             const file_access_internals* access);
  // Makes a device, a FIFO or a socket node.
  virtual void CreateDeviceNode(Common::StringView name, file_type type, uint32_t mode,
                                uint32_t major, uint32_t minor);

  // These act on a symbolic link itself, not on its target.
  virtual void SetAccessRights(Common::StringView name, const file_access_internals* access);
  virtual void SetDOSAttributes(Common::StringView name, uint32_t attributes);
  virtual void SetUnixPermissions(Common::StringView name, uint32_t mode);
  virtual void SetUnixOwner(Common::StringView name, uint32_t user, uint32_t group);

  void IOCTL(ioctl_argument& request) override;
};

class ro_dir : public o_dir {};

class rio_dir : public ri_dir, public ro_dir {
 public:
  std::unique_ptr<rio_dir> OpenDir(entry_ref entry);
  std::unique_ptr<rio_dir> OpenDirOfFile(Common::StringView& name);
  std::unique_ptr<rio_dir> OpenSpecialDir(file_type folder);
  std::unique_ptr<rio_dir> OpenRIODir() override;

  // Opens a file that exists.
  virtual std::unique_ptr<rio_file> OpenIO(entry_ref entry, lock_mode locks) = 0;
  // Creates a file, or empties the one that exists; with lock_mode::whole_file only once the lock
  // is held.
  virtual std::unique_ptr<rio_file> Create(Common::StringView name, lock_mode locks,
                                           const file_access_internals* access) = 0;
  // As Create, but a file that exists keeps its content. Unsupported by default.
  virtual std::unique_ptr<rio_file> OpenOrCreate(Common::StringView name, lock_mode locks,
                                                 const file_access_internals* access);
  // Whether `name` still leads to the open `file`, which somebody may have removed or replaced
  // while we waited for a lock on it. False with an error set when that cannot be told.
  // Unsupported by default.
  virtual bool NameLeadsTo(Common::StringView name, const file_object& file);

  // Does what RemoveDirRecursive promises (utils.h), and leaves the outcome as the last error.
  // False by default: the back end knows no better way than through these operations.
  virtual bool RemoveTree(bool /*keep_top*/) { return false; }

  // The write side of Create, OpenDir and OpenDirOfFile.
  std::unique_ptr<ro_file> CreateO(Common::StringView name, lock_mode locks,
                                   const file_access_internals* access) override;
  std::unique_ptr<ro_dir> OpenDirO(Common::StringView name) override;
  std::unique_ptr<ro_dir> OpenDirOfFileO(Common::StringView& name) override;

  void IOCTL(ioctl_argument& request) override;

 protected:
  rio_dir* DoOpenDir(entry_ref entry) override = 0;
  rio_dir* DoOpenDirOfFile(Common::StringView& name) override = 0;
  rio_dir* DoOpenSpecialDir(file_type folder) override;
};
