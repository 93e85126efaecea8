#pragma once

#include <sys/stat.h>

#include <memory>
#include <optional>
#include <string>

#include "trelvik/file/backup/entry_builder.h"
#include "trelvik/file/posix/open_folder.h"
#include "trelvik/file/posix/posix_dir.h"
#include "trelvik/file/posix/posix_file.h"

// Restores one entry of a local folder that others may change meanwhile. The folder is opened once,
// and everything is done to what was made in it, never to whatever has its name by then.
//
// A file is written into a new one beside the old, which is locked but stays as it is until the new
// one is whole and takes its name. So a failure loses nothing, and who has the old file open never
// sees the new data. Only where the folder allows no new file, or no replacement of the old, the
// old one is overwritten.
class PosixEntryBuilder final : public RestoreHelpers::EntryBuilder {
 public:
  PosixEntryBuilder(posix_dir& dir, Common::StringView name);

  // Holds what was made (platform/held_entry.h).
  int Descriptor() const { return target_ ? target_->Descriptor() : made_.Get(); }
  // The error for the call that has just failed; it names the entry, whatever it is called now.
  Common::Error ErrorOf(const Common::LineTag& tag, Common::ErrorCode default_code,
                        const char* detail = nullptr) const;

  Common::String Path() const override { return shown_path_; }
  ro_file* Target() const override { return target_; }
  Common::Error CreateFile() override;
  Common::Error CreateDir() override;
  Common::Error CheckFolder(uint32_t owner) override;
  Common::Error CreateNode(const posix_identity& identity) override;
  Common::Error CreateSymLink(Common::StringView target) override;
  Common::Error SetDOSAttributes(uint32_t attributes) override;
  Common::Error SetTimes(const file_times& times) override;
  Common::Error SetOwner(uint32_t user, uint32_t group) override;
  Common::Error SetPermissions(uint32_t mode) override;
  Common::Error SetUsualPermissions() override;
  Common::Error Complete() override;
  void SetMacFlags(uint32_t flags) override;
  void Remove() override;

 private:
  // Finds the old file and locks it.
  Common::Error OpenOld();
  // A new file in the folder. It gets no name, where the file system has such files, so that a
  // process that is killed leaves nothing behind; else `name` is what it is called.
  std::unique_ptr<posix_file> OpenNew(uint32_t mode, std::string& name);
  Common::Error CreateNew();
  // What nobody says anything about stays with the file, as if the old one had been overwritten.
  void TakeAttributesOfOld();
  Common::Error OverwriteOld();
  bool MayReplaceOld() const;
  // Returns 0, or -1 with errno set.
  int GiveNewItsName();
  // Holds what was just made under the entry's name, if it still is that.
  Common::Error Hold(mode_t kind, dev_t device = 0);
  // The mode that a file with this record and its access list leaves to one without a list.
  static uint32_t PlainModeOf(int entry);

  posix_dir& dir_;
  const Common::String shown_path_;
  std::string path_;
  std::string name_;
  OpenFolder folder_;
  Common::Error unopened_;  // why there is no folder

  Platform::UniqueFd held_old_;
  std::optional<struct stat> old_status_;
  // Whether the new file takes after the old. In a folder like /tmp, somebody may have laid it
  // there to be given the new one.
  bool inherits_from_old_ = false;
  std::unique_ptr<posix_file> old_;  // none also where its mode forbids to read it
  Common::Error unwritable_;         // why the old file could not be opened for writing
  std::unique_ptr<posix_file> new_;
  posix_file* target_ = nullptr;         // one of the two
  std::optional<uint32_t> former_mode_;  // of an old file that is overwritten

  Platform::UniqueFd made_;  // what is no file
  bool is_new_folder_ = false;
  std::string made_name_;  // of what a failure removes; none for a file without a name
  bool is_complete_ = false;
};
