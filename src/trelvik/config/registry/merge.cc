#include "trelvik/config/registry/merge.h"

#include <map>

namespace Common::Registry {
namespace {

using MergeMap = std::map<String, XmlRegistryMergeItem>;

// The children of `key` that are `element`s. Of two with one name in a document, the later counts.
MergeMap InitializeMergeMap(const XmlRegistryMergeItem& key, std::string_view element) {
  MergeMap entries;
  for (const auto document : {&XmlRegistryMergeItem::OriginalData, &XmlRegistryMergeItem::NewData,
                              &XmlRegistryMergeItem::OnDiskData}) {
    if (key.*document == nullptr) continue;
    for (const auto& child : (key.*document)->Children) {
      if (child->Name != element || !child->Attributes.contains(ATTR_NAME)) continue;
      entries[child->getString(ATTR_NAME)].*document = child.get();
    }
  }
  return entries;
}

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

}  // namespace

void MergeXmlRegistryDataRecursive(const XmlRegistryMergeItem& key, XmlTag& merged) {
  for (const auto& [name, entry] : InitializeMergeMap(key, TAG_VALUE)) {
    const XmlTag* source = SelectMergeTag(entry);
    if (source == nullptr) continue;
    XmlTag& value = CreateRegValueXmlTag(merged, name);
    value.setString(ATTR_TYPE, GetRegValueTypeNameFromXmlTag(*source));
    value.Text.front() = source->Text.front();
  }
  for (const auto& [name, entry] : InitializeMergeMap(key, TAG_KEY)) {
    if (SelectMergeTag(entry) == nullptr) continue;
    MergeXmlRegistryDataRecursive(entry, CreateRegKeyXmlTag(merged, name));
  }
}

}  // namespace Common::Registry
