#include "trelvik/file/utils.h"

#include <memory>
#include <utility>
#include <vector>

#include "trelvik/file/requests.h"

namespace {

// Whether `dir` is a folder, or a link to one.
bool IsFolder(rio_dir& dir) {
  const auto self = dir.GetSelfIterator();
  const bool is_folder = (self && IsDirectory(self->FileType())) || dir.GetIterator() != nullptr;
  dir.TakeError();
  return is_folder;
}

// One level of CreateDirRecursive.
Common::Error CreateOwnDir(rio_dir& dir) {
  dir.CreateDir(u".", nullptr);
  Common::Error error = dir.TakeError();
  if (!error.Find(kFileAlreadyExists)) return error;
  if (IsFolder(dir)) return Common::Success;
  return FileError(LINE_TAG, kFileCreateError).SetCause(error);
}

// Null at the root.
std::unique_ptr<rio_dir> OpenParent(rio_dir& dir) {
  std::unique_ptr<rio_dir> parent = dir.OpenDir(u"..");
  dir.TakeError();
  const bool is_above =
      parent && parent->CompareDir(&dir) == dir_relation::contains && !parent->FullPath().empty();
  return is_above ? std::move(parent) : nullptr;
}

bool StandsForAnotherPlace(file_type type) {
  return type == file_type::directory_link || type == file_type::directory_junction;
}

// Removes depth first, with a stack of its own: a tree may be deeper than the thread's.
class TreeRemover {
 public:
  Common::Error Run(rio_dir& top, bool keep_top) {
    const auto self = keep_top ? nullptr : top.GetSelfIterator();
    if (!self || !StandsForAnotherPlace(self->FileType())) RemoveFiles(top);

    while (!pending_.empty()) {
      rio_dir& dir = *pending_.back().Dir;
      if (!std::exchange(pending_.back().Listed, true)) {
        RemoveFiles(dir);
        continue;
      }
      RemoveOwnDir(dir);
      pending_.pop_back();
    }
    if (!keep_top) RemoveOwnDir(top);
    return first_failure_;
  }

 private:
  struct PendingDir {
    std::unique_ptr<rio_dir> Dir;
    bool Listed;
  };

  struct ListedFile {
    Common::String Name;
    std::unique_ptr<file_identifier> Identifier;  // Null where the back end has none.
  };

  // Removes the entries that are no directories and puts the directories on the stack.
  void RemoveFiles(rio_dir& dir) {
    const std::vector<ListedFile> files = List(dir);
    for (auto file = files.rbegin(); file != files.rend(); ++file) {
      dir.RemoveEntry(file->Name, file->Identifier.get());
      RecordUnlessGone(dir);
    }
  }

  std::vector<ListedFile> List(rio_dir& dir) {
    std::vector<ListedFile> files;
    const auto entry = dir.GetIterator();
    if (!entry) {
      Record(dir);
      return files;
    }
    for (; !entry->HasError(); entry->Next()) {
      const file_type type = entry->FileType();
      if (!IsDirectory(type)) {
        files.push_back({entry->FileName(), entry->GetIdentifier()});
      } else if (type == file_type::directory || StandsForAnotherPlace(type)) {
        auto child = dir.OpenDir(entry.get());
        if (child) pending_.push_back({std::move(child), type != file_type::directory});
        RecordUnlessGone(dir);
      }
    }
    if (entry->last_error.Code() != kFileEof) Record(*entry);
    return files;
  }

  void RemoveOwnDir(rio_dir& dir) {
    dir.RemoveDir(u".");
    RecordUnlessGone(dir);
  }

  // For an entry of `dir`, which somebody else may have removed meanwhile.
  void RecordUnlessGone(rio_dir& dir) {
    if (dir.last_error.Code() == kFileNotFound) dir.TakeError();
    Record(dir);
  }

  void Record(file_object& object) {
    Common::Error error = object.TakeError();
    if (!first_failure_) first_failure_ = std::move(error);
  }

  std::vector<PendingDir> pending_;
  Common::Error first_failure_;
};

}  // namespace

Common::Error CreateDirRecursive(rio_dir& dir) {
  if (IsFolder(dir)) return Common::Success;
  Common::Error error = CreateOwnDir(dir);
  if (!error) return error;

  // Climb to the first ancestor that exists or can be made, then make the way down.
  std::vector<std::unique_ptr<rio_dir>> missing;
  while (error) {
    if (error.Find(kFileAlreadyExists)) return error;  // No parent can help against a file.
    auto parent = OpenParent(missing.empty() ? dir : *missing.back());
    if (!parent) return error;
    error = CreateOwnDir(*parent);
    if (error) missing.push_back(std::move(parent));
  }
  for (; !missing.empty(); missing.pop_back()) {
    if (Common::Error failure = CreateOwnDir(*missing.back())) return failure;
  }
  return CreateOwnDir(dir);
}

Common::Error RemoveDirRecursive(rio_dir& dir, bool keep_top) {
  if (dir.RemoveTree(keep_top)) return dir.TakeError();
  return TreeRemover().Run(dir, keep_top);
}

Common::Error SimpleCopyFile(i_file* source, o_file* target, int64_t& copied, size_t buffer_size) {
  copied = 0;
  if (!source) return FileError(LINE_TAG, kFileReadError);
  if (!target) return FileError(LINE_TAG, kFileWriteError);

  std::vector<char> buffer(buffer_size);
  while (true) {
    size_t count = 0;
    source->Read(buffer.data(), buffer.size(), count);
    if (source->HasError()) return source->TakeError();
    if (count == 0) return Common::Success;
    target->Write(buffer.data(), count);
    if (target->HasError()) return target->TakeError();
    copied += static_cast<int64_t>(count);
  }
}

Common::Error SimpleCopyFile(i_file* source, o_file* target, size_t buffer_size) {
  int64_t copied = 0;
  return SimpleCopyFile(source, target, copied, buffer_size);
}

Common::Error GetExt2Flags(rio_dir& dir, Common::StringView name, uint32_t& flags) {
  const auto file = dir.OpenI(name, lock_mode::byte_ranges);
  if (!file) return dir.TakeError();
  get_ext2_flags_request request;
  file->IOCTL(request);
  flags = request.Flags;
  return file->TakeError();
}

Common::Error GetMacFlags(o_dir& dir, Common::StringView name, uint32_t& flags) {
  get_entry_mac_flags_request request;
  request.Name = name;
  dir.IOCTL(request);
  flags = request.Flags;
  return dir.TakeError();
}

Common::Error SetMacFlags(o_dir& dir, Common::StringView name, uint32_t flags) {
  set_entry_mac_flags_request request;
  request.Name = name;
  request.Flags = flags;
  dir.IOCTL(request);
  return dir.TakeError();
}

Common::Error SetMacFlags(file_object& file, uint32_t flags) {
  set_mac_flags_request request;
  request.Flags = flags;
  file.IOCTL(request);
  return file.TakeError();
}
