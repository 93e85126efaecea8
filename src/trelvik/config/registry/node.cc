#include "trelvik/config/registry/node.h"

#include "trelvik/config/registry/reg_errors.h"

namespace Common::Registry {

Node::Node(String name, NodePtr parent, std::unique_ptr<Item> item)
    : name_(std::move(name)),
      parent_(std::move(parent)),
      mutex_(parent_ ? parent_->mutex_ : std::make_shared<Mutex>()),
      item_(std::move(item)) {}

std::unique_ptr<Node::Iterator> Node::GetIterator(Sort sort) {
  if (!item_) return nullptr;
  return std::make_unique<Iterator>(shared_from_this(), sort, item_->GetIterator());
}

std::unique_ptr<ItemProps> Node::GetProps() const { return item_ ? item_->GetProps() : nullptr; }

std::unique_ptr<Node::Iterator> Node::Find(Sort sort, StringView name) {
  std::unique_ptr<ItemIterator> found = item_ ? item_->Find(sort, name) : nullptr;
  if (!found) return nullptr;
  return std::make_unique<Iterator>(shared_from_this(), sort, std::move(found));
}

Error Node::CreateChild(Sort sort, StringView name, NodePtr& child, bool& existed) {
  if (!item_) return RegistryError(LINE_TAG, kRegAccessToDeletedItem);
  const std::unique_ptr<Iterator> entry = Find(sort, name);
  existed = entry != nullptr;
  if (existed) return entry->GetNode(child);

  std::unique_ptr<Item> item;
  if (Error error = item_->CreateSubitem(sort, name, item)) return error;
  // A file that another process has removed may still be open here. Its node stays the only one.
  const EntryId id(sort, name);
  child = GetChild(id);
  if (!child) child = SetChild(id, std::move(item));
  return Success;
}

NodePtr Node::GetChild(const EntryId& id) const {
  const auto found = children_.find(id);
  return found != children_.end() ? found->second.lock() : nullptr;
}

NodePtr Node::SetChild(const EntryId& id, std::unique_ptr<Item> item) {
  auto child = std::make_shared<Node>(id.second, shared_from_this(), std::move(item));
  children_[id] = child;
  return child;
}

void Node::DeleteItemsRecursive() {
  for (const auto& [id, held] : std::exchange(children_, {})) {
    if (const NodePtr child = held.lock()) child->DeleteItemsRecursive();
  }
  item_->MarkDeleted();
  item_.reset();
}

Node::Iterator::Iterator(NodePtr parent, Sort sort, std::unique_ptr<ItemIterator> entries)
    : parent_(std::move(parent)), sort_(sort), entries_(std::move(entries)) {
  SkipOtherSort();
}

void Node::Iterator::Next() {
  if (Valid()) entries_->Next();
  SkipOtherSort();
}

Error Node::Iterator::GetNode(NodePtr& child) const {
  if (Error error = CheckValid(LINE_TAG)) return error;
  child = parent_->GetChild(Id());
  if (child) return Success;
  std::unique_ptr<Item> item;
  if (Error error = entries_->Open(item)) return error;
  child = parent_->SetChild(Id(), std::move(item));
  return Success;
}

Error Node::Iterator::Delete() {
  if (Error error = CheckValid(LINE_TAG)) return error;
  if (Error error = entries_->Delete()) return error;
  if (const NodePtr child = parent_->GetChild(Id())) child->DeleteItemsRecursive();
  parent_->children_.erase(Id());
  return Success;
}

void Node::Iterator::SkipOtherSort() {
  while (Valid() && entries_->GetSort() != sort_) entries_->Next();
}

Error Node::Iterator::CheckValid(const LineTag& tag) const {
  if (Valid()) return Success;
  return RegistryError(tag, parent_->item_ ? kRegDeletedEntry : kRegAccessToDeletedItem);
}

NodeHold::~NodeHold() {
  const std::shared_ptr<Mutex> mutex = node_->mutex_;  // The whole tree may end here.
  const LockGuard lock(*mutex);
  node_.reset();
}

}  // namespace Common::Registry
