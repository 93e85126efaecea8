// Entries in memory, in key order: the red-black kind takes them in any order, the array kind is
// filled once. Nothing here locks or waits, and a broken precondition is a fatal report.
#pragma once

#include <cstdint>
#include <memory>
#include <memory_resource>
#include <set>
#include <span>
#include <string_view>

#include "libvornik/base/big_endian.h"

// The most bytes of a key, and of a value.
inline constexpr uint32_t LSM_MAX_KV_LEN = 32768;

// A key or a value. It borrows its bytes. The empty key cannot be stored: it precedes all others.
struct lsm_kv {
  lsm_kv() = default;
  lsm_kv(const void* bytes, size_t size, bool is_deleted = false)
      : data(static_cast<const uint8_t*>(bytes)),
        len(static_cast<uint32_t>(size)),
        deleted(is_deleted) {}
  lsm_kv(std::span<const uint8_t> bytes) : lsm_kv(bytes.data(), bytes.size()) {}
  lsm_kv(std::string_view text) : lsm_kv(text.data(), text.size()) {}

  std::span<const uint8_t> bytes() const { return {data, len}; }
  std::string_view text() const { return {reinterpret_cast<const char*>(data), len}; }

  const uint8_t* data = nullptr;
  uint32_t len = 0;
  bool deleted = false;  // Of a key: its entry is a deletion marker.
};

// Negative, zero or positive. Either key may be empty. It may run on any thread.
using lsm_cmp_fn = int (*)(lsm_kv a, lsm_kv b);

// Unsigned bytes; a key precedes the longer ones that it begins.
int lsm_key_cmp(lsm_kv a, lsm_kv b);

struct lsm_order {
  lsm_order() = default;
  // Null is `lsm_key_cmp`. `by_head` promises that keys whose first eight bytes (filled up with
  // zeros) differ are in the order of those, which spares most calls of `compare`.
  lsm_order(lsm_cmp_fn compare, bool by_head = false)
      : cmp(compare ? compare : lsm_key_cmp), head_decides(by_head || cmp == lsm_key_cmp) {}

  // The first eight bytes as a number if they decide, else 0.
  uint64_t head(lsm_kv key) const {
    if (!head_decides || key.len == 0) return 0;
    return key.len >= 8 ? load_be64(key.data) : load_be(key.data, key.len) << (64 - 8 * key.len);
  }
  int compare(uint64_t head_a, lsm_kv a, uint64_t head_b, lsm_kv b) const {
    if (head_a != head_b) return head_a < head_b ? -1 : 1;
    return cmp(a, b);
  }
  bool operator==(const lsm_order&) const = default;

  lsm_cmp_fn cmp = lsm_key_cmp;
  bool head_decides = true;
};

// Which entry a search wants. The positive ones go on forwards, the negative ones backwards.
enum lsm_lookup_mode : int {
  LSM_LOOKUP_GE = 1,
  LSM_LOOKUP_GT = 2,
  LSM_LOOKUP_LE = -1,
  LSM_LOOKUP_LT = -2,
};

enum lsm_mem_tree_kind : uint8_t { LSM_MEM_TREE_RB = 1, LSM_MEM_TREE_ARRAY = 2 };

// Where an entry lies: its value follows its key.
struct lsm_slot {
  uint32_t offset : 31;
  uint32_t deleted : 1;
  uint16_t key_len;
  uint16_t val_len;
};

struct lsm_rb_entry {
  uint64_t head;
  uint8_t* data;
  lsm_slot slot;

  lsm_kv key() const { return {data, slot.key_len, slot.deleted != 0}; }
};

struct lsm_rb_less {
  bool operator()(const lsm_rb_entry& a, const lsm_rb_entry& b) const {
    return a.head != b.head ? a.head < b.head : cmp(a.key(), b.key()) < 0;
  }
  lsm_cmp_fn cmp;
};

using lsm_rb_set = std::pmr::set<lsm_rb_entry, lsm_rb_less>;

struct lsm_mem_tree {
  lsm_mem_tree() : lsm_mem_tree(LSM_MEM_TREE_ARRAY) {}
  explicit lsm_mem_tree(lsm_mem_tree_kind its_kind, lsm_order its_order = {});
  lsm_mem_tree(lsm_mem_tree&&) noexcept;
  lsm_mem_tree& operator=(lsm_mem_tree&&) noexcept;
  ~lsm_mem_tree();

  lsm_order order;
  uint32_t count = 0;
  // Red-black kind: the keys and values, and 40 for each entry. Array kind: the data in use.
  uint32_t bytes = 0;
  uint32_t max_ext_len = 0;  // For the map that fills it; nothing here reads it.
  lsm_mem_tree_kind kind;

  // The rest belongs to this folder. The three arrays lie in one block. With a stride all entries
  // are live and have one length: there are no slots, and a head only of every eighth entry.
  uint32_t stride = 0;
  uint32_t key_len = 0;
  uint64_t* heads = nullptr;
  lsm_slot* slots = nullptr;
  uint8_t* data = nullptr;
  uint32_t entry_capacity = 0;
  uint32_t data_capacity = 0;
  std::unique_ptr<uint64_t[]> block;
  struct red_black;
  std::unique_ptr<red_black> rb;  // Made by the first insertion.
};

