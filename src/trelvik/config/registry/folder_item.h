#pragma once

#include <memory>

#include "trelvik/config/registry/memory_item.h"

namespace Common::Registry {

// Presents a folder of the local file system as a key without values. Each entry of the folder is
// a subkey: a registry file under its key's name, anything else under its whole name.
class CommonDirItemFab final : public ItemFab {
 public:
  // Makes the folder exist first.
  Error Create(const ArgType& mount, std::unique_ptr<Item>& item) override;
};

}  // namespace Common::Registry
