#include "libvornik/maps/notary_proofs.h"

#include <cinttypes>
#include <cstdio>
#include <mutex>
#include <utility>
#include <vector>

#include "libkiv_io/bug.h"
#include "libvornik/base/big_endian.h"
#include "libvornik/base/hex.h"
#include "libvornik/error.h"
#include "libvornik/trees/iterator.h"

namespace {

constexpr size_t MAX_PROOF_ENTRIES = 64;

// No tree has so many ids: its hashes alone would take petabytes. A copy takes over the whole range
// that the source's root states, and only from the lower half of all ids, so whatever a source
// states, the destination has ids left for items of its own.
constexpr uint64_t MAX_TREE_IDS = uint64_t{1} << 48;
constexpr uint64_t COPIES_END = NOTARY_MAX_ID / 2;

// As `lsm_notary_node_read`, for the walk of `caller`, which needs the node. Gives 0 or an error.
int read_needed(lsm_notary_map& map, const char* caller, uint64_t id, lsm_notary_node& node) {
  const int found = lsm_notary_node_read(&map, id, node);
  if (found != 0) return found < 0 ? found : 0;
  lsm_log(map, KIV_LOG_ERROR, "%s: cannot find node 0x%016" PRIx64, caller, id);
  return AR_ERR_INTERNAL;
}

bool holds(const lsm_notary_root& root, uint64_t id) {
  return id >= root.first_id && id <= root.last_id;
}

int foreign_node(const lsm_notary_map& map, uint64_t id) {
  lsm_log(map, KIV_LOG_ERROR, "notary id 0x%016" PRIx64 " is not part of its root's tree", id);
  return AR_ERR_CORRUPTED;
}

int read_root(lsm_notary_map& map, uint64_t item_id, lsm_notary_node& node) {
  uint64_t child = item_id;
  for (size_t level = 0; child != 0; ++level, child = node.parent) {
    if (level == NOTARY_MAX_LEVELS) return lsm_notary_too_deep(&map);
    const int result = read_needed(map, "lsm_notary_cache_root_query", map.node_of(child), node);
    if (result < 0) return result;
  }
  if (!node.root) {
    lsm_log(map, KIV_LOG_ERROR, "root node is missing in completed tree");
    return AR_ERR_INTERNAL;
  }
  return holds(*node.root, item_id) ? 0 : foreign_node(map, item_id);
}

// The root of the completed tree that has the item. It lives as long as the map.
int lsm_notary_cache_root_query(lsm_notary_map& map, uint64_t item_id,
                                const lsm_notary_root*& root) {
  if (item_id >= map.first_id) {
    lsm_log(map, KIV_LOG_DEBUG, "cannot get notarization status for item from incomplete tree");
    return AR_ERR_NOT_FOUND;
  }
  if (item_id == 0) {
    lsm_log(map, KIV_LOG_ERROR, "cannot get tree root for zero item id");
    return AR_ERR_INVALID_PARAMS;
  }
  if (auto after = map.roots.upper_bound(item_id); after != map.roots.begin()) {
    root = &std::prev(after)->second;
    if (holds(*root, item_id)) return 0;
  }
  lsm_notary_node node;
  if (const int result = read_root(map, item_id, node)) return result;
  root = &map.roots.try_emplace(node.root->first_id, *node.root).first->second;
  return 0;
}

// Adds the hashes that lead from a slot to its node's hash: of its neighbour, of the pair beside
// the two, and so on.
void add_siblings(lsm_notary_proof& proof, std::span<const notary_hash> slots, size_t slot) {
  for (size_t size = 1; size < slots.size(); size *= 2) {
    const notary_hash hash = notary_group_hash(slots.subspan((slot ^ size) & ~(size - 1), size));
    proof.entries.emplace_back(hash.begin(), hash.end());
  }
}

int build_proof(lsm_notary_map& map, uint64_t item_id, lsm_notary_proof& proof) {
  lsm_notary_node node;
  uint64_t id = 0;
  for (uint64_t child = item_id; child != 0; child = node.parent) {
    id = map.node_of(child);
    if (const int result = read_needed(map, "lsm_notary_item_proof_query", id, node)) return result;
    lsm_log(map, KIV_LOG_TRACE + 1, "found node: 0x%016" PRIx64 " parent=0x%016" PRIx64, id,
            node.parent);
    const notary_hash& own = node.slots[map.slot_of(child)];
    if (proof.entries.empty()) proof.leaf_hash.assign(own.begin(), own.end());
    add_siblings(proof, node.slots, map.slot_of(child));
    if (proof.entries.size() > MAX_PROOF_ENTRIES) return lsm_notary_too_deep(&map);
  }
  if (!node.root) {
    lsm_log(map, KIV_LOG_ERROR,
            "lsm_notary_item_proof_query: cannot get proof for item 0x%016" PRIx64
            "(node 0x%016" PRIx64 ") from incomplete tree with root 0x%016" PRIx64,
            item_id, map.node_of(item_id), id);
    return AR_ERR_INTERNAL;
  }
  proof.root_hash.assign(node.root->hash.begin(), node.root->hash.end());
  proof.status = node.root->status;
  proof.transaction = std::move(node.root->transaction);
  return 0;
}

int refuse_copy(const lsm_notary_map& destination, const char* why) {
  lsm_log(destination, KIV_LOG_ERROR, "cannot copy notary items %s", why);
  return AR_ERR_INVALID_PARAMS;
}

int check_no_open_tree(const lsm_notary_map& destination) {
  if (destination.drafts.empty()) return 0;
  return refuse_copy(destination, "because destination tree not completed");
}

// The copy of one item, with the destination's mutex held.
class item_copy {
 public:
  explicit item_copy(lsm_notary_export& context)
      : context_(context), source_(*context.source), destination_(*context.destination) {}

