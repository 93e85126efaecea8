#include "trelvik/config/resources/temporary_directory.h"

#include "trelvik/config/resources/program_resources.h"
#include "trelvik/core/random/guid.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/file/file_error.h"
#include "trelvik/file/os_files.h"
#include "trelvik/file/utils.h"

namespace EnterpriseInstaller {
namespace {

std::unique_ptr<rio_dir> GetTempDirectory(Common::StringView parent) {
  const std::unique_ptr<rio_dir> files = OpenOSFiles();
  std::unique_ptr<rio_dir> base =
      parent.empty() ? files->OpenSpecialDir(file_type::temporary) : files->OpenDir(parent);
  if (!base) throw files->TakeError();
  Common::ThrowIfFailed(CreateDirRecursive(*base));
  return base;
}

Common::String UniqueName() {
  Common::Guid guid;
  if (!Common::CreateGuid(guid)) throw InternalError(LINE_TAG);
  return Common::Widen(Common::Guid2Text(guid));
}

Common::Error DamagedResource(const Common::LineTag& tag, Common::ErrorCode code,
                              Common::StringView resource) {
  const std::string module = ResourceApi::GetModulePath(Common::GetResourceApiModule());
  return {tag, code, Core::FormatString(TEXT_RESOURCE_DAMAGED, resource, module)};
}

}  // namespace

Common::Error InternalError(const Common::LineTag& tag) {
  return Common::Error(tag, kInternalError, TEXT_ENTERPRISE_INSTALLER_ERROR_INTERNAL);
}

TemporaryDirectory::TemporaryDirectory(Common::StringView parent) {
  const std::unique_ptr<rio_dir> base = GetTempDirectory(parent);
  const Common::String name = UniqueName();
  base->CreateDir(name, nullptr);
  Common::ThrowIfFailed(base->TakeError());
  folder_ = base->OpenDir(name);
  if (!folder_) throw base->TakeError();
  litter_ = std::make_unique<Common::Litter>(Common::Litter::Kind::Folder,
                                             Common::ConvertToUtf8(GetPath()));
}

TemporaryDirectory::~TemporaryDirectory() {
  // What cannot be removed is left to the system, which cleans its temporary folder.
  static_cast<void>(RemoveDirRecursive(*folder_, /*keep_top=*/false));
}

Common::String TemporaryDirectory::GetPath() const {
  Common::String path = folder_->FullPath();
  if (!path.ends_with(folder_->PathSeparator())) path += folder_->PathSeparator();
  return path;
}

Common::String TemporaryResources::Extract(Common::StringView resource) {
  return ExtractAs(resource, resource);
}

Common::String TemporaryResources::ExtractAs(Common::StringView resource,
                                             Common::StringView target) {
  ExtractZipFile(resource, target);
  return GetPath().append(target);
}

void TemporaryResources::ExtractZipFile(Common::StringView resource, Common::StringView target) {
  const std::unique_ptr<si_file> source = ZipDataFileOpen(resource);
  if (!source) throw DamagedResource(LINE_TAG, kInternalError, resource);
  const std::string path = Common::ConvertToUtf8(GetPath().append(target));
  files_.push_back(std::make_unique<Common::Litter>(Common::Litter::Kind::File, path));
  // Nobody else works in this folder, and not every file system knows locks.
  const std::unique_ptr<rio_file> copy = folder().Create(target, lock_mode::byte_ranges, nullptr);
  if (!copy) throw folder().TakeError();
  const Common::Error failure = SimpleCopyFile(source.get(), copy.get());
  if (failure.Code() == kFileCorrupted) {
    throw DamagedResource(LINE_TAG, kFileCorrupted, resource);
  }
  // Alone, that error does not tell which disk is meant.
  if (failure.Code() == kFileDiskFull) throw FileError(LINE_TAG, kFileDiskFull, {{"path", path}});
  Common::ThrowIfFailed(failure);
}

}  // namespace EnterpriseInstaller
