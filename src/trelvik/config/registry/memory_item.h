#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "trelvik/config/registry/item.h"

// The top of the registry: fixed keys without values, which lead to the mounted folders.
namespace Common::Registry {

// Makes the item that stands behind a mount path.
class ItemFab {
 public:
  // Where the registry files of a mount path lie, and how they are named.
  struct ArgType {
    String Folder;
    String Prefix;
    String Extension;  // with its dot
  };

  virtual ~ItemFab() = default;
  virtual Error Create(const ArgType& mount, std::unique_ptr<Item>& item) = 0;
};

// One fixed key: a leaf with a mounted folder, or an inner node with children.
struct Composite {
  bool IsLeaf() const { return Mount.has_value(); }

  String Name;
  std::vector<Composite> Children;
  std::optional<ItemFab::ArgType> Mount;
};

struct MemItemTreeHolder {
  // Mounts a folder at a key path below `tree`, with the inner nodes on the way. Names are compared
  // exactly here.
  static void AddRecursive(Composite& tree, StringView path, ItemFab::ArgType mount);

  Composite Root{u"root"};
};

// The item of the tree's root. Nothing can be created or deleted in it or in its inner nodes.
std::unique_ptr<Item> CreateRootItem(MemItemTreeHolder tree, std::unique_ptr<ItemFab> fab);

}  // namespace Common::Registry
