#include "trelvik/config/registry/handles.h"

#include "trelvik/config/registry/file_format.h"
#include "trelvik/config/registry/node.h"
#include "trelvik/config/registry/value_text.h"
#include "trelvik/core/debug/assertion.h"

namespace Common::Registry {
namespace {

Error ErrorRegistryTextAndKey(const LineTag& tag, StringView path) {
  return RegistryError(tag, kRegSubkeyNotFound, {{"Key", path}});
}

Error ErrorRegistryTextAndValue(const LineTag& tag, ErrorCode code, StringView name) {
  return RegistryError(tag, code, {{"Value", name}});
}

void Store(ItemProps& props, TypeAndData stored) {
  props.Set(ATTR_TYPE, std::move(stored.Type));
  props.SetData(std::move(stored.Data));
}

// Runs `reach` under the lock of `from`, and makes an `Impl` of the node that it finds. The handle
// that `out` held ends outside the lock: it may belong to another tree, or be the caller itself.
template <typename Impl, typename Handle, typename Reach>
Error HandOut(const NodeHold& from, std::unique_ptr<Handle>& out, Reach reach) {
  std::unique_ptr<Handle> handle;
  {
    const auto lock = from.Lock();
    NodePtr node;
    if (Error error = reach(node)) return error;
    handle = std::make_unique<Impl>(std::move(node));
  }
  out = std::move(handle);
  return Success;
}

class RegValueImpl final : public RegValue {
 public:
  explicit RegValueImpl(NodePtr node) : node_(std::move(node)) {}

  Error GetValue(RegValueData& data) const override {
    const auto lock = node_.Lock();
    const std::unique_ptr<ItemProps> props = node_->GetProps();
    if (!props) return RegistryError(LINE_TAG, kRegFailedToReadValue);
    return Deserialize({props->Get(ATTR_TYPE), props->GetData()}, data);
  }

  Error SetValue(const RegValueData& data) override {
    const auto lock = node_.Lock();
    const std::unique_ptr<ItemProps> props = node_->GetProps();
    if (!props) return RegistryError(LINE_TAG, kRegFailedToReadValue);
    Store(*props, Serialize(data));
    return Success;
  }

  Error GetName(String& name) const override {
    name = node_->name();
    return Success;
  }

 private:
  const NodeHold node_;
};

class RegKeyImpl final : public RegKey {
 public:
  explicit RegKeyImpl(NodePtr node) : node_(std::move(node)) {}

  Error GetName(String& name) const override {
    name = node_->name();
    return Success;
  }

  std::unique_ptr<ValueIterator> GetValues() const override;
  std::unique_ptr<KeyIterator> GetSubkeys() const override;

  Error CreateValue(StringView name, std::unique_ptr<RegValue>& value) override {
    return HandOut<RegValueImpl>(node_, value, [&](NodePtr& node) {
      bool existed = false;
      Error error = node_->CreateChild(Sort::VALUE, name, node, existed);
      // Only elements hold values, and every element has properties.
      if (!error && !existed) Store(*node->GetProps(), {String(TYPE_STRING), {}});
      return error;
    });
  }

  Error OpenValue(StringView name, std::unique_ptr<RegValue>& value) const override {
    const LineTag tag = LINE_TAG;
    return HandOut<RegValueImpl>(node_, value, [&](NodePtr& node) {
      const auto entry = FindItr(Sort::VALUE, name);
      return entry ? entry->GetNode(node) : ErrorRegistryTextAndValue(tag, kRegValueNotFound, name);
    });
  }

  Error DeleteValue(StringView name) override {
    const auto lock = node_.Lock();
    const auto entry = FindItr(Sort::VALUE, name);
    return entry ? entry->Delete() : ErrorRegistryTextAndValue(LINE_TAG, kRegValueNotFound, name);
  }

  Error CreateSubkey(StringView path, std::unique_ptr<RegKey>& key,
                     const reg_access_internals*) override {
    return HandOut<RegKeyImpl>(node_, key, [&](NodePtr& node) { return CreatePath(path, node); });
  }