  int run(uint64_t item_id, uint64_t& copy_id) {
    if (const int result = lsm_notary_cache_root_query(source_, item_id, root_)) {
      return source_failed(result);
    }
    if (const int result = reserve_ids()) return result;
    copy_id = item_id + shift_;
    // Nothing is written before all is read, so a damaged source leaves no half of a path.
    if (const int result = collect_path(item_id)) return result;
    for (const auto& [id, node] : path_) {
      if (const int result = lsm_notary_node_add(&destination_, id, node)) return result;
    }
    return 0;
  }

  lsm_notary_side failed = lsm_notary_side::destination;

 private:
  int source_failed(int result) {
    failed = lsm_notary_side::source;
    return result;
  }

  // Raising the first id makes the range that of a completed tree, here and in the saved state.
  int reserve_ids() {
    if (!context_.first_ids.contains(root_->first_id)) {
      if (const int result = check_no_open_tree(destination_)) return result;
      const uint64_t count = source_.node_of(root_->last_id) + source_.width() - root_->first_id;
      if (count > MAX_TREE_IDS || destination_.first_id > COPIES_END) {
        return source_failed(foreign_node(source_, root_->last_id));
      }
      context_.first_ids[root_->first_id] = destination_.first_id;
      destination_.first_id += count;
    }
    shift_ = context_.first_ids[root_->first_id] - root_->first_id;
    return 0;
  }

  // The nodes that the destination lacks, and the first that it has, each with one more reference.
  int collect_path(uint64_t child) {
    while (child != 0) {
      if (path_.size() == NOTARY_MAX_LEVELS) return source_failed(lsm_notary_too_deep(&source_));
      const uint64_t id = source_.node_of(child);
      if (!holds(*root_, id)) return source_failed(foreign_node(source_, id));
      lsm_notary_node& node = path_.emplace_back(id + shift_, lsm_notary_node{}).second;
      if (const int found = lsm_notary_node_read(&destination_, id + shift_, node)) {
        ++node.refs;
        return found < 0 ? found : 0;
      }
      if (const int result = read_source(id, node)) return source_failed(result);
      child = node.parent;
      node.refs = 1;
      if (node.parent != 0) node.parent += shift_;
      if (node.root) {
        node.root->first_id += shift_;
        node.root->last_id += shift_;
      }
    }
    return 0;
  }

  int read_source(uint64_t id, lsm_notary_node& node) {
    const int found = lsm_notary_node_read(&source_, id, node);
    if (found < 0) return found;
    if (found == 0) {
      lsm_log(source_, KIV_LOG_ERROR, "cannot find node 0x%08" PRIX64, id);
      return AR_ERR_NOT_FOUND;
    }
    const bool belongs = node.root ? node.root->first_id == root_->first_id : node.parent != 0;
    return belongs ? 0 : foreign_node(source_, id);
  }

