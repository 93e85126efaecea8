#include "libvornik/maps/notary_map.h"

#include <algorithm>
#include <cinttypes>
#include <mutex>
#include <utility>

#include "libkiv_io/bug.h"
#include "libkiv_io/random.h"
#include "libvornik/base/big_endian.h"
#include "libvornik/error.h"
#include "libvornik/trees/iterator.h"

namespace {

constexpr uint8_t MAX_DEGREE = 5;

using node_key = std::array<uint8_t, 8>;

node_key node_key_of(uint64_t id) {
  KIV_ASSERT(id != 0);
  node_key key;
  store_be64(key.data(), id);
  return key;
}

// The values are checked when they are read: their size depends on the map's degree.
bool check_notary_entry(lsm_kv key, lsm_kv /*value*/, uint32_t /*max_ext_len*/) {
  return key.len == sizeof(node_key);
}

int damaged(const lsm_notary_map& map, const char* what) {
  lsm_log(map, KIV_LOG_ERROR, "%s", what);
  return AR_ERR_CORRUPTED;
}

int report_write(lsm_notary_map& map, int result) {
  if (result < 0 && map.on_write_error) map.on_write_error(result);
  return result;
}

// A write that failed may have left the drafts half changed.
int refuse_after_failure(lsm_notary_map& map) { return report_write(map, map.error); }

int node_del(lsm_notary_map& map, uint64_t id) {
  return report_write(map, lsm_del(map, lsm_kv(node_key_of(id))));
}

bool is_last_slot(const lsm_notary_map& map, uint64_t id) {
  return map.slot_of(id) == map.width() - 1;
}

// The newest leaf, if the item is in it.
lsm_notary_draft* draft_leaf_of(lsm_notary_map& map, uint64_t item_id) {
  return !map.drafts.empty() && map.drafts[0].id == map.node_of(item_id) ? &map.drafts[0] : nullptr;
}

void add_reference(lsm_notary_draft& draft) {
  ++draft.node.refs;
  draft.must_write = true;
}

void drop_drafts(lsm_notary_map& map) {
  map.drafts.clear();
  map.last_id = 0;
}

// Hands a level's hash to the level above, and writes its node.
int complete_level(lsm_notary_map& map, size_t level) {
  const lsm_notary_draft& draft = map.drafts[level];
  lsm_notary_draft& above = map.drafts[level + 1];
  above.node.slots[map.slot_of(draft.node.parent)] = notary_group_hash(draft.node.slots);
  above.must_rehash = true;
  return lsm_notary_node_add(&map, draft.id, draft.node);
}

// Drops the reference that keeps the newest leaf while it takes items. The nodes that lose their
// last reference are deleted; they keep their place among the drafts, unless the root is one.
int release_current_leaf(lsm_notary_map& map) {
  for (lsm_notary_draft& draft : map.drafts) {
    draft.must_write = true;
    if (--draft.node.refs != 0) return 0;
    if (const int result = node_del(map, draft.id)) return result;
    draft.must_write = draft.must_rehash = false;
  }
  drop_drafts(map);
  return 0;
}

lsm_notary_draft new_draft(const lsm_notary_map& map, uint64_t id, uint64_t parent) {
  return {.id = id, .node = {.parent = parent, .slots = std::vector<notary_hash>(map.width())}};
}

// Completes the full nodes on the way up, and stops at the first that lives and has a free slot.
// Gives its level, which is above the root if there is none; or an error.
int find_room(lsm_notary_map& map) {
  uint64_t newest_child = map.last_id;
  size_t level = 0;
  for (; level < map.drafts.size(); newest_child = map.drafts[level++].node.parent) {
    if (map.drafts[level].node.refs == 0) continue;
    if (!is_last_slot(map, newest_child)) break;
    if (level + 1 == map.drafts.size()) continue;
    if (const int result = complete_level(map, level)) return result;
  }
  return level;
}

int add_root(lsm_notary_map& map, uint64_t id) {
  map.drafts.push_back(new_draft(map, id, 0));
  lsm_log(map, KIV_LOG_TRACE, "new root: 0x%016" PRIx64, id);
  if (map.drafts.size() == 1) return 0;
  const size_t old_root = map.drafts.size() - 2;
  map.drafts[old_root].node.parent = id;
  add_reference(map.drafts.back());
  return complete_level(map, old_root);
}

// Replaces the newest leaf, which is full or missing, by an empty one.
int start_leaf(lsm_notary_map& map) {
  if (map.drafts.size() == NOTARY_MAX_LEVELS) return lsm_notary_too_deep(&map);
  if (const int result = release_current_leaf(map)) return result;
  uint64_t next_id = map.last_id != 0 ? map.last_id + 1 : map.first_id;

  const int top = find_room(map);
  if (top < 0) return top;
  if (static_cast<size_t>(top) == map.drafts.size()) {
    if (const int result = add_root(map, next_id)) return result;
    next_id += map.width();
  }
  for (int level = top; level > 0; --level, next_id += map.width()) {
    lsm_notary_draft& parent = map.drafts[level];
    lsm_notary_draft& child = map.drafts[level - 1];
    child = new_draft(map, next_id, parent.id + map.slot_of(child.node.parent + 1));
    add_reference(parent);
  }
  add_reference(map.drafts[0]);
  return 0;
}

// Random slots make each state of the tree a root hash of its own, and tell a proof's reader
// nothing about how many items there are.
void fill_slots_after(lsm_notary_draft& draft, uint64_t slot) {
  const std::span unused = std::span(draft.node.slots).subspan(slot + 1);
  if (!unused.empty()) KIV_ASSERT(kiv_get_urandom(unused.data(), unused.size_bytes()) == KIV_OK);
}

int write_root(lsm_notary_map& map, uint8_t status, std::span<const uint8_t> transaction) {
  lsm_notary_node node = map.drafts.back().node;
  map.root_hash = notary_group_hash(node.slots);
  node.root = {.first_id = map.first_id,
               .last_id = map.last_id,
               .hash = map.root_hash,
               .status = status,
               .transaction = {transaction.begin(), transaction.end()}};
  return lsm_notary_node_add(&map, map.drafts.back().id, node);
}

int write_level(lsm_notary_map& map, size_t level) {
  const lsm_notary_draft& draft = map.drafts[level];
  if (level + 1 == map.drafts.size()) return write_root(map, 0, {});
  return draft.must_rehash ? complete_level(map, level)
                           : lsm_notary_node_add(&map, draft.id, draft.node);
}

// The mutex is held.
int flush(lsm_notary_map& map) {
  if (const int result = refuse_after_failure(map)) return result;
  uint64_t newest_child = map.last_id;
  for (size_t level = 0; level < map.drafts.size();
       newest_child = map.drafts[level++].node.parent) {
    lsm_notary_draft& draft = map.drafts[level];
    if (!draft.must_write && !draft.must_rehash) continue;
    if (draft.must_rehash) fill_slots_after(draft, map.slot_of(newest_child));
    if (const int result = write_level(map, level)) return result;
    draft.must_write = draft.must_rehash = false;
  }
  return 0;
}

// Takes a reference from the item's leaf, and from the parent of each node that this empties.
// Gives 1, 0 if a node is missing, or an error.
int release_path(lsm_notary_map& map, uint64_t item_id) {
  uint64_t id = map.node_of(item_id);
  for (size_t level = 0; id != 0; ++level) {
    if (level == NOTARY_MAX_LEVELS) return lsm_notary_too_deep(&map);
    if (!map.drafts.empty() && id >= map.first_id) {
      if (level >= map.drafts.size()) return lsm_notary_too_deep(&map);
      if (lsm_notary_draft& draft = map.drafts[level]; draft.id == id) {
        // One of its references is that of the open path.
        if (draft.node.refs < 2) return damaged(map, "a notary node has too few references");
        --draft.node.refs;
        draft.must_write = true;
        return 1;
      }
    }
    lsm_notary_node node;
    const int found = lsm_notary_node_read(&map, id, node);
    if (found == 0) {
      lsm_log(map, KIV_LOG_ERROR, "lsm_notary_item_del: cannot find node 0x%016" PRIx64, id);
    }
    if (found <= 0) return found;
    const int result = --node.refs != 0 ? lsm_notary_node_add(&map, id, node) : node_del(map, id);
    if (result < 0) return result;
    id = node.refs != 0 ? 0 : map.node_of(node.parent);
  }
  return 1;
}

int read_open_path(lsm_notary_map& map, uint64_t last_id, std::vector<lsm_notary_draft>& path) {
  for (uint64_t child = last_id; child != 0; child = path.back().node.parent) {
    if (path.size() == NOTARY_MAX_LEVELS) return lsm_notary_too_deep(&map);
    lsm_notary_draft& draft = path.emplace_back();
    draft.id = map.node_of(child);
    const int found = lsm_notary_node_read(&map, draft.id, draft.node);
    if (found < 0) return found;
    if (found == 0) {
      lsm_log(map, KIV_LOG_ERROR,
              "cannot load notary tree because node 0x%016" PRIx64 " is missing", draft.id);
      return AR_ERR_CORRUPTED;
    }
  }
  if (path.empty() || !path.back().node.root) return damaged(map, "open notary tree has no root");
  return 0;
}

int load_open_tree(lsm_notary_map& map, uint64_t last_id) {
  std::vector<lsm_notary_draft> path;
  if (const int result = read_open_path(map, last_id, path)) return result;
  const lsm_notary_root root = *std::exchange(path.back().node.root, std::nullopt);
  if (root.last_id != last_id) {
    lsm_log(map, KIV_LOG_ERROR,
            "wrong last item id stored in root node: 0x%016" PRIx64 ", expected 0x%016" PRIx64,
            root.last_id, last_id);
    return AR_ERR_CORRUPTED;
  }
  for (const lsm_notary_draft& draft : path) {
    if (draft.id < root.first_id || draft.id > last_id) {
      return damaged(map, "open notary tree has a node of another");
    }
  }
  map.first_id = root.first_id;
  map.last_id = last_id;
  map.root_hash = root.hash;
  map.drafts = std::move(path);
  return 0;
}

}  // namespace

