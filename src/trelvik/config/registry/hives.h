#pragma once

#include <memory>

#include "trelvik/config/registry/registry.h"

namespace Common::Registry {

// The folders that hold a registry's files.
struct Folders {
  String System;
  String User;
};

// The machine's folder, and that of the process's real user.
Folders DefaultFolders();

// Builds a registry over `folders` and opens one of its hives.
Error DoCreateRegistry(std::unique_ptr<RegKey>& hive, RegRoot root, const Folders& folders);

}  // namespace Common::Registry
