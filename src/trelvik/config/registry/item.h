#pragma once

#include <memory>
#include <string_view>

#include "trelvik/core/error.h"
#include "trelvik/core/non_copyable.h"
#include "trelvik/core/text/string.h"

// The storage half of the registry: a tree of items, which keys and values walk without knowing
// whether memory, a folder or an XML element stands behind them.
//
// Items take no locks. An item must outlive those made from it, and every use of its iterators and
// properties but their destruction.
namespace Common::Registry {

enum class Sort { KEY, VALUE };

class Item;

// The attributes and the data text of one item.
class ItemProps {
 public:
  virtual ~ItemProps() = default;
  // Empty for a missing attribute.
  virtual String Get(std::string_view attribute) const = 0;
  virtual void Set(std::string_view attribute, String value) = 0;
  virtual String GetData() const = 0;
  virtual void SetData(String data) = 0;
};

// A position among an item's entries. When the entry under it is deleted, it keeps that entry's
// name and sort, can no longer open it, and goes on with the one that followed.
class ItemIterator : NonCopyable {
 public:
  virtual ~ItemIterator() = default;
  virtual bool Valid() const = 0;

  // All these need a valid iterator.
  virtual void Next() = 0;
  virtual String GetName() const = 0;
  virtual Sort GetSort() const { return Sort::KEY; }
  virtual Error Open(std::unique_ptr<Item>& item) const = 0;

  // Removes the entry from storage. Items made from it stay intact for as long as this iterator.
  virtual Error Delete() = 0;
};

class Item : NonCopyable {
 public:
  virtual ~Item() = default;

  // Stands on the first entry.
  virtual std::unique_ptr<ItemIterator> GetIterator() = 0;

  // Stands on the first entry of that sort and name, whatever its case; null without one.
  virtual std::unique_ptr<ItemIterator> Find(Sort sort, StringView name);

  // Null when the item has neither attributes nor data.
  virtual std::unique_ptr<ItemProps> GetProps() { return nullptr; }

  // The entry that this item stands for is gone: nothing of it may be written any more.
  virtual void MarkDeleted() {}

  // Adds an entry, without looking whether there is one of that name.
  virtual Error CreateSubitem(Sort sort, StringView name, std::unique_ptr<Item>& item) = 0;
};

inline constexpr char16_t kKeySeparator = u'\\';

struct PathParts {
  StringView Head;
  StringView Rest;
};

// Splits at the first separator; without one, the whole path is the head.
constexpr PathParts SplitPath(StringView path, char16_t separator = kKeySeparator) {
  const size_t split = path.find(separator);
  if (split == path.npos) return {path, {}};
  return {path.substr(0, split), path.substr(split + 1)};
}

}  // namespace Common::Registry
