#include "trelvik/file/posix/posix_restore.h"

#include <map>
#include <string>

#include "platform/access_lists.h"
#include "platform/extended_attributes.h"
#include "trelvik/file/backup/restore_data.h"
#include "trelvik/file/backup/restore_processor.h"
#include "trelvik/file/memory_file.h"
#include "trelvik/file/posix/posix_dir.h"
#include "trelvik/file/posix/posix_file.h"
#include "trelvik/file/posix/posix_path.h"

namespace {

// Labels of the system that the file came from, which many file systems cannot store.
bool IsDispensable(std::string_view name) {
  return name == "security.selinux" || name == "trusted.pfcache";
}

// A fork is the file's data too: it is copied with progress and can be cancelled.
Common::Error ReadResourceFork(i_file& chunk, size_t size, backup_callback* callback,
                               std::string& fork) {
  const auto copy = CreateMemoryFile();
  const auto signed_size = static_cast<int64_t>(size);
  if (auto error = RestoreHelpers::RestoreExactly(chunk, *copy, signed_size, callback)) {
    return error;
  }
  copy->Rewind();
  return ReadField(*copy, size, fork);
}

// Empty when `dir` is not the host's.
std::string LocalPath(ro_dir& dir, Common::StringView name) {
  auto* local = dynamic_cast<posix_dir*>(&dir);
  return local ? local->GetPath(name) : "";
}

// Adds the extended attributes of files, and the host's access lists of all but links. Access lists
// of macOS, in either of their forms, are skipped.
class PosixRestoreChunkProcessor final : public RestoreHelpers::CommonRestoreChunkProcessor {
 public:
  PosixRestoreChunkProcessor(ro_dir& dir, Common::StringView dir_path, Common::StringView name)
      : CommonRestoreChunkProcessor(dir, name),
        has_dir_path_(!dir_path.empty()),
        path_(LocalPath(dir, name)) {}

  Common::Error ProcessChunk(chunk_type type, i_file& chunk,
                             const restore_file_params& params) override {
    if (!has_dir_path_) return FileError(LINE_TAG, kFileReadError);
    if (auto error = CommonRestoreChunkProcessor::ProcessChunk(type, chunk, params)) return error;
    if (type != chunk_type::extended_attributes || !CanHaveLists()) return Common::Success;

    while (true) {
      std::optional<attribute_head> head;
      if (auto error = ReadAttributeHead(chunk, head)) return error;
      if (!head) return Common::Success;
      if (auto error = RestoreAttribute(*head, chunk, params.Callback)) return error;
    }
  }

 private:
  const posix_file* LocalTarget() const { return dynamic_cast<posix_file*>(GetTarget()); }

  bool CanHaveLists() const {
    return !path_.empty() && GetType() && GetType() != file_type::symbolic_link;
  }

  Common::Error RestoreAttribute(const attribute_head& head, i_file& chunk,
                                 backup_callback* callback) {
    const bool is_list =
        head.Name == Platform::kAccessListName || head.Name == Platform::kDefaultListName;
    if (head.Name == Platform::kExtendedAclName || !(is_list || LocalTarget())) {
      return SkipBytes(chunk, head.ValueSize, callback);
    }
    if (head.ValueSize > Platform::kMaxAttributeSize) {
      return PosixFileError(LINE_TAG, kFileWriteError, path_.c_str());
    }

    std::string value;
    const Common::Error error = head.Name == kResourceForkName
                                    ? ReadResourceFork(chunk, head.ValueSize, callback, value)
                                    : ReadField(chunk, head.ValueSize, value);
    if (error) return error;
    if (!Platform::IsBoundToOwnerAndMode(head.Name)) return SetXattr(head.Name, value);
    postponed_[head.Name] = std::move(value);
    return Common::Success;
  }

  // The entry loses the lists that it inherited or overwrote. Until it has its own, and for good if
  // that is refused, its group may do what the list allows the group, not what the mask says.
  Common::Error PrepareAccess(uint32_t& permissions) override {
    if (!CanHaveLists()) return Common::Success;
    const auto list = postponed_.find(Platform::kAccessListName);
    if (list != postponed_.end() && permissions != kUnknownAttribute) {
      permissions &= Platform::ModeBitsWithoutList(list->second);
    }
    if (Platform::RemoveAccessLists(path_.c_str()) == 0) return Common::Success;
    return posix_base_file::ConvertErrorCode(LINE_TAG, kFileWriteError, path_.c_str());
  }

  Common::Error CompleteAccess() override {
    Common::Error first;
    for (const auto& [name, value] : postponed_) {
      Common::Error error = SetXattr(name, value);
      if (!first) first = std::move(error);
    }
    return first;
  }

  Common::Error SetXattr(const std::string& name, std::string_view value) const {
    const int result = LocalTarget()
                           ? Platform::SetAttribute(LocalTarget()->Descriptor(), name, value)
                           : Platform::SetAttribute(path_.c_str(), name, value);
    if (result == 0) return Common::Success;
    const Common::Error error =
        posix_base_file::ConvertErrorCode(LINE_TAG, kFileWriteError, path_.c_str(), name.c_str());
    return error.Code() == kFileUnsupported && IsDispensable(name) ? Common::Success : error;
  }

  const bool has_dir_path_;
  const std::string path_;
  std::map<std::string, std::string> postponed_;  // until owner and permissions are set
};

}  // namespace

Common::Error PosixRestoreFile(ro_dir& dir, Common::StringView dir_path, Common::StringView name,
                               const restore_file_params& params) {
  const Common::Error error = PosixRestoreChunkProcessor(dir, dir_path, name).DoRestore(params);
  if (!error || error.Code() == kFileRestoreError) return error;
  return FileError(LINE_TAG, kFileRestoreError).SetCause(error);
}
