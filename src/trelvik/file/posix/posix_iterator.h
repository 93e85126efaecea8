#pragma once

#include <dirent.h>
#include <sys/stat.h>

#include <memory>
#include <string>
#include <string_view>

#include "trelvik/file/posix/posix_dir.h"

// Answers every question about an entry from its `lstat` record: links are not followed. While it
// holds an error, the getters give the values of an entry about which nothing is known.
class posix_dir::stat_iterator : public i_dir::iterator {
 public:
  // The entry's name in the bytes of the operating system; empty when there is no entry.
  std::string_view GetFileName() const { return name_; }

  std::unique_ptr<file_identifier> GetIdentifier() override;
  Common::String FileName() override;
  int64_t Size() override;
  int64_t SizeOnDisk() override;
  file_type FileType() override;
  int64_t ModificationTime() override;
  int64_t StatusChangeTime() override;
  int64_t AccessTime() override;
  uint32_t UnixPermissions() override;
  bool IsHidden() override;
  uint32_t OwnerID() override;
  uint32_t GroupID() override;
  uint32_t HardLinkCount() override;
  uint32_t DeviceMajor() override;
  uint32_t DeviceMinor() override;
  uint64_t InodeId() override;
  Common::String SymbolicLinkTarget() override;

 protected:
  // Makes the record current and tells whether it is usable.
  virtual bool StatFile() = 0;

  // Reads the record; a failure becomes the last error.
  bool DoStat();

  std::string name_;
  std::string path_;
  struct stat status_ {};
};

// Lists a folder, without "." and "..". Each getter asks the operating system anew, and an entry
// that has vanished in between ends the listing with "not found".
class posix_dir::list_iterator final : public stat_iterator {
 public:
  // Takes `stream` over.
  list_iterator(const std::string& folder, DIR* stream);

  void Next() override;
  // Tells mount points from other directories.
  file_type FileType() override;

 private:
  struct CloseStream {
    void operator()(DIR* stream) const { closedir(stream); }
  };

  bool StatFile() override;

  const std::string base_;  // ends with "/"
  const std::unique_ptr<DIR, CloseStream> stream_;
  struct stat folder_status_ {};  // all zero when it could not be read
};

// Stands on one path, whose record it reads once.
class posix_dir::self_iterator final : public stat_iterator {
 public:
  explicit self_iterator(const std::string& path);

  // Unsupported.
  void Next() override;

 private:
  bool StatFile() override;

  bool has_status_ = false;
};