int lsm_notary_node_parse(const lsm_notary_map* map, lsm_kv value, lsm_notary_node& node) {
  const std::string fault = notary_node_decode(value.bytes(), map->width(), node);
  return fault.empty() ? 1 : damaged(*map, fault.c_str());
}

int lsm_notary_node_read(lsm_notary_map* map, uint64_t id, lsm_notary_node& node) {
  if (id == 0) return 0;
  lsm_iter iter(*map);
  const int found = lsm_lookup_eq(iter, lsm_kv(node_key_of(id)));
  return found > 0 ? lsm_notary_node_parse(map, iter.value, node) : found;
}

int lsm_notary_node_add(lsm_notary_map* map, uint64_t id, const lsm_notary_node& node) {
  lsm_log(*map, KIV_LOG_TRACE,
          "lsm_notary_node_add: id=0x%016" PRIx64 ", parent=0x%016" PRIx64 ", refs=%u", id,
          node.parent, node.refs);
  return report_write(*map,
                      lsm_add(*map, lsm_kv(node_key_of(id)), lsm_kv(notary_node_encode(node))));
}

int lsm_notary_too_deep(const lsm_notary_map* map) {
  return damaged(*map, "notary tree depth exceeded limit");
}

std::unique_ptr<lsm_notary_map> lsm_notary_map_create(ar_io* io, lsm_params params,
                                                      std::function<void(int)> on_write_error) {
  params.key_len = params.val_len = 0;
  params.cmp = nullptr;
  params.check = check_notary_entry;
  auto map = std::make_unique<lsm_notary_map>(io, params);
  map->on_write_error = std::move(on_write_error);
  return map;
}

