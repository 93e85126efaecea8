#pragma once

#include <cstdint>
#include <set>
#include <tuple>
#include <vector>

#include "trelvik/config/registry/file_format.h"
#include "trelvik/config/registry/item.h"

namespace Common::Registry {

// An element of a loaded registry file as an item. Its "value" children are values, and all others
// subkeys. While it lives, only this item may add or remove children of the element.
class TagItem final : public Item {
 public:
  // Every change, here or further down, sets `modified`.
  TagItem(XmlTag& element, bool& modified);

  std::unique_ptr<ItemIterator> GetIterator() override;
  std::unique_ptr<ItemIterator> Find(Sort sort, StringView name) override;
  std::unique_ptr<ItemProps> GetProps() override;

  // kRegNotSupported where the entry would lie too deep for its file to be saved.
  Error CreateSubitem(Sort sort, StringView name, std::unique_ptr<Item>& item) override;

 private:
  class Iterator;
  class Props;
  using IndexEntry = std::tuple<Sort, String, uint64_t>;  // the name in upper case, and the serial

  IndexEntry IndexEntryOf(size_t child) const;

  XmlTag& element_;
  bool& modified_;

  // A rising number for each child. Iterators remember that: an index would shift with a deletion,
  // and an address could come back.
  std::vector<uint64_t> serials_;
  uint64_t next_serial_;
  std::set<IndexEntry> index_;  // of all children, once a name has been looked for
};

}  // namespace Common::Registry
