#pragma once

#include <optional>

#include "trelvik/core/non_copyable.h"
#include "trelvik/file/backup/entry_builder.h"

namespace RestoreHelpers {

// The entry that is being restored. It keeps the first failure of the restore, and if that is still
// there at the end, it removes what it has made, so that no half-restored entry stays behind.
// Folders are never removed.
class EasyFileRestorer : Common::NonCopyable {
 public:
  explicit EasyFileRestorer(EntryBuilder& entry) : entry_(entry) {}
  ~EasyFileRestorer();

  const Common::Error& Failure() const { return failure_; }
  // Keeps `error` unless it is success or a failure is kept already.
  void Record(Common::Error error);
  void Forgive() { failure_ = Common::Success; }

  bool Exists() const { return type_.has_value(); }
  std::optional<file_type> Type() const { return type_; }
  // The regular file being written, locked as a whole; null for other entries.
  ro_file* Target() const { return entry_.Target(); }

  // Each makes the entry, unless it is there. One of another type is the failure "corrupted".
  void CreateFile();
  void CreateDir();
  void CreateNode(const posix_identity& identity);
  void CreateSymLink(Common::StringView target);

  // Fails when the entry is a folder that another user may have put there.
  void CheckFolder(uint32_t owner);

  // What the back end does not support is no failure.
  void SetDOSAttributes(uint32_t attributes);
  // Times that are 0 are filled in from the others.
  void SetTimes(file_times times);
  void SetOwnerAndPermissions(const posix_identity& identity);
  // For an entry whose permissions stay unknown.
  void SetUsualPermissions();
  // Without a failure, the entry stays from here on.
  void Complete();
  // Never fails.
  void SetMacFlags(uint32_t flags) { entry_.SetMacFlags(flags); }

  // Asks the caller what to do about the failure that is kept.
  security_answer Ask4SecurityWriting(const restore_file_params& params) const;

 private:
  // Whether the entry is yet to be made as `type`.
  bool MayCreate(file_type type);
  // Takes the outcome of making it.
  void Created(file_type type, Common::Error error);
  void RecordUnlessUnsupported(Common::Error error);

  EntryBuilder& entry_;
  std::optional<file_type> type_;
  Common::Error failure_;
};

}  // namespace RestoreHelpers