  lsm_notary_export& context_;
  lsm_notary_map& source_;
  lsm_notary_map& destination_;
  const lsm_notary_root* root_ = nullptr;
  uint64_t shift_ = 0;  // Modulo 2^64: the copy's ids may be the smaller ones.
  std::vector<std::pair<uint64_t, lsm_notary_node>> path_;
};

void print_node(uint64_t id, const lsm_notary_node& node) {
  std::printf("\n{\"id\": %" PRIu64 ", \"parent\": %" PRIu64 ", \"refc\": %u, \"items\": [", id,
              node.parent, node.refs);
  const char* separator = "";
  for (const notary_hash& slot : node.slots) {
    std::printf("%s\"%s\"", std::exchange(separator, ","), hex_encode(slot).c_str());
  }
  std::printf("]");
  if (const auto& root = node.root) {
    std::printf(",\"root\": {\"status\": %u, \"first_id\": %" PRIu64 ", \"last_id\": %" PRIu64
                ", \"hash\": \"%s\",\"info\": \"%s\"}",
                root->status, root->first_id, root->last_id, hex_encode(root->hash).c_str(),
                hex_encode(root->transaction).c_str());
  }
  std::printf("}");
}

int print_nodes(lsm_notary_map& map) {
  lsm_iter iter(map);
  lsm_notary_node node;
  const char* separator = "";
  int found = lsm_lookup_ge(iter, {});
  for (; found > 0; found = lsm_lookup_next(iter)) {
    if (const int result = lsm_notary_node_parse(&map, iter.value, node); result < 0) return result;
    std::printf("%s", std::exchange(separator, ","));
    print_node(load_be64(iter.key.data), node);
  }
  return found;
}

}  // namespace

int lsm_notary_item_proof_query(lsm_notary_map* map, uint64_t item_id, lsm_notary_proof** proof) {
  *proof = nullptr;
  if (item_id >= map->first_id) {
    lsm_log(*map, KIV_LOG_DEBUG,
            "cannot get proof for item %#016" PRIx64 " from incomplete tree (first %#016" PRIx64
            ")",
            item_id, map->first_id);
    return AR_ERR_NOT_FOUND;
  }
  if (item_id == 0) {
    lsm_log(*map, KIV_LOG_ERROR, "cannot get proof for item=0");
    return AR_ERR_INVALID_PARAMS;
  }
  std::unique_ptr<lsm_notary_proof> made(lsm_notary_proof_alloc(0, NOTARY_HASH_SIZE));
  made->hash_alg = AR_NOTARY_HASH_SHA256;
  if (const int result = build_proof(*map, item_id, *made)) return result;
  *proof = made.release();
  return 0;
}

int lsm_notary_item_status_query(lsm_notary_map* map, uint64_t item_id, uint8_t* status) {
  lsm_log(*map, KIV_LOG_TRACE, "lsm_notary_item_status_query item_id=0x%016" PRIx64, item_id);
  const lsm_notary_root* root = nullptr;
  if (const int result = lsm_notary_cache_root_query(*map, item_id, root)) return result;
  *status = root->status;
  return 0;
}

int lsm_notary_export_start(lsm_notary_map* destination, lsm_notary_map* source,
                            lsm_notary_export* context) {
  // No map can be loaded with another hash algorithm or size.
  if (destination->degree != source->degree) {
    return refuse_copy(*destination, "between trees with different degrees");
  }
  if (const int result = check_no_open_tree(*destination)) return result;
  *context = {.destination = destination, .source = source};
  return 0;
}

int lsm_notary_copy_item(lsm_notary_export* context, uint64_t item_id, uint64_t* copy_id,
                         lsm_notary_side* failed) {
  const std::lock_guard guard(context->destination->mutex);
  item_copy copy(*context);
  const int result = copy.run(item_id, *copy_id);
  if (result < 0) *failed = copy.failed;
  return result;
}

int lsm_notary_dump(lsm_notary_map* map) {
  if (map == nullptr) {
    kiv_log(KIV_LOG_ERROR, "No notary map");
    return AR_ERR_INVALID_PARAMS;
  }
  std::printf("{\"degree\": %u, \"id_mask\": %" PRIu64
              ", \"hash_alg\": %u, \"hash_size\": %u, \"nodes\": [",
              map->degree, map->width() - 1, AR_NOTARY_HASH_SHA256, NOTARY_HASH_SIZE);
  const int result = print_nodes(*map);
  std::printf("]}\n");
  return result;
}
