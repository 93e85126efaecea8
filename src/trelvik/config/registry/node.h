#pragma once

#include <map>
#include <memory>
#include <utility>

#include "trelvik/config/registry/item.h"
#include "trelvik/core/threads/lock_guard.h"
#include "trelvik/core/threads/mutex.h"

namespace Common::Registry {

class Node;
using NodePtr = std::shared_ptr<Node>;

// The cache between handles and items: one node for each item in use, shared by all who use it. A
// node owns its item, keeps its parent alive, and knows its living children, so that a deletion
// reaches every handle below it.
//
// The nodes of one tree share one mutex, because their items share documents. Everything but
// `name` needs it held, and so does letting go of a NodePtr; NodeHold sees to that.
class Node : public std::enable_shared_from_this<Node> {
 public:
  class Iterator;

  // `parent` is null for the root of a tree.
  Node(String name, NodePtr parent, std::unique_ptr<Item> item);

  const String& name() const { return name_; }

  // Both are null once the node is deleted.
  std::unique_ptr<Iterator> GetIterator(Sort sort);
  std::unique_ptr<ItemProps> GetProps() const;

  // An iterator on the first entry of that sort and name, whatever its case; null without one.
  std::unique_ptr<Iterator> Find(Sort sort, StringView name);

  // Finds the entry, or creates it.
  Error CreateChild(Sort sort, StringView name, NodePtr& child, bool& existed);

 private:
  friend class NodeHold;
  using EntryId = std::pair<Sort, String>;

  NodePtr GetChild(const EntryId& id) const;
  NodePtr SetChild(const EntryId& id, std::unique_ptr<Item> item);
  void DeleteItemsRecursive();

  const String name_;
  const NodePtr parent_;
  const std::shared_ptr<Mutex> mutex_;
  std::map<EntryId, std::weak_ptr<Node>> children_;
  std::unique_ptr<Item> item_;  // null once deleted; ends before the parent, which it borrows from
};

// A position among the entries of one sort of a key.
class Node::Iterator {
 public:
  // `entries` are the parent's; from where they stand, the first of that sort is taken.
  Iterator(NodePtr parent, Sort sort, std::unique_ptr<ItemIterator> entries);

  // False past the last entry, and once the key is deleted.
  bool Valid() const { return parent_->item_ && entries_->Valid(); }
  void Next();

  // Needs a valid iterator.
  String GetName() const { return entries_->GetName(); }

  // The node of the current entry, made if nobody holds one.
  Error GetNode(NodePtr& child) const;

  // Removes the current entry from storage and, if that agrees, marks its nodes deleted.
  Error Delete();

 private:
  void SkipOtherSort();
  Error CheckValid(const LineTag& tag) const;
  EntryId Id() const { return {sort_, GetName()}; }

  const NodePtr parent_;
  const Sort sort_;
  const std::unique_ptr<ItemIterator> entries_;
};

// A handle's hold on its node. It lets go under the tree's mutex, so that nobody loads a file again
// between the end of its last handle and its save.
class NodeHold : NonCopyable {
 public:
  explicit NodeHold(NodePtr node) : node_(std::move(node)) {}
  ~NodeHold();

  LockGuard<Mutex> Lock() const { return LockGuard(*node_->mutex_); }

  const NodePtr& get() const { return node_; }
  Node* operator->() const { return node_.get(); }

 private:
  NodePtr node_;
};

}  // namespace Common::Registry
