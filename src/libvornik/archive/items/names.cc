#include "libvornik/archive/items/names.h"

#include "libvornik/archive/items/logging.h"
#include "libvornik/archive/record.h"
#include "libvornik/maps/path_order.h"

bool ar_name_can_be_looked_up(archive* ar, ar_name name) {
  if (name.size() > AR_MAX_NAME_LENGTH) {
    ar_item_log(KIV_LOG_ERROR, ar, "Item name len %zu > %zu: '%.*s'", name.size(),
                AR_MAX_NAME_LENGTH, AR_NAME(name));
    return false;
  }
  if (!archive_get_plain_sort(ar) && ar_ends_in_lone_backslash(name)) {
    ar_item_log(KIV_LOG_ERROR, ar, "Item name can't end with a lone '\\': '%.*s'", AR_NAME(name));
    return false;
  }
  return true;
}

bool archive_item_name_is_valid(archive* ar, ar_name name) {
  if (name.empty()) {
    ar_item_log(KIV_LOG_ERROR, ar, "Item name can't be empty");
    return false;
  }
  if (!ar_name_can_be_looked_up(ar, name)) return false;
  if (archive_get_plain_sort(ar)) return true;
  if (name.ends_with('/')) {
    ar_item_log(KIV_LOG_ERROR, ar, "Item name can't end with '/': '%.*s'", AR_NAME(name));
    return false;
  }
  if (name.find("//") != ar_name::npos) {
    ar_item_log(KIV_LOG_ERROR, ar, "Item name can't contain two or more sequential '/': '%.*s'",
                AR_NAME(name));
    return false;
  }
  return true;
}

std::string ar_name_without_escapes(ar_name name) {
  std::string bare(name);
  std::erase(bare, '\\');
  return bare;
}

ar_name_lock::ar_name_lock(archive* ar, ar_name name) {
  if (name.find('\\') == ar_name::npos) {
    first_.emplace(ar->locks->names, name);
  } else {
    first_.emplace(ar->locks->names, ar_name_without_escapes(name));
  }
}

ar_name_lock::ar_name_lock(archive* ar, ar_name one, ar_name other) {
  std::string lower = ar_name_without_escapes(one);
  std::string higher = ar_name_without_escapes(other);
  if (ar_paths_cmp_fast(lower, higher) > 0) lower.swap(higher);
  first_.emplace(ar->locks->names, lower);
  if (higher != lower) second_.emplace(ar->locks->names, higher);
}
