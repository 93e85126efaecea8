#include "trelvik/config/registry/memory_item.h"

#include <algorithm>

#include "trelvik/config/registry/reg_errors.h"
#include "trelvik/core/debug/assertion.h"

namespace Common::Registry {
namespace {

class MemItem : public Item {
 public:
  MemItem(const Composite& composite, ItemFab& fab) : composite_(composite), fab_(fab) {}

  std::unique_ptr<ItemIterator> GetIterator() override { return std::make_unique<Iterator>(*this); }

  Error CreateSubitem(Sort, StringView, std::unique_ptr<Item>&) override {
    return RegistryError(LINE_TAG, kRegNotSupported);
  }

 private:
  class Iterator final : public ItemIterator {
   public:
    explicit Iterator(const MemItem& owner) : owner_(owner) {}

    bool Valid() const override { return index_ < owner_.composite_.Children.size(); }
    void Next() override { ++index_; }
    String GetName() const override { return Child().Name; }

    Error Open(std::unique_ptr<Item>& item) const override {
      if (Child().IsLeaf()) return owner_.fab_.Create(*Child().Mount, item);
      item = std::make_unique<MemItem>(Child(), owner_.fab_);
      return Success;
    }

    Error Delete() override { return RegistryError(LINE_TAG, kRegNotSupported); }

   private:
    const Composite& Child() const { return owner_.composite_.Children[index_]; }

    const MemItem& owner_;
    size_t index_ = 0;
  };

  const Composite& composite_;
  ItemFab& fab_;
};

// Owns what all the MemItems of a tree borrow.
class RootItem final : public MemItem {
 public:
  RootItem(std::unique_ptr<MemItemTreeHolder> tree, std::unique_ptr<ItemFab> fab)
      : MemItem(tree->Root, *fab), tree_(std::move(tree)), fab_(std::move(fab)) {}

 private:
  std::unique_ptr<MemItemTreeHolder> tree_;
  std::unique_ptr<ItemFab> fab_;
};

}  // namespace

void MemItemTreeHolder::AddRecursive(Composite& tree, StringView path, ItemFab::ArgType mount) {
  SAFE_ASSERT(!tree.IsLeaf());
  const StringView name = SplitPath(path).Head;
  const StringView rest = SplitPath(path).Rest;
  SAFE_ASSERT(!name.empty());

  std::vector<Composite>& children = tree.Children;
  if (rest.empty()) {
    children.push_back({String(name), {}, std::move(mount)});
    return;
  }
  auto inner = std::find_if(children.begin(), children.end(),
                            [&](const Composite& child) { return child.Name == name; });
  if (inner == children.end()) inner = children.insert(inner, Composite{String(name)});
  AddRecursive(*inner, rest, std::move(mount));
}

std::unique_ptr<Item> CreateRootItem(MemItemTreeHolder tree, std::unique_ptr<ItemFab> fab) {
  return std::make_unique<RootItem>(std::make_unique<MemItemTreeHolder>(std::move(tree)),
                                    std::move(fab));
}

}  // namespace Common::Registry
