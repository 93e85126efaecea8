// Names as callers give them: which can be used, and their locks.
#pragma once

#include <optional>
#include <string>

#include "libvornik/archive/state/named_locks.h"
#include "libvornik/item.h"

// Whether the archive's order has a place for the name, and it is not too long; if not, that is
// logged. Less is asked of a name that is only looked for than of one that is stored.
bool ar_name_can_be_looked_up(archive* ar, ar_name name);

// What all spellings of a name that path order holds equal have in common.
std::string ar_name_without_escapes(ar_name name);

// The locks of one name or two, and of their other spellings.
class ar_name_lock {
 public:
  ar_name_lock(archive* ar, ar_name name);
  ar_name_lock(archive* ar, ar_name one, ar_name other);

 private:
  std::optional<ar_lock> first_;
  std::optional<ar_lock> second_;
};
