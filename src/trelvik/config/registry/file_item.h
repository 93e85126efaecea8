#pragma once

#include <memory>

#include "trelvik/config/registry/file_accessor.h"
#include "trelvik/config/registry/tag_item.h"

namespace Common::Registry {

// One registry file as one key. It is loaded when the item is made and, if it was changed and not
// deleted, merged into what the disk then holds when the item ends. A failure of either is sent as
// an event and leaves the file as it is.
class FileItem final : public Item {
 public:
  // A file that is missing, unreadable or damaged gives an empty key.
  FileItem(FileAccessor accessor, String name);
  ~FileItem() override;

  // Writes the file of a new, empty key. Entries that another has just saved there stay.
  static Error CreateFile(FileAccessor& accessor, StringView name);

  std::unique_ptr<ItemIterator> GetIterator() override { return root_->GetIterator(); }
  std::unique_ptr<ItemIterator> Find(Sort sort, StringView name) override {
    return root_->Find(sort, name);
  }
  std::unique_ptr<ItemProps> GetProps() override { return root_->GetProps(); }
  void MarkDeleted() override { deleted_ = true; }
  Error CreateSubitem(Sort sort, StringView name, std::unique_ptr<Item>& item) override {
    return root_->CreateSubitem(sort, name, item);
  }

 private:
  Error Load();

  const String name_;
  FileAccessor accessor_;
  std::unique_ptr<XmlTag> loaded_;   // never changed; null when nothing could be loaded
  std::unique_ptr<XmlTag> current_;  // takes the changes
  std::unique_ptr<TagItem> root_;    // over `current_`
  bool deleted_ = false;
  bool modified_ = false;
};

// Warns that a file or folder of the registry shows as empty because of `cause`.
void ReportLoadFailure(StringView path, const Error& cause);

}  // namespace Common::Registry