// A position in a tree, valid until that entry is removed or replaced or the array grows.
struct lsm_mem_node {
  bool empty() const { return key.len == 0; }

  lsm_kv key;  // Empty where there is no entry.
  lsm_kv value;
  uint64_t head = 0;
  const lsm_mem_tree* tree = nullptr;
  uint32_t index = 0;
  lsm_rb_set::const_iterator position;
};

inline void lsm_mem_tree_init(lsm_mem_tree& tree, lsm_mem_tree_kind kind, lsm_order order = {}) {
  tree = lsm_mem_tree(kind, order);
}
// Drops all entries and their memory; the tree can be used again.
void lsm_mem_tree_free(lsm_mem_tree& tree);
inline bool lsm_mem_tree_empty(const lsm_mem_tree& tree) { return tree.count == 0; }

// Copies an entry in. The red-black kind replaces one with an equal key; the array kind appends,
// and trusts that the keys ascend.
void lsm_mem_tree_add(lsm_mem_tree& tree, lsm_kv key, lsm_kv value);
// Red-black kind: removes the entry with an equal key, if any. `key` may be that entry's own.
void lsm_mem_tree_del(lsm_mem_tree& tree, lsm_kv key);
// Red-black kind: hands all entries to an empty tree.
void lsm_mem_tree_move(lsm_mem_tree& source, lsm_mem_tree& destination);

// Array kind: makes room for that much in all.
void arr_mem_tree_allocate(lsm_mem_tree& tree, uint32_t entries, uint32_t bytes);
// Array kind: gives an empty tree room for so much data of that many live entries of one length.
void arr_mem_tree_allocate_equal(lsm_mem_tree& tree, uint32_t entries, uint32_t bytes);
// Array kind: makes those entries of the data, from its start on.
void arr_mem_tree_set_equal(lsm_mem_tree& tree, uint32_t entries, uint32_t key_len,
                            uint32_t val_len);
// Array kind: the bytes that it has room for.
uint64_t arr_mem_tree_size(const lsm_mem_tree& tree);
// Array kind: drops the entries and keeps the room.
inline void arr_mem_tree_clear(lsm_mem_tree& tree) { tree.count = tree.bytes = tree.stride = 0; }
// Array kind: the key's first bytes, as `lsm_order` has them.
inline uint64_t arr_mem_tree_head(const lsm_mem_tree& tree, uint32_t index) {
  if (tree.stride == 0) return tree.heads[index];
  return tree.order.head({tree.data + size_t{index} * tree.stride, tree.key_len});
}
// Array kind: puts `node` on an entry by its number.
inline bool arr_mem_tree_at(const lsm_mem_tree& tree, uint32_t index, lsm_mem_node& node) {
  if (index >= tree.count) {
    node.key = node.value = {};
    return false;
  }
  if (tree.stride != 0) {
    node.key = {tree.data + size_t{index} * tree.stride, tree.key_len};
    node.value = {node.key.data + tree.key_len, tree.stride - tree.key_len};
    node.head = tree.order.head(node.key);
  } else {
    const lsm_slot slot = tree.slots[index];
    node.key = {tree.data + slot.offset, slot.key_len, slot.deleted != 0};
    node.value = {node.key.data + slot.key_len, slot.val_len};
    node.head = tree.heads[index];
  }
  node.tree = &tree;
  node.index = index;
  return true;
}

// Searches and steps are true on an entry, and leave the node empty otherwise.
bool lsm_mem_tree_lookup(const lsm_mem_tree& tree, lsm_lookup_mode mode, lsm_kv key,
                         lsm_mem_node& node);
inline bool lsm_mem_tree_lookup_ge(const lsm_mem_tree& tree, lsm_kv key, lsm_mem_node& node) {
  return lsm_mem_tree_lookup(tree, LSM_LOOKUP_GE, key, node);
}
inline bool lsm_mem_tree_lookup_gt(const lsm_mem_tree& tree, lsm_kv key, lsm_mem_node& node) {
  return lsm_mem_tree_lookup(tree, LSM_LOOKUP_GT, key, node);
}
inline bool lsm_mem_tree_lookup_le(const lsm_mem_tree& tree, lsm_kv key, lsm_mem_node& node) {
  return lsm_mem_tree_lookup(tree, LSM_LOOKUP_LE, key, node);
}
inline bool lsm_mem_tree_lookup_lt(const lsm_mem_tree& tree, lsm_kv key, lsm_mem_node& node) {
  return lsm_mem_tree_lookup(tree, LSM_LOOKUP_LT, key, node);
}
bool lsm_mem_node_first(const lsm_mem_tree& tree, lsm_mem_node& node);
bool lsm_mem_node_last(const lsm_mem_tree& tree, lsm_mem_node& node);

bool rb_mem_node_step(lsm_mem_node& node, bool forward);
// The node must be on an entry.
inline bool lsm_mem_node_step(lsm_mem_node& node, bool forward) {
  if (node.tree->kind == LSM_MEM_TREE_RB) return rb_mem_node_step(node, forward);
  return arr_mem_tree_at(*node.tree, forward ? node.index + 1 : node.index - 1, node);
}
inline bool lsm_mem_node_next(lsm_mem_node& node) { return lsm_mem_node_step(node, true); }
inline bool lsm_mem_node_prev(lsm_mem_node& node) { return lsm_mem_node_step(node, false); }
