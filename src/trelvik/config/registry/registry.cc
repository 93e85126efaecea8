#include "trelvik/config/registry/registry.h"

#include "trelvik/config/registry/hives.h"

namespace Common {

Error CreateApplicationRegistry(std::unique_ptr<RegKey>& hive, RegRoot root) {
  try {
    return Registry::DoCreateRegistry(hive, root, Registry::DefaultFolders());
  } catch (const Error& error) {
    return error;
  }
}

Error RegistryOpenKey(RegRoot root, StringView path, std::unique_ptr<RegKey>& key) {
  std::unique_ptr<RegKey> hive;
  if (Error error = CreateApplicationRegistry(hive, root)) return error;
  return hive->OpenSubkey(path, key);
}

Error RegistryBeginEnumSubkeys(RegRoot root, StringView path,
                               std::unique_ptr<RegKey::KeyIterator>& subkeys) {
  std::unique_ptr<RegKey> key;
  if (Error error = RegistryOpenKey(root, path, key)) return error;
  subkeys = key->GetSubkeys();
  return Success;
}

}  // namespace Common
