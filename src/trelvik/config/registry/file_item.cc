#include "trelvik/config/registry/file_item.h"

#include <new>

#include "trelvik/config/registry/merge.h"
#include "trelvik/core/debug/assertion.h"
#include "trelvik/core/debug/trace.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/texts.h"
#include "trelvik/file/file_error.h"

namespace Common::Registry {
namespace {

void Report(EventLevel level, TextFromMessageFile text, StringView path, const Error& cause) {
  Event(level, Error(LINE_TAG, cause.Code(), Core::FormatString(text, path)).SetCause(cause));
}

Error WriteTemporary(FileAccessor& accessor, std::unique_ptr<XmlTag> document) {
  std::unique_ptr<ro_file> temporary;
  if (Error error = accessor.TmpOpenO(temporary)) return error;
  return StoreXmlData(std::move(document), *temporary);
}

// `file` is locked, and `key` lacks only what the disk holds.
Error MergeAndReplace(FileAccessor& accessor, rio_file& file, StringView name,
                      XmlRegistryMergeItem key) {
  const bool empty = file.Size() == 0;
  if (file.HasError()) return file.TakeError();

  std::unique_ptr<XmlTag> on_disk;
  if (!empty) {
    const Error error = LoadXmlData(file, on_disk);
    if (error && error.Code() != kFileCorrupted) return error;
  }
  // Damage is not somebody's deletion of every entry.
  const bool damaged_or_foreign = !empty && (!on_disk || on_disk->Name != TAG_ROOT);
  key.OnDiskData = damaged_or_foreign ? key.OriginalData : on_disk.get();

  std::unique_ptr<XmlTag> merged = CreateRegKeyRootXmlTag(name);
  MergeXmlRegistryDataRecursive(key, *merged);
  if (Error error = WriteTemporary(accessor, std::move(merged))) return error;
  if (Error error = damaged_or_foreign ? accessor.KeepAside(file) : Success) return error;
  return accessor.TmpRename();
}

Error Save(FileAccessor& accessor, StringView name, const XmlTag* loaded, const XmlTag* current) {
  std::unique_ptr<rio_file> file;
  Error error;
  try {
    error = accessor.OpenIO(file);
    if (!error) error = MergeAndReplace(accessor, *file, name, {loaded, current});
  } catch (const std::bad_alloc&) {
    error = FileError(LINE_TAG, kFileOutOfMemory);
  }
  if (error && file) accessor.Abandon(*file);
  return error;
}

}  // namespace

FileItem::FileItem(FileAccessor accessor, String name)
    : name_(std::move(name)), accessor_(std::move(accessor)) {
  if (const Error error = Load()) ReportLoadFailure(accessor_.Path(), error);
  if (!current_) current_ = CreateRegKeyRootXmlTag(name_);
  if (current_->getString(ATTR_NAME) != name_) {
    SAFE_ASSERT_FAILED("CurrentXmlData->getString(ATTR_NAME, String()) == name");
  }
  root_ = std::make_unique<TagItem>(*current_, modified_);
}

FileItem::~FileItem() {
  if (deleted_ || !modified_) return;
  if (const Error error = Save(accessor_, name_, loaded_.get(), current_.get())) {
    Report(EventLevel::Error, TEXT_REG_ERROR_LX_FAILED_TO_SAVE, accessor_.Path(), error);
  }
}

Error FileItem::CreateFile(FileAccessor& accessor, StringView name) {
  return Save(accessor, name, nullptr, nullptr);
}

Error FileItem::Load() {
  std::unique_ptr<ri_file> file;
  if (Error error = accessor_.OpenI(file)) return error;
  // Somebody has just created it, and is waiting for the lock to fill it.
  if (file->Size() == 0) return file->TakeError();

  // Both or neither: an entry that only the loaded document has would count as deleted.
  std::unique_ptr<XmlTag> loaded;
  if (Error error = LoadXmlData(*file, loaded)) return error;
  if (Error error = LoadXmlData(*file, current_)) return error;
  loaded_ = std::move(loaded);
  return Success;
}

void ReportLoadFailure(StringView path, const Error& cause) {
  Report(EventLevel::Warning, TEXT_REG_ERROR_LX_FAILED_TO_LOAD, path, cause);
}

}  // namespace Common::Registry
