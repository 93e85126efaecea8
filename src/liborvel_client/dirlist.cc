#include "liborvel_client/dirlist.h"

#include <utility>

#include "libkiv_io/bug.h"
#include "liborvel_client/records/client_record.h"

namespace {

// Has the protocol fill the record, and steps to its first entry.
int start(orvel_client* client, orvel_listing_kind kind, const std::string& path, uint32_t flags,
          orvel_dirlist* list) {
  *list = {.client = client};
  if (const int error = orvel_client_wait_connected(client)) return error;
  if (const int error = client->protocol->list(kind, path, flags, *list)) return error;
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
  return start(client, orvel_listing_kind::kAny, path, flags, list);
}

int orvel_dirlist_next(orvel_dirlist* list) {
  std::deque<orvel_dirlist_entry>& entries = list->entries_left;
  list->name.clear();
  if (const int error = entries.empty() && list->next_page ? list->next_page(entries) : 0)
    return error;
  if (entries.empty()) return 0;
  const int left = list->next_page ? 1 : static_cast<int>(entries.size());
  list->name = std::move(entries.front().name);
  list->info = entries.front().info;
  entries.pop_front();
  return left;
}

void orvel_dirlist_release(orvel_dirlist* list) { *list = {.client = list->client}; }

int orvel_dirlist_ll_start(orvel_client* client, const std::string& prefix, uint32_t flags,
                           orvel_dirlist* list) {
  return start(client, orvel_listing_kind::kRaw, prefix, flags, list);
}

int orvel_dirlist_1stlevel_start(orvel_client* client, uint32_t flags, orvel_dirlist* list) {
  KIV_ASSERT(!orvel_client_is_web(client));
  return start(client, orvel_listing_kind::kFirstLevel, "/", flags, list);
}

int orvel_dirlist_2ndlevel_start(orvel_client* client, const std::string& dir, uint32_t flags,
                                 orvel_dirlist* list) {
  KIV_ASSERT(!orvel_client_is_web(client));
  return start(client, orvel_listing_kind::kSecondLevel, dir.starts_with('/') ? dir : "/" + dir,
               flags, list);
}

int orvel_dirlist_web_start(orvel_client* client, const std::string& path, uint32_t flags,
                            orvel_dirlist* list) {
  if (!path.starts_with('/')) return refuse(client, list, -KIV_ERR_INVALID);
  return start(client, orvel_listing_kind::kWeb, path, flags, list);
}
