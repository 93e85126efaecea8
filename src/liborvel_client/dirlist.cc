#include "liborvel_client/dirlist.h"

#include <functional>
#include <utility>

#include "libkiv_io/bug.h"
#include "libkiv_io/error.h"
#include "liborvel_client/client.h"
#include "liborvel_client/v1/listing.h"

namespace {

// Has `fetch` fill the record, and steps to its first entry.
int start(orvel_client* client, orvel_dirlist* list, const std::function<int(v1_entries&)>& fetch) {
  *list = {.client = client};
  if (const int error = orvel_client_wait_connected(client)) return error;
  if (const int error = fetch(list->entries_left)) return error;
  return orvel_dirlist_next(list);
}

int refuse(orvel_client* client, orvel_dirlist* list, int error) {
  *list = {.client = client};
  return error;
}

}  // namespace

int orvel_dirlist_start(orvel_client* client, const std::string& path, uint32_t flags,
                        orvel_dirlist* list) {
  if (!path.starts_with('/')) return refuse(client, list, -KIV_ERR_INVALID_PARAMS);
  if (orvel_client_is_jwt(client)) return orvel_dirlist_ll_start(client, path, flags, list);
  if (orvel_client_is_web(client)) return orvel_dirlist_web_start(client, path, flags, list);
  if (path == "/") return orvel_dirlist_1stlevel_start(client, flags, list);
  return orvel_dirlist_2ndlevel_start(client, path, flags, list);
}

int orvel_dirlist_next(orvel_dirlist* list) {
  const int left = static_cast<int>(list->entries_left.size());
  list->name.clear();
  if (left == 0) return 0;
  orvel_dirlist_entry& next = list->entries_left.front();
  list->name = std::move(next.name);
  list->info = next.info;
  list->entries_left.pop_front();
  return left;
}

void orvel_dirlist_release(orvel_dirlist* list) { *list = {.client = list->client}; }

int orvel_dirlist_ll_start(orvel_client* client, const std::string& prefix, uint32_t /*flags*/,
                           orvel_dirlist* list) {
  return start(client, list,
               [&](v1_entries& entries) { return orvel_v1_list_raw(*client, prefix, entries); });
}

int orvel_dirlist_1stlevel_start(orvel_client* client, uint32_t /*flags*/, orvel_dirlist* list) {
  KIV_ASSERT(!orvel_client_is_web(client));
  return start(client, list,
               [&](v1_entries& entries) { return orvel_v1_list_directories(*client, entries); });
}

int orvel_dirlist_2ndlevel_start(orvel_client* client, const std::string& dir, uint32_t /*flags*/,
                                 orvel_dirlist* list) {
  KIV_ASSERT(!orvel_client_is_web(client));
  const std::string name = dir.substr(dir.starts_with('/') ? 1 : 0);
  return start(client, list,
               [&](v1_entries& entries) { return orvel_v1_list_files(*client, name, entries); });
}

int orvel_dirlist_web_start(orvel_client* client, const std::string& path, uint32_t /*flags*/,
                            orvel_dirlist* list) {
  if (!path.starts_with('/')) return refuse(client, list, -KIV_ERR_INVALID);
  const std::string below_root = path.substr(1);
  return start(client, list, [&](v1_entries& entries) {
    return orvel_v1_list_web(*client, below_root, entries);
  });
}
