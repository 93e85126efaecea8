#include "trelvik/config/registry/folder_item.h"

#include <algorithm>
#include <vector>

#include "trelvik/config/registry/file_item.h"
#include "trelvik/config/registry/reg_errors.h"
#include "trelvik/file/file_error.h"
#include "trelvik/file/os_files.h"
#include "trelvik/file/utils.h"

namespace Common::Registry {
namespace {

// How a folder's registry files are named.
struct Mask {
  bool Matches(StringView file_name) const {
    return file_name.size() >= Prefix.size() + Extension.size() && file_name.starts_with(Prefix) &&
           file_name.ends_with(Extension);
  }

  String KeyName(const String& file_name) const {
    if (!Matches(file_name)) return file_name;
    return file_name.substr(Prefix.size(), file_name.size() - Prefix.size() - Extension.size());
  }

  String FileName(StringView key_name) const { return Prefix + String(key_name) + Extension; }

  String Prefix;
  String Extension;
};

// Either character would lead to another file than the one named.
bool FitsFileName(StringView key_name) {
  return key_name.find(u'/') == key_name.npos && key_name.find(u'\0') == key_name.npos;
}

class CommonDirItem final : public Item {
 public:
  CommonDirItem(std::unique_ptr<rio_dir> folder, Mask mask)
      : folder_(std::move(folder)), mask_(std::move(mask)) {}

  std::unique_ptr<ItemIterator> GetIterator() override { return std::make_unique<Iterator>(*this); }

  Error CreateSubitem(Sort sort, StringView name, std::unique_ptr<Item>& item) override {
    if (sort != Sort::KEY || !FitsFileName(name)) return RegistryError(LINE_TAG, kRegNotSupported);
    // Written at once: a key without a file would be in no listing, and could be created twice.
    FileAccessor accessor = Access(mask_.FileName(name));
    if (Error error = FileItem::CreateFile(accessor, name)) return error;
    item = std::make_unique<FileItem>(std::move(accessor), String(name));
    return Success;
  }

 private:
  // Walks the names that the folder held at the start. Every save renames a file, which could make
  // a running listing skip or repeat it.
  class Iterator final : public ItemIterator {
   public:
    explicit Iterator(CommonDirItem& owner) : owner_(owner), names_(owner.List()) {
      SkipVanished();
    }

    bool Valid() const override { return index_ < names_.size(); }

    void Next() override {
      ++index_;
      SkipVanished();
    }

    String GetName() const override { return owner_.mask_.KeyName(names_[index_]); }

    Error Open(std::unique_ptr<Item>& item) const override {
      if (Vanished()) return RegistryError(LINE_TAG, kRegDeletedEntry);
      item = std::make_unique<FileItem>(owner_.Access(names_[index_]), GetName());
      return Success;
    }

    Error Delete() override { return owner_.Access(names_[index_]).Remove(); }

   private:
    void SkipVanished() {
      while (Valid() && Vanished()) ++index_;
    }

    // Also true of a name that is not UTF-8: converted, it leads nowhere.
    bool Vanished() const {
      owner_.folder_->GetIterator(names_[index_]);
      return owner_.folder_->TakeError().Code() == kFileNotFound;
    }

    CommonDirItem& owner_;
    const std::vector<String> names_;
    size_t index_ = 0;
  };

  // Sorted, the registry files first: "X.config" is the key X even beside something named "X".
  std::vector<String> List() {
    std::vector<String> names;
    const std::unique_ptr<i_dir::iterator> entry = folder_->GetIterator();
    for (; entry && !entry->HasError(); entry->Next()) names.push_back(entry->FileName());
    const Error end = entry ? entry->TakeError() : folder_->TakeError();
    if (end.Code() != kFileEof) ReportLoadFailure(folder_->FullPath(), end);

    std::sort(names.begin(), names.end());
    std::stable_partition(names.begin(), names.end(),
                          [&](const String& name) { return mask_.Matches(name); });
    return names;
  }

  FileAccessor Access(String file_name) { return {folder_->OpenDir(u"."), std::move(file_name)}; }

  std::unique_ptr<rio_dir> folder_;
  const Mask mask_;
};

}  // namespace

Error CommonDirItemFab::Create(const ArgType& mount, std::unique_ptr<Item>& item) {
  // A relative path, from an odd home folder, is taken from the root too.
  std::unique_ptr<rio_dir> folder = OpenOSFiles()->OpenDir(u'/' + mount.Folder);
  if (!folder) return RegistryError(LINE_TAG, kRegFailedToCreateDir);
  if (Error error = CreateDirRecursive(*folder)) return error;
  item = std::make_unique<CommonDirItem>(std::move(folder), Mask{mount.Prefix, mount.Extension});
  return Success;
}

}  // namespace Common::Registry
