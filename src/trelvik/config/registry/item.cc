#include "trelvik/config/registry/item.h"

#include "trelvik/core/text/letter_case.h"

namespace Common::Registry {

std::unique_ptr<ItemIterator> Item::Find(Sort sort, StringView name) {
  const String wanted = UpperCased(String(name));
  for (std::unique_ptr<ItemIterator> entry = GetIterator(); entry->Valid(); entry->Next()) {
    if (entry->GetSort() == sort && UpperCased(entry->GetName()) == wanted) return entry;
  }
  return nullptr;
}

}  // namespace Common::Registry
