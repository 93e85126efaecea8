// The orders of item names. Stored maps rest on them, so none may ever change.
//
// In a path a backslash escapes the character after it: `a\/b` is one component, and `a\b` is the
// same name as `ab`. Nothing here needs the event loop, and any bytes are allowed.
#pragma once

#include <cstddef>
#include <cstdint>

#include "libvornik/item_info.h"

// Path order: the entries of a folder come before everything in its subfolders. Within a component
// the first differing code point decides, by its upper case and then by itself. A byte that is no
// UTF-8 follows all code points, and a lone backslash at the end stands for itself.
int ar_paths_cmp(ar_name a, ar_name b);
// Plain order: unsigned bytes.
inline int ar_memcmp_cmp(ar_name a, ar_name b) { return a.compare(b); }
// Any order that is cheap: by length, then by bytes.
inline int ar_paths_cmp_fast(ar_name a, ar_name b) {
  if (a.size() != b.size()) return a.size() < b.size() ? -1 : 1;
  return a.compare(b);
}

// The number of backslashes directly before `position`.
size_t count_escape_symbols(ar_name name, size_t position);
// Such a name has no place in a map with path order.
inline bool ar_ends_in_lone_backslash(ar_name name) {
  return count_escape_symbols(name, name.size()) % 2 != 0;
}

inline constexpr size_t AR_NO_SEPARATOR = ar_name::npos;
// The first '/' from `start` on that is not escaped.
size_t ar_find_path_separator(ar_name name, size_t start);
// Whether `name` begins with the bytes of `dir` and, if `direct_only`, has no separator after them.
bool ar_paths_child(ar_name dir, ar_name name, bool direct_only);
