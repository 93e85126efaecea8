#pragma once

#include <dirent.h>
#include <sys/stat.h>

#include <memory>
#include <string>
#include <string_view>

#include "trelvik/file/posix/posix_dir.h"

// Answers every question about an entry from one record of it: links are not followed. While it
// holds an error, the getters give the values of an entry about which nothing is known.
class posix_dir::stat_iterator : public i_dir::iterator {
 public:
  // The entry's name in the bytes of the operating system; empty when there is no entry.
  std::string_view GetFileName() const { return name_; }
  // The bytes of the link that the entry is, which may be no valid text.
  const std::string& LinkText() const { return link_text_; }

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

  // Reads what is known about an entry, as Platform::StatEntry does; false with errno set.
  bool ReadRecord(int folder, const std::string& name);

  std::string name_;
  struct stat status_ {};
  std::string link_text_;  // empty when it cannot be read
};

// Lists a folder, without "." and "..". The record of an entry is read once, when the listing comes
// to it, from the open folder. What has vanished by then is passed over; another failure becomes
// the last error at the first question about the entry.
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
  // Moves to the next name in the folder; false at the end and after a failure.
  bool ReadName();

  const std::string base_;  // ends with "/"
  const std::unique_ptr<DIR, CloseStream> stream_;
  struct stat folder_status_ {};  // all zero when it could not be read
  Common::Error unreadable_;      // why the entry has no record
};

// Stands on one entry, whose record it reads once.
class posix_dir::self_iterator final : public stat_iterator {
 public:
  explicit self_iterator(const std::string& path);
  // On what a descriptor holds (platform/held_entry.h), under its name.
  self_iterator(std::string name, int held);

  // Unsupported.
  void Next() override;

 private:
  bool StatFile() override;

  void Read(int folder, const std::string& path);

  bool has_record_ = false;
};
