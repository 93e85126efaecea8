#include "trelvik/file/posix/posix_restore.h"

#include <cerrno>
#include <map>
#include <string>

#include "platform/access_lists.h"
#include "platform/extended_attributes.h"
#include "trelvik/file/backup/restore_data.h"
#include "trelvik/file/backup/restore_processor.h"
#include "trelvik/file/memory_file.h"
#include "trelvik/file/posix/posix_entry_builder.h"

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

// Adds the extended attributes of files, and the host's access lists of all but links. Access lists
// of macOS, in either of their forms, are skipped.
class PosixRestoreChunkProcessor final : public RestoreHelpers::CommonRestoreChunkProcessor {
 public:
  explicit PosixRestoreChunkProcessor(PosixEntryBuilder& entry)
      : CommonRestoreChunkProcessor(entry), entry_(entry) {}

  Common::Error ProcessChunk(chunk_type type, i_file& chunk,
                             const restore_file_params& params) override {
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
  bool CanHaveLists() const { return GetType() && GetType() != file_type::symbolic_link; }

  Common::Error RestoreAttribute(const attribute_head& head, i_file& chunk,
                                 backup_callback* callback) {
    const bool is_list =
        head.Name == Platform::kAccessListName || head.Name == Platform::kDefaultListName;
    if (head.Name == Platform::kExtendedAclName || !(is_list || GetTarget())) {
      return SkipBytes(chunk, head.ValueSize, callback);
    }
    if (head.ValueSize > Platform::kMaxAttributeSize) {
      errno = E2BIG;
      Refuse(entry_.ErrorOf(LINE_TAG, kFileWriteError, head.Name.c_str()));
      return SkipBytes(chunk, head.ValueSize, callback);
    }

    std::string value;
    const Common::Error error = head.Name == kResourceForkName
                                    ? ReadResourceFork(chunk, head.ValueSize, callback, value)
                                    : ReadField(chunk, head.ValueSize, value);
    if (error) return error;
    if (Platform::IsBoundToOwnerAndMode(head.Name)) {
      postponed_[head.Name] = std::move(value);
    } else {
      SetXattr(head.Name, value);
    }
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
    if (Platform::RemoveAccessLists(entry_.Descriptor()) == 0) return Common::Success;
    return entry_.ErrorOf(LINE_TAG, kFileWriteError);
  }

  Common::Error CompleteAccess() override {
    for (const auto& [name, value] : postponed_) SetXattr(name, value);
    return refused_;
  }

  // An attribute that the entry cannot have is left out, and the caller is asked in the end.
  void SetXattr(const std::string& name, std::string_view value) {
    if (Platform::SetAttribute(entry_.Descriptor(), name, value) == 0) return;
    Common::Error error = entry_.ErrorOf(LINE_TAG, kFileWriteError, name.c_str());
    if (error.Code() != kFileUnsupported || !IsDispensable(name)) Refuse(std::move(error));
  }

  void Refuse(Common::Error error) {
    if (!refused_) refused_ = std::move(error);
  }

  PosixEntryBuilder& entry_;
  std::map<std::string, std::string> postponed_;  // until owner and permissions are set
  Common::Error refused_;                         // the first attribute that was left out
};

}  // namespace

Common::Error PosixRestoreFile(posix_dir& dir, Common::StringView name,
                               const restore_file_params& params) {
  PosixEntryBuilder entry(dir, name);
  const Common::Error error = PosixRestoreChunkProcessor(entry).DoRestore(params);
  if (!error || error.Code() == kFileRestoreError) return error;
  return FileError(LINE_TAG, kFileRestoreError).SetCause(error);
}
