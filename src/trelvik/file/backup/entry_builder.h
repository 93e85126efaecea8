#pragma once

#include <memory>

#include "trelvik/file/backup/chunk_format.h"
#include "trelvik/file/dir.h"

namespace RestoreHelpers {

// What a back end does for a restore: it makes one entry and sets what is known about it. Each
// function returns its failure, or success. "Unsupported" is what the back end has no notion of.
class EntryBuilder {
 public:
  virtual ~EntryBuilder() = default;

  // Names the entry to the user.
  virtual Common::String Path() const = 0;
  // The regular file being written, locked as a whole; null for other entries.
  virtual ro_file* Target() const = 0;

  // One of these is called, and once. Files and nodes are for their owner's eyes alone until they
  // get their permissions. A folder that exists is used.
  virtual Common::Error CreateFile() = 0;
  virtual Common::Error CreateDir() = 0;
  virtual Common::Error CreateNode(const posix_identity& identity) = 0;
  virtual Common::Error CreateSymLink(Common::StringView target) = 0;

  // Whether the folder may be taken for the one that the backup has of `owner`, who may be unknown:
  // another user may have put it there. Asked before anything about it is changed.
  virtual Common::Error CheckFolder(uint32_t /*owner*/) { return Common::Success; }

  virtual Common::Error SetDOSAttributes(uint32_t attributes) = 0;
  virtual Common::Error SetTimes(const file_times& times) = 0;
  virtual Common::Error SetOwner(uint32_t user, uint32_t group) = 0;
  virtual Common::Error SetPermissions(uint32_t mode) = 0;
  // For an entry whose permissions stay unknown: those that a file had, or gets when it is made.
  virtual Common::Error SetUsualPermissions() = 0;

  // The entry is whole: from here on it stays. Only the flags are yet to be set.
  virtual Common::Error Complete() { return Common::Success; }
  virtual void SetMacFlags(uint32_t flags) = 0;

  // Removes what was made, unless that is a folder.
  virtual void Remove() = 0;
};

// Whether a name, which an archive may have made up, leads to nothing outside the folder that
// restores, by the text alone.
bool StaysInside(Common::StringView name);

// Works through the interfaces of any directory, by the entry's name.
class DirEntryBuilder final : public EntryBuilder {
 public:
  DirEntryBuilder(ro_dir& dir, Common::StringView name) : dir_(dir), name_(name) {}

  Common::String Path() const override;
  ro_file* Target() const override { return target_.get(); }
  Common::Error CreateFile() override;
  Common::Error CreateDir() override;
  Common::Error CreateNode(const posix_identity& identity) override;
  Common::Error CreateSymLink(Common::StringView target) override;
  Common::Error SetDOSAttributes(uint32_t attributes) override;
  Common::Error SetTimes(const file_times& times) override;
  Common::Error SetOwner(uint32_t user, uint32_t group) override;
  Common::Error SetPermissions(uint32_t mode) override;
  Common::Error SetUsualPermissions() override;
  void SetMacFlags(uint32_t flags) override;
  void Remove() override;

 private:
  Common::Error CheckName() const;
  // Null when the entry cannot be seen.
  std::unique_ptr<i_dir::iterator> LookAtEntry() const;
  bool IsFolder() const;
  void MakePrivate();

  ro_dir& dir_;
  i_dir* const readable_ = dynamic_cast<i_dir*>(&dir_);  // its read side, if it has one
  const Common::String name_;
  std::unique_ptr<ro_file> target_;
  std::optional<uint32_t> former_mode_;
};

// What a program could use to run as another user.
inline constexpr uint32_t kSetIdBits = 06000;
inline constexpr uint32_t kPrivateMode = 0600;

}  // namespace RestoreHelpers