  Error OpenSubkey(StringView path, std::unique_ptr<RegKey>& key) const override {
    const LineTag tag = LINE_TAG;
    return HandOut<RegKeyImpl>(node_, key, [&](NodePtr& node) {
      const auto entry = FindItr(Sort::KEY, path);
      return entry ? entry->GetNode(node) : ErrorRegistryTextAndKey(tag, path);
    });
  }

  Error DeleteSubkey(StringView path) override {
    const auto lock = node_.Lock();
    const auto entry = FindItr(Sort::KEY, path);
    return entry ? entry->Delete() : ErrorRegistryTextAndKey(LINE_TAG, path);
  }

  Error DeleteSubkeyForced(StringView path, uint32_t) override { return DeleteSubkey(path); }

 private:
  // An iterator on the entry at `path`, or null. Values are never looked up through a path.
  std::unique_ptr<Node::Iterator> FindItr(Sort sort, StringView path) const {
    NodePtr key = node_.get();
    while (true) {
      const auto [name, rest] = SplitPath(path);
      SAFE_ASSERT(!name.empty());
      if (sort == Sort::VALUE && !rest.empty()) return nullptr;
      std::unique_ptr<Node::Iterator> entry = key->Find(sort, name);
      if (!entry || rest.empty()) return entry;
      if (entry->GetNode(key)) return nullptr;
      path = rest;
    }
  }

  Error CreatePath(StringView path, NodePtr& key) {
    key = node_.get();
    do {
      const auto [name, rest] = SplitPath(path);
      const NodePtr parent = std::move(key);
      bool existed = false;
      if (Error error = parent->CreateChild(Sort::KEY, name, key, existed)) return error;
      path = rest;
    } while (!path.empty());
    return Success;
  }

  const NodeHold node_;
};

// What the two kinds of iterator share.
template <typename Interface>
class IteratorImpl : public Interface {
 public:
  IteratorImpl(NodePtr key, std::unique_ptr<Node::Iterator> entries)
      : key_(std::move(key)), entries_(std::move(entries)) {}

  void Next() final {
    const auto lock = key_.Lock();
    entries_->Next();
  }

  bool Valid() const final {
    const auto lock = key_.Lock();
    return entries_->Valid();
  }

 protected:
  template <typename Impl>
  std::unique_ptr<Impl> Current() const {
    const auto lock = key_.Lock();
    NodePtr node;
    return entries_->GetNode(node) ? nullptr : std::make_unique<Impl>(std::move(node));
  }

 private:
  const NodeHold key_;  // Outlasts the hold that `entries_` has on the same node.
  const std::unique_ptr<Node::Iterator> entries_;
};

class KeyIteratorImpl final : public IteratorImpl<RegKey::KeyIterator> {
 public:
  using IteratorImpl::IteratorImpl;
  std::unique_ptr<RegKey> GetKey() const override { return Current<RegKeyImpl>(); }
};

class ValueIteratorImpl final : public IteratorImpl<RegKey::ValueIterator> {
 public:
  using IteratorImpl::IteratorImpl;
  std::unique_ptr<RegValue> GetValue() const override { return Current<RegValueImpl>(); }
};

template <typename Impl>
std::unique_ptr<Impl> Iterate(const NodeHold& key, Sort sort) {
  const auto lock = key.Lock();
  std::unique_ptr<Node::Iterator> entries = key->GetIterator(sort);
  return entries ? std::make_unique<Impl>(key.get(), std::move(entries)) : nullptr;
}

std::unique_ptr<RegKey::ValueIterator> RegKeyImpl::GetValues() const {
  return Iterate<ValueIteratorImpl>(node_, Sort::VALUE);
}

std::unique_ptr<RegKey::KeyIterator> RegKeyImpl::GetSubkeys() const {
  return Iterate<KeyIteratorImpl>(node_, Sort::KEY);
}

}  // namespace

std::unique_ptr<RegKey> CreateRootKey(std::unique_ptr<Item> root) {
  return std::make_unique<RegKeyImpl>(std::make_shared<Node>(u"root", nullptr, std::move(root)));
}

}  // namespace Common::Registry
