#pragma once

#include <memory>
#include <string>

#include "trelvik/file/dir.h"
#include "trelvik/file/posix/open_folder.h"
#include "trelvik/file/requests.h"

class NotificationEntry;

// A folder of the local file system; os_files.h describes how it behaves. It is nothing but a path:
// each operation builds the path of its entry and asks the operating system at that moment, and
// leaves success or its own error as the last error.
//
// It remembers which part of its path a caller has named: that is followed as the host does it. The
// rest was opened through this class, by names that may come from a listing or an archive.
// Listings, backup, restore, removals and CreateDir go there by OpenFolder::OpenBelow, so that
// nobody who swaps a folder for a link leads them elsewhere.
//
// The operations are spread by topic: posix_dir.cc opens, posix_dir_entries.cc changes entries,
// posix_dir_requests.cc answers IOCTL, posix_iterator.cc lists, notification.cc watches.
class posix_dir : public rio_dir {
 public:
  class stat_iterator;
  class list_iterator;
  class self_iterator;

  // `path` is absolute, and named by a caller as far as `named` tells. The folder from which all
  // paths start has kAll: what is opened by it, a caller has named too.
  static constexpr size_t kAll = std::string::npos;
  explicit posix_dir(std::string path) : path_(std::move(path)), named_(path_.size()) {}
  posix_dir(std::string path, size_t named) : path_(std::move(path)), named_(named) {}
  // A second object for a watched directory.
  posix_dir(std::string path, std::shared_ptr<NotificationEntry> watch)
      : path_(std::move(path)), named_(path_.size()), watch_(std::move(watch)) {}

  const std::string& Path() const { return path_; }

  // The path of an entry. Empty, with `failure` as the last error, for a name with a zero in it and
  // for an iterator or identifier that is not ours or stands on nothing.
  std::string GetPath(entry_ref entry, Common::ErrorCode failure = kFileOpenError);

  // Where an entry lies: its name in a folder that is held open.
  struct place {
    OpenFolder Folder;
    std::string Name;
    std::string Path;
  };
  // Finds the folder around an entry, which itself may be missing. Without one, the last error
  // tells why.
  place Locate(entry_ref entry, Common::ErrorCode failure = kFileOpenError);
  // Opens the folder itself.
  OpenFolder OpenSelf();

  // Opens what a descriptor holds, without waiting for a pipe. Somebody who has a lease on the file
  // is told, and gets a second to give it up; who does not holds up nobody for longer.
  std::unique_ptr<rio_file> OpenHeld(int held, int flags, lock_mode locks,
                                     const std::string& known_as);

  // Opens `path` with the flags and mode of `open`. Errors name `known_as` instead, if it is given.
  // O_NONBLOCK holds for the opening alone.
  std::unique_ptr<rio_file> Open(const std::string& path, int flags, lock_mode locks,
                                 uint32_t mode = 0, bool no_cache = false,
                                 const std::string& known_as = {});

  std::unique_ptr<ro_file> OpenO(entry_ref entry, lock_mode locks) override;
  std::unique_ptr<rio_file> OpenIO(entry_ref entry, lock_mode locks) override;
  std::unique_ptr<rio_file> Create(Common::StringView name, lock_mode locks,
                                   const file_access_internals* access) override;
  std::unique_ptr<rio_file> OpenOrCreate(Common::StringView name, lock_mode locks,
                                         const file_access_internals* access) override;
  bool NameLeadsTo(Common::StringView name, const file_object& file) override;

  std::unique_ptr<iterator> GetIterator() override;
  std::unique_ptr<iterator> GetIterator(Common::StringView name) override;
  std::unique_ptr<iterator> GetIterator(const file_identifier* identifier) override;
  std::unique_ptr<iterator> GetSelfIterator() override;

  void Remove(Common::StringView name) override;
  void RemoveEntry(Common::StringView name, const file_identifier* identifier) override;
  void Rename(Common::StringView old_name, Common::StringView new_name) override;
  void CreateDir(Common::StringView name, const file_access_internals* access) override;
  void RemoveDir(Common::StringView name) override;
  bool RemoveTree(bool keep_top) override;
  void CreateHardLink(Common::StringView new_name, Common::StringView existing_name) override;
  void CreateSymLink(Common::StringView new_name, Common::StringView target, file_type type,
                     const file_access_internals* access) override;
  void CreateDeviceNode(Common::StringView name, file_type type, uint32_t mode, uint32_t major,
                        uint32_t minor) override;
  void SetAccessRights(Common::StringView name, const file_access_internals* access) override;
  void SetUnixPermissions(Common::StringView name, uint32_t mode) override;
  void SetUnixOwner(Common::StringView name, uint32_t user, uint32_t group) override;

  Common::String FullPath() override;
  dir_relation CompareDir(const i_dir* other) override;
  int CompareIDs(const file_identifier& first, const file_identifier& second) override;
  file_type DriveType() override { return file_type::local_drive; }
  void GetDriveSize(int64_t& total, int64_t& free, int64_t& available) override;
  bool IsPathSeparator(char16_t unit) const override { return unit == u'/'; }
  char16_t PathSeparator() const override { return u'/'; }
  bool IsNativePath() const override { return true; }

  // Answers the directory requests of requests.h and backup/chunk_stream.h.
  void IOCTL(ioctl_argument& request) override;

  void EnableNotification(notification* listener) override;
  void ResumeNotification() override;

 protected:
  ri_file* DoOpenI(entry_ref entry, lock_mode locks) override;
  rio_dir* DoOpenDir(entry_ref entry) override;
  rio_dir* DoOpenDirOfFile(Common::StringView& name) override;
  rio_dir* DoOpenSpecialDir(file_type folder) override;

 private:
  // Stores the error of a call that did not return 0, and tells whether it succeeded.
  bool Check(const Common::LineTag& tag, int result, Common::ErrorCode default_code,
             const std::string& path, const char* second_path = nullptr);

  // How much of an entry's path a caller has named.
  size_t NamedIn(entry_ref entry, const std::string& path) const;
  // Opens the folder `path`. The error for all but a refused link names `wanted`.
  OpenFolder OpenAt(const std::string& path, size_t named, const std::string& wanted,
                    Common::ErrorCode failure);
  std::unique_ptr<rio_file> OpenEntry(entry_ref entry, int flags, lock_mode locks,
                                      uint32_t mode = 0);
  std::unique_ptr<rio_file> CreateEntry(Common::StringView name, int flags, lock_mode locks,
                                        const file_access_internals* access);
  std::unique_ptr<iterator> CreateSelfIterator(const std::string& path);

  void SetTimes(const set_entry_times_request& request);
  void GetFlags(get_entry_mac_flags_request& request);
  void SetFlags(const set_entry_mac_flags_request& request);
  void GetFileSystem(get_file_system_request& request);
  void GetVolume(get_volume_request& request);

  const std::string path_;
  const size_t named_;
  std::shared_ptr<NotificationEntry> watch_;
};
