#pragma once

#include <memory>
#include <optional>

#include "trelvik/core/non_copyable.h"
#include "trelvik/file/backup/chunk_format.h"
#include "trelvik/file/dir.h"

namespace RestoreHelpers {

// The entry that is being restored. It keeps the first failure of the restore, and if that is still
// there at the end, it removes what it has made, so that no half-restored entry stays behind.
// Folders are never removed.
class EasyFileRestorer : Common::NonCopyable {
 public:
  EasyFileRestorer(ro_dir& dir, Common::StringView name) : dir_(dir), name_(name) {}
  ~EasyFileRestorer();

  const Common::Error& Failure() const { return failure_; }
  // Keeps `error` unless it is success or a failure is kept already.
  void Record(Common::Error error);
  void Forgive() { failure_ = Common::Success; }

  bool Exists() const { return type_.has_value(); }
  std::optional<file_type> Type() const { return type_; }
  // The regular file being written, locked as a whole; null for other entries.
  ro_file* Target() const { return target_.get(); }

  // Each makes the entry, unless it is there. One of another type is the failure "corrupted".
  // Files and nodes are for their owner's eyes alone until they get their permissions.
  void CreateFile();
  void CreateDir();
  void CreateNode(const posix_identity& identity);
  void CreateSymLink(Common::StringView target);

  // What the directory does not support is no failure.
  void SetDOSAttributes(uint32_t attributes);
  // Times that are 0 are filled in from the others.
  void SetTimes(file_times times);
  void SetOwnerAndPermissions(const posix_identity& identity);
  // For a file whose permissions stay unknown: the mode that it had, or got when it was made.
  void ReturnToFormerMode();
  // Never fails.
  void SetMacFlags(uint32_t flags);

  // Asks the caller what to do about the failure that is kept.
  security_answer Ask4SecurityWriting(const restore_file_params& params) const;

 private:
  // Whether the entry is yet to be made as `type`.
  bool MayCreate(file_type type);
  // Takes the outcome of the directory's last operation: true for success and for `tolerated`.
  bool ProceedError(Common::ErrorCode tolerated = {});
  // Null when the entry cannot be seen.
  std::unique_ptr<i_dir::iterator> LookAtEntry() const;
  bool IsFolder() const;
  void MakePrivate();

  ro_dir& dir_;
  i_dir* const readable_ = dynamic_cast<i_dir*>(&dir_);  // its read side, if it has one
  const Common::String name_;
  std::optional<file_type> type_;
  std::unique_ptr<ro_file> target_;
  std::optional<uint32_t> former_mode_;
  Common::Error failure_;
};

}  // namespace RestoreHelpers