lsm_notary_state lsm_notary_map_state_save(const lsm_notary_map* map) {
  for (const lsm_notary_draft& draft : map->drafts) {
    KIV_ASSERT(!draft.must_write && !draft.must_rehash);
  }
  return {.degree = map->degree,
          .hash_alg = AR_NOTARY_HASH_SHA256,
          .completed = map->drafts.empty(),
          .id = map->drafts.empty() ? map->first_id - 1 : map->last_id};
}

int lsm_notary_map_state_load(lsm_notary_map* map, const lsm_notary_state& state) {
  if (state.degree > MAX_DEGREE) {
    lsm_log(*map, KIV_LOG_ERROR, "unsupported notary tree degree: %u", state.degree);
    return AR_ERR_CORRUPTED;
  }
  if (state.hash_alg != AR_NOTARY_HASH_SHA256) {
    lsm_log(*map, KIV_LOG_ERROR, "unsupported notary hash algorithm: %u", state.hash_alg);
    return AR_ERR_CORRUPTED;
  }
  map->degree = state.degree;
  drop_drafts(*map);
  if ((state.completed & 1) == 0) return load_open_tree(*map, state.id);
  if (state.id >= NOTARY_MAX_ID || !is_last_slot(*map, state.id)) {
    return damaged(*map, "invalid first id of the notary tree");
  }
  map->first_id = state.id + 1;
  return 0;
}

int lsm_notary_item_add(lsm_notary_map* map, std::span<const uint8_t> hash, uint64_t* item_id) {
  KIV_ASSERT(hash.size() == NOTARY_HASH_SIZE);
  const std::lock_guard guard(map->mutex);
  if (const int result = refuse_after_failure(*map)) return result;
  if (map->last_id != 0 && !is_last_slot(*map, map->last_id)) {
    ++map->last_id;
  } else {
    if (const int result = start_leaf(*map)) return result;
    map->last_id = map->drafts[0].id;
  }
  lsm_notary_draft& leaf = map->drafts[0];
  std::copy(hash.begin(), hash.end(), leaf.node.slots[map->slot_of(map->last_id)].begin());
  add_reference(leaf);
  leaf.must_rehash = true;
  *item_id = map->last_id;
  lsm_log(*map, KIV_LOG_TRACE, "lsm_notary_item_add: item_id=0x%016" PRIx64, *item_id);
  return 0;
}

