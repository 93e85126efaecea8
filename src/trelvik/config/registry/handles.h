#pragma once

#include <memory>

#include "trelvik/config/registry/item.h"
#include "trelvik/config/registry/reg_key.h"

namespace Common::Registry {

// Puts keys and values over a tree of items, and returns the key of its root.
std::unique_ptr<RegKey> CreateRootKey(std::unique_ptr<Item> root);

}  // namespace Common::Registry
