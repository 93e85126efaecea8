#pragma once

#include "trelvik/config/registry/file_format.h"

namespace Common::Registry {

// One key or value in the three documents of a save; null where a document does not have it.
struct XmlRegistryMergeItem {
  const XmlTag* OriginalData = nullptr;  // as this process loaded it
  const XmlTag* NewData = nullptr;       // as this process has changed it
  const XmlTag* OnDiskData = nullptr;    // as the file holds it now
};

// Fills `merged` with the values and then the subkeys of `key`, each ordered by name. What either
// side has added stays, and what either has deleted goes. A value changed here wins over the
// disk's. Only named "key" and "value" elements count, and of a value only its type and its data.
void MergeXmlRegistryDataRecursive(const XmlRegistryMergeItem& key, XmlTag& merged);

}  // namespace Common::Registry
