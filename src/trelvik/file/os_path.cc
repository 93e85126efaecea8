#include "trelvik/file/os_path.h"

#include "trelvik/core/host/module_path.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/file/check_file_object.h"
#include "trelvik/file/os_files.h"

namespace FileUtils {
namespace {

// The path of `dir`, which `root` has just tried to open.
Common::String FullPathOf(const std::unique_ptr<rio_dir>& dir, rio_dir& root) {
  CheckFileObject(LINE_TAG, dir.get(), root);
  Common::String path = dir->FullPath();
  Common::ThrowIfFailed(dir->TakeError());
  return path;
}

Common::String QueryDirectoryFullPath(Common::StringView path) {
  const auto root = OpenOSFiles();
  return FullPathOf(root->OpenDir(path), *root);
}

Common::String QuerySpecialDirectoryFullPath(file_type folder) {
  const auto root = OpenOSFiles();
  return FullPathOf(root->OpenSpecialDir(folder), *root);
}

Common::String QueryBrandDirectoryFullPath(file_type parent) {
  return JoinPath(QuerySpecialDirectoryFullPath(parent),
                  Common::ViewOrEmpty(GetTextFromMessageFile(TEXT_BRAND_NAME)));
}

}  // namespace

Common::String QueryDirectoryFullPathByID(DirectoryIdentifier directory) {
  switch (directory) {
    case DirectoryIdentifier::kModule:
    case DirectoryIdentifier::kExecutable:
      return GetModuleDir();
    case DirectoryIdentifier::kCurrent:
      return QueryDirectoryFullPath(u".");
    case DirectoryIdentifier::kTemporary:
      return QuerySpecialDirectoryFullPath(file_type::temporary);
    case DirectoryIdentifier::kApplicationSupport:
      return QuerySpecialDirectoryFullPath(file_type::application_support);
    case DirectoryIdentifier::kBrandApplicationSupport:
      return QueryBrandDirectoryFullPath(file_type::application_support);
    case DirectoryIdentifier::kHome:
      return QuerySpecialDirectoryFullPath(file_type::home);
    case DirectoryIdentifier::kBrandHome:
      return QueryBrandDirectoryFullPath(file_type::home);
  }
  throw Common::Error(LINE_TAG, kUnknownDirectory);
}

Common::String GetFullPathOfExecutable() { return Common::ConvertFromUtf8(DoGetExeFullPath()); }

Common::String GetModuleDir() {
  const Common::String path = GetFullPathOfExecutable();
  return path.substr(0, path.rfind(u'/'));
}

Common::String JoinPathOS(Common::StringView first, Common::StringView second) {
  Common::String path(first);
  if (!path.ends_with(u'/')) path += u'/';
  return path.append(second);
}

}  // namespace FileUtils
