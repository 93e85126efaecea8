#pragma once

#include <cstdint>
#include <memory>

#include "trelvik/config/registry/reg_key.h"

// The ways into the emulated registry; docs/registry.md tells where it keeps its keys.
//
// Each call builds a registry of its own, which lives as long as any handle that came from it.
// Separate registries, like separate processes, share only the files. Any thread may call.
namespace Common {

// Names a hive.
enum class RegRoot : uintptr_t {
  kClassesRoot = 0x80000000,
  kCurrentUser = 0x80000001,
  kLocalMachine = 0x80000002,
  kUsers = 0x80000003,
};

// Opens a hive; kRegWrongRoot for a root that is none of the four.
Error CreateApplicationRegistry(std::unique_ptr<RegKey>& hive, RegRoot root);

// Opens the key at a path below a hive; kRegSubkeyNotFound when there is none.
Error RegistryOpenKey(RegRoot root, StringView path, std::unique_ptr<RegKey>& key);

// Opens that key and hands out an iterator that stands on its first subkey, if it has one.
Error RegistryBeginEnumSubkeys(RegRoot root, StringView path,
                               std::unique_ptr<RegKey::KeyIterator>& subkeys);

}  // namespace Common
