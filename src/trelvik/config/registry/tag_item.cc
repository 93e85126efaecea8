#include "trelvik/config/registry/tag_item.h"

#include <algorithm>
#include <numeric>
#include <optional>

#include "trelvik/config/registry/reg_errors.h"
#include "trelvik/core/text/letter_case.h"

namespace Common::Registry {
namespace {

size_t DepthOf(const XmlTag& element) {
  size_t depth = 0;
  for (const XmlTag* tag = &element; tag != nullptr; tag = tag->Parent) ++depth;
  return depth;
}

Sort SortOf(const XmlTag& element) { return element.Name == TAG_VALUE ? Sort::VALUE : Sort::KEY; }

}  // namespace

class TagItem::Iterator final : public ItemIterator {
 public:
  // Stands on the first entry from that serial on.
  Iterator(TagItem& owner, uint64_t serial) : owner_(owner) { MoveTo(serial); }

  bool Valid() const override { return entry_.has_value(); }
  void Next() override { MoveTo(entry_->Serial + 1); }
  String GetName() const override { return entry_->Name; }
  Sort GetSort() const override { return entry_->Kind; }

  Error Open(std::unique_ptr<Item>& item) const override {
    const std::optional<size_t> index = CurrentIndex();
    if (!index) return RegistryError(LINE_TAG, kRegDeletedEntry);
    item = std::make_unique<TagItem>(*owner_.element_.Children[*index], owner_.modified_);
    return Success;
  }

  Error Delete() override {
    const std::optional<size_t> index = CurrentIndex();
    if (!index) return RegistryError(LINE_TAG, kRegFailedToRemoveTag);
    owner_.index_.erase(owner_.IndexEntryOf(*index));
    detached_ = owner_.element_.removeTag(owner_.element_.Children[*index].get());
    owner_.serials_.erase(owner_.serials_.begin() + *index);
    owner_.modified_ = true;
    return Success;
  }

 private:
  struct Entry {
    uint64_t Serial;
    String Name;
    Sort Kind;
  };

  size_t FirstIndexFrom(uint64_t serial) const {
    const std::vector<uint64_t>& serials = owner_.serials_;
    return std::lower_bound(serials.begin(), serials.end(), serial) - serials.begin();
  }

  // None once the entry has been deleted.
  std::optional<size_t> CurrentIndex() const {
    const size_t index = FirstIndexFrom(entry_->Serial);
    if (index == owner_.serials_.size() || owner_.serials_[index] != entry_->Serial) return {};
    return index;
  }

  void MoveTo(uint64_t serial) {
    entry_.reset();
    const size_t index = FirstIndexFrom(serial);
    if (index == owner_.serials_.size()) return;
    const XmlTag& child = *owner_.element_.Children[index];
    entry_ = Entry{owner_.serials_[index], child.getString(ATTR_NAME), SortOf(child)};
  }

  TagItem& owner_;
  std::optional<Entry> entry_;
  std::unique_ptr<XmlTag> detached_;  // Items below it may still point into it.
};

class TagItem::Props final : public ItemProps {
 public:
  explicit Props(TagItem& owner) : owner_(owner) {}

  String Get(std::string_view attribute) const override {
    return owner_.element_.getString(attribute);
  }

  void Set(std::string_view attribute, String value) override {
    owner_.element_.setString(attribute, std::move(value));
    owner_.modified_ = true;
  }

  String GetData() const override { return owner_.element_.Text.front(); }

  void SetData(String data) override {
    owner_.element_.Text.front() = std::move(data);
    owner_.modified_ = true;
  }

 private:
  TagItem& owner_;
};

TagItem::TagItem(XmlTag& element, bool& modified)
    : element_(element),
      modified_(modified),
      serials_(element.Children.size()),
      next_serial_(element.Children.size()) {
  std::iota(serials_.begin(), serials_.end(), uint64_t{0});
}

std::unique_ptr<ItemIterator> TagItem::GetIterator() {
  return std::make_unique<Iterator>(*this, 0);
}

std::unique_ptr<ItemIterator> TagItem::Find(Sort sort, StringView name) {
  if (index_.empty()) {
    for (size_t child = 0; child < serials_.size(); ++child) index_.insert(IndexEntryOf(child));
  }
  const String wanted = UpperCased(String(name));
  const auto found = index_.lower_bound({sort, wanted, 0});
  if (found == index_.end()) return nullptr;
  const auto& [found_sort, found_name, serial] = *found;
  if (found_sort != sort || found_name != wanted) return nullptr;
  return std::make_unique<Iterator>(*this, serial);
}

TagItem::IndexEntry TagItem::IndexEntryOf(size_t child) const {
  const XmlTag& element = *element_.Children[child];
  return {SortOf(element), UpperCased(element.getString(ATTR_NAME)), serials_[child]};
}

std::unique_ptr<ItemProps> TagItem::GetProps() { return std::make_unique<Props>(*this); }

Error TagItem::CreateSubitem(Sort sort, StringView name, std::unique_ptr<Item>& item) {
  if (DepthOf(element_) >= xml_parser::kMaxDepth) return RegistryError(LINE_TAG, kRegNotSupported);
  XmlTag& child = sort == Sort::VALUE ? CreateRegValueXmlTag(element_, name)
                                      : CreateRegKeyXmlTag(element_, name);
  serials_.push_back(next_serial_++);
  if (!index_.empty()) index_.insert(IndexEntryOf(serials_.size() - 1));
  modified_ = true;
  item = std::make_unique<TagItem>(child, modified_);
  return Success;
}

}  // namespace Common::Registry
