#pragma once

#include <cstdint>
#include <memory>

#include "trelvik/file/dir.h"

struct ar_io_dir;

namespace OrvelStorage {

class Session;

namespace File {

// A directory of the storage service: the account's root, or one of the directories in it, which
// hold the files (append_file.h). Entries are known by their names alone; what needs an identifier
// is unsupported. A directory comes with its first file and goes with its last: making one is
// unsupported, and removing it succeeds once it is empty.
class Dir final : public rio_dir {
 public:
  // Takes one reference of the handle over.
  Dir(std::shared_ptr<Session> session, ar_io_dir* handle);

  std::unique_ptr<iterator> GetIterator() override;
  // Null with kFileNotFound when the listing has no such entry.
  std::unique_ptr<iterator> GetIterator(Common::StringView name) override;
  std::unique_ptr<iterator> GetIterator(const file_identifier* identifier) override;
  std::unique_ptr<iterator> GetSelfIterator() override;

  Common::String FullPath() override;
  char16_t PathSeparator() const override { return u'/'; }
  dir_relation CompareDir(const i_dir* other) override;
  int CompareIDs(const file_identifier& first, const file_identifier& second) override;

  file_type DriveType() override { return file_type::storage_drive; }
  // By the account's hard limit; `available` is negative beyond it. A failure changes none.
  void GetDriveSize(int64_t& total, int64_t& free, int64_t& available) override;

  // A file that exists keeps its content: a backup is never emptied by opening it.
  std::unique_ptr<rio_file> Create(Common::StringView name, lock_mode locks,
                                   const file_access_internals* access) override;
  std::unique_ptr<rio_file> OpenIO(entry_ref entry, lock_mode locks) override;
  std::unique_ptr<ro_file> OpenO(entry_ref entry, lock_mode locks) override;

  void Remove(Common::StringView name) override;
  void Rename(Common::StringView old_name, Common::StringView new_name) override;
  void CreateDir(Common::StringView name, const file_access_internals* access) override;
  void RemoveDir(Common::StringView name) override;

 private:
  ri_file* DoOpenI(entry_ref entry, lock_mode locks) override;
  rio_dir* DoOpenDir(entry_ref entry) override;
  rio_dir* DoOpenDirOfFile(Common::StringView& name) override;

  std::unique_ptr<rio_file> OpenFile(entry_ref entry, uint32_t flags, bool exclusive);
  // Whether `name` has a zero in it, which makes `failure` the last error: the service would act on
  // the entry whose name ends there.
  bool Refuses(Common::StringView name, Common::ErrorCode failure);
  std::nullptr_t Unsupported(Common::LineTag tag);

  std::shared_ptr<Session> session_;
  std::shared_ptr<ar_io_dir> handle_;
};

}  // namespace File
}  // namespace OrvelStorage
