#include "trelvik/config/registry/merge.h"

#include <map>

#include "trelvik/core/text/letter_case.h"

namespace Common::Registry {
namespace {

bool SameValue(const XmlTag& first, const XmlTag& second) {
  return GetRegValueTypeNameFromXmlTag(first) == GetRegValueTypeNameFromXmlTag(second) &&
         first.Text.front() == second.Text.front();
}

// The element that the merged entry is taken from; null when the entry is left out.
const XmlTag* SelectMergeTag(const XmlRegistryMergeItem& entry) {
  const auto [original, changed, on_disk] = entry;
  if (original == nullptr) return changed != nullptr ? changed : on_disk;
  if (changed == nullptr || on_disk == nullptr) return nullptr;
  return SameValue(*original, *changed) ? on_disk : changed;
}

// The children of `key` that are `element`s and stay, by the names that they will have.
std::map<String, XmlRegistryMergeItem> SelectEntries(const XmlRegistryMergeItem& key,
                                                     std::string_view element) {
  std::map<String, XmlRegistryMergeItem> found;  // names match in any letter case
  for (const auto document : {&XmlRegistryMergeItem::OriginalData, &XmlRegistryMergeItem::NewData,
                              &XmlRegistryMergeItem::OnDiskData}) {
    if (key.*document == nullptr) continue;
    for (const auto& child : (key.*document)->Children) {
      if (child->Name != element || !child->Attributes.contains(ATTR_NAME)) continue;
      found[UpperCased(child->getString(ATTR_NAME))].*document = child.get();
    }
  }
  std::map<String, XmlRegistryMergeItem> selected;
  for (const auto& [any_case, entry] : found) {
    if (const XmlTag* source = SelectMergeTag(entry)) {
      selected[source->getString(ATTR_NAME)] = entry;
    }
  }
  return selected;
}

}  // namespace

void MergeXmlRegistryDataRecursive(const XmlRegistryMergeItem& key, XmlTag& merged) {
  for (const auto& [name, entry] : SelectEntries(key, TAG_VALUE)) {
    const XmlTag* source = SelectMergeTag(entry);
    XmlTag& value = CreateRegValueXmlTag(merged, name);
    value.setString(ATTR_TYPE, GetRegValueTypeNameFromXmlTag(*source));
    value.Text.front() = source->Text.front();
  }
  for (const auto& [name, entry] : SelectEntries(key, TAG_KEY)) {
    MergeXmlRegistryDataRecursive(entry, CreateRegKeyXmlTag(merged, name));
  }
}

}  // namespace Common::Registry
