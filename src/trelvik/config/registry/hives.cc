#include "trelvik/config/registry/hives.h"

#include <unistd.h>

#include "trelvik/config/registry/folder_item.h"
#include "trelvik/config/registry/handles.h"
#include "trelvik/core/host/environment.h"
#include "trelvik/core/host/passwd.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/file/os_path.h"

namespace Common::Registry {
namespace {

constexpr StringView HKCR_REGPATH = u"HKEY_CLASSES_ROOT";
constexpr StringView HKCU_REGPATH = u"HKEY_CURRENT_USER";
constexpr StringView HKLM_REGPATH = u"HKEY_LOCAL_MACHINE";
constexpr StringView HKU_REGPATH = u"HKEY_USERS";

constexpr std::pair<RegRoot, StringView> kHives[] = {{RegRoot::kClassesRoot, HKCR_REGPATH},
                                                     {RegRoot::kCurrentUser, HKCU_REGPATH},
                                                     {RegRoot::kLocalMachine, HKLM_REGPATH},
                                                     {RegRoot::kUsers, HKU_REGPATH}};

constexpr char16_t kUserApplicationSupport[] = u"/Library/Application Support";
constexpr char16_t kRegistryFolder[] = u"Tarvion/Registry";
constexpr char16_t POLICIES_DIR_SUFFIX[] = u"/Policies";
constexpr char16_t HKCR_DIR_SUFFIX[] = u"/ClassesRoot";
constexpr char16_t HKU_DIR_SUFFIX[] = u"/Users";
constexpr char16_t kUserFilePrefix[] = u".hkcu_";
constexpr char16_t kFileExtension[] = u".config";

String HomeFolder() {
  LinuxEx::PasswdEntry user;
  if (LinuxEx::GetPasswdEntry(getuid(), user)) return ConvertFromUtf8(user.HomeDirectory);
  return GetEnvVariable(u"HOME");
}

MemItemTreeHolder CreateEmulationTree(const Folders& folders) {
  MemItemTreeHolder tree;
  const auto mount = [&](StringView path, String folder, String prefix = {}) {
    MemItemTreeHolder::AddRecursive(tree.Root, path,
                                    {std::move(folder), std::move(prefix), kFileExtension});
  };
  const char16_t* brand = GetTextFromMessageFile(TEXT_BRAND_NAME);
  mount(Core::FormatString(u"{0}\\Software\\{1}", HKLM_REGPATH, brand), folders.System);
  mount(Core::FormatString(u"{0}\\Software\\Policies\\{1}", HKLM_REGPATH, brand),
        folders.System + POLICIES_DIR_SUFFIX);
  mount(HKCR_REGPATH, folders.System + HKCR_DIR_SUFFIX);
  mount(HKU_REGPATH, folders.System + HKU_DIR_SUFFIX);
  mount(HKCU_REGPATH, folders.User, kUserFilePrefix);
  return tree;
}

}  // namespace

Folders DefaultFolders() {
  const String application_support =
      FileUtils::QueryDirectoryFullPathByID(FileUtils::DirectoryIdentifier::kApplicationSupport);
  return {FileUtils::JoinPathOS(application_support, kRegistryFolder),
          FileUtils::JoinPathOS(HomeFolder() + kUserApplicationSupport, kRegistryFolder)};
}

Error DoCreateRegistry(std::unique_ptr<RegKey>& hive, RegRoot root, const Folders& folders) {
  for (const auto& [known, name] : kHives) {
    if (known != root) continue;
    auto tree = CreateRootItem(CreateEmulationTree(folders), std::make_unique<CommonDirItemFab>());
    return CreateRootKey(std::move(tree))->OpenSubkey(name, hive);
  }
  return RegistryError(LINE_TAG, kRegWrongRoot);
}

}  // namespace Common::Registry