int lsm_notary_item_add_ref(lsm_notary_map* map, uint64_t item_id) {
  const std::lock_guard guard(map->mutex);
  if (const int result = refuse_after_failure(*map)) return result;
  if (lsm_notary_draft* leaf = draft_leaf_of(*map, item_id)) {
    add_reference(*leaf);
    return 0;
  }
  lsm_notary_node node;
  const int found = lsm_notary_node_read(map, map->node_of(item_id), node);
  if (found < 0) return found;
  if (found == 0) {
    lsm_log(*map, KIV_LOG_ERROR, "lsm_notary_item_add_ref: cannot find item 0x%016" PRIx64,
            item_id);
    return AR_ERR_INTERNAL;
  }
  ++node.refs;
  return lsm_notary_node_add(map, map->node_of(item_id), node);
}

int lsm_notary_item_del(lsm_notary_map* map, uint64_t item_id) {
  const std::lock_guard guard(map->mutex);
  if (const int result = refuse_after_failure(*map)) return result;
  if (const int result = release_path(*map, item_id); result <= 0) return result;
  const bool only_the_path_is_left =
      std::all_of(map->drafts.begin(), map->drafts.end(),
                  [](const lsm_notary_draft& draft) { return draft.node.refs == 1; });
  return only_the_path_is_left ? release_current_leaf(*map) : 0;
}

int lsm_notary_item_query(lsm_notary_map* map, uint64_t item_id, std::span<uint8_t> hash) {
  KIV_ASSERT(hash.size() == NOTARY_HASH_SIZE);
  lsm_notary_node stored;
  const lsm_notary_draft* leaf = draft_leaf_of(*map, item_id);
  if (leaf != nullptr && leaf->node.refs == 0) {
    lsm_log(*map, KIV_LOG_ERROR, "notary: cannot find item 0x%016" PRIx64, item_id);
    return AR_ERR_INTERNAL;
  }
  const int found = leaf != nullptr ? 1 : lsm_notary_node_read(map, map->node_of(item_id), stored);
  if (found < 0) return found;
  if (found == 0) {
    lsm_log(*map, KIV_LOG_DEBUG, "lsm_notary_item_query: cannot find item 0x%016" PRIx64, item_id);
    return AR_ERR_INTERNAL;
  }
  const notary_hash& slot = (leaf != nullptr ? leaf->node : stored).slots[map->slot_of(item_id)];
  std::copy(slot.begin(), slot.end(), hash.begin());
  return 0;
}

int lsm_notary_tree_flush(lsm_notary_map* map) {
  const std::lock_guard guard(map->mutex);
  return flush(*map);
}

int lsm_notary_tree_root(lsm_notary_map* map, std::span<uint8_t> hash) {
  KIV_ASSERT(hash.size() == NOTARY_HASH_SIZE);
  const std::lock_guard guard(map->mutex);
  if (const int result = flush(*map)) return result;
  if (lsm_notary_tree_empty(map)) {
    lsm_log(*map, KIV_LOG_ERROR, "cannot get hash of empty notary tree");
    return AR_ERR_NOT_FOUND;
  }
  std::copy(map->root_hash.begin(), map->root_hash.end(), hash.begin());
  return 0;
}

int lsm_notary_tree_complete(lsm_notary_map* map, uint8_t status,
                             std::span<const uint8_t> transaction) {
  const std::lock_guard guard(map->mutex);
  if (const int result = refuse_after_failure(*map)) return result;
  if (map->drafts.empty()) {
    lsm_log(*map, KIV_LOG_ERROR, "cannot complete empty notary tree");
    return AR_ERR_NOT_FOUND;
  }
  if (transaction.size() > LSM_MAX_KV_LEN - notary_root_size(map->width())) {
    lsm_log(*map, KIV_LOG_ERROR, "transaction data of %zu bytes is too long", transaction.size());
    return AR_ERR_INVALID_PARAMS;
  }
  if (const int result = release_current_leaf(*map)) return result;
  if (map->drafts.empty()) return damaged(*map, "open notary tree has no items");
  if (const int result = flush(*map)) return result;
  if (const int result = write_root(*map, status, transaction)) return result;
  map->first_id = map->node_of(map->last_id) + map->width();
  drop_drafts(*map);
  return 0;
}
