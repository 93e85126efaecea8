#include "libvornik/packing/mem_tree.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "libkiv_io/bug.h"
#include "libvornik/base/big_endian.h"

struct lsm_mem_tree::red_black {
  explicit red_black(lsm_cmp_fn cmp)
      : entries(
            *std::pmr::polymorphic_allocator<>(&pool).new_object<lsm_rb_set>(lsm_rb_less{cmp})) {}

  std::pmr::unsynchronized_pool_resource pool;
  // It lies in the pool with all that it holds, and goes with it: no walk has to free the entries.
  lsm_rb_set& entries;
};

namespace {

// What thresholds count for an entry besides its bytes.
constexpr uint32_t kEntryOverhead = 40;
// Of entries at equal distances. So few that the search among them touches few cache lines.
constexpr uint32_t kEntriesPerHead = 8;
constexpr uint32_t kMaxBytes = uint32_t{1} << 31;

uint32_t length(lsm_slot slot) { return slot.key_len + slot.val_len; }

lsm_slot make_slot(uint32_t offset, lsm_kv key, lsm_kv value) {
  return {offset, key.deleted, static_cast<uint16_t>(key.len), static_cast<uint16_t>(value.len)};
}

void copy_entry(uint8_t* to, lsm_kv key, lsm_kv value) {
  if (key.data + key.len == value.data) {
    std::memcpy(to, key.data, key.len + value.len);
    return;
  }
  std::copy_n(value.data, value.len, std::copy_n(key.data, key.len, to));
}

bool no_entry(lsm_mem_node& node) {
  node.key = node.value = {};
  return false;
}

// The red-black kind.

// What the set compares its entries with; nothing writes through it.
lsm_rb_entry rb_probe(const lsm_mem_tree& tree, lsm_kv key) {
  KIV_ASSERT(key.len <= UINT16_MAX);
  return {tree.order.head(key), const_cast<uint8_t*>(key.data), make_slot(0, key, {})};
}

bool rb_at(const lsm_mem_tree& tree, lsm_rb_set::const_iterator position, lsm_mem_node& node) {
  if (position == tree.rb->entries.end()) return no_entry(node);
  node.key = position->key();
  node.value = {position->data + position->slot.key_len, position->slot.val_len};
  node.head = position->head;
  node.tree = &tree;
  node.position = position;
  return true;
}

bool rb_before(const lsm_mem_tree& tree, lsm_rb_set::const_iterator position, lsm_mem_node& node) {
  if (position == tree.rb->entries.begin()) return no_entry(node);
  return rb_at(tree, std::prev(position), node);
}

// Gives the place behind it.
lsm_rb_set::const_iterator rb_erase(lsm_mem_tree& tree, lsm_rb_set::const_iterator position) {
  tree.count -= 1;
  tree.bytes -= length(position->slot) + kEntryOverhead;
  tree.rb->pool.deallocate(position->data, length(position->slot), 1);
  return tree.rb->entries.erase(position);
}

void rb_mem_tree_add(lsm_mem_tree& tree, lsm_kv key, lsm_kv value) {
  if (!tree.rb) tree.rb = std::make_unique<lsm_mem_tree::red_black>(tree.order.cmp);
  auto* data = static_cast<uint8_t*>(tree.rb->pool.allocate(key.len + value.len, 1));
  copy_entry(data, key, value);
  const lsm_rb_entry entry{tree.order.head(key), data, make_slot(0, key, value)};
  const auto [equal, is_new] = tree.rb->entries.insert(entry);
  if (!is_new) tree.rb->entries.insert(rb_erase(tree, equal), entry);
  tree.count += 1;
  tree.bytes += length(entry.slot) + kEntryOverhead;
}

// The array kind.

uint32_t grown(uint32_t capacity, uint32_t needed, uint32_t first) {
  if (needed <= capacity) return capacity;
  return std::max({needed, 2 * capacity, first});
}

void arr_mem_tree_add(lsm_mem_tree& tree, lsm_kv key, lsm_kv value) {
  KIV_ASSERT(tree.stride == 0);
  const uint32_t end = tree.bytes + key.len + value.len;
  if (end > tree.data_capacity || tree.count == tree.entry_capacity) {
    arr_mem_tree_allocate(tree, grown(tree.entry_capacity, tree.count + 1, 128),
                          grown(tree.data_capacity, end, 4096));
  }
  tree.heads[tree.count] = tree.order.head(key);
  tree.slots[tree.count] = make_slot(tree.bytes, key, value);
  copy_entry(tree.data + tree.bytes, key, value);
  tree.count += 1;
  tree.bytes = end;
}

// The number of heads below `head`, of which there is at least one to look at. Its loop has no
// branch to guess, since a search for a random key would guess every second one wrong.
uint32_t count_below(const uint64_t* heads, uint32_t count, uint64_t head) {
  const uint64_t* first = heads;
  while (count > 1) {
    const uint32_t half = count / 2;
    // Whichever way this step goes, and the next, their heads are on their way.
    for (uint32_t eighth = 1; eighth < 8; eighth += 2)
      __builtin_prefetch(first + count * eighth / 8);
    first += first[half - 1] < head ? half : 0;
    count -= half;
  }
  return static_cast<uint32_t>(first - heads) + (*first < head);
}

// The same for a tree with a stride: first among the heads that it has, then where those lead.
uint32_t count_equal_below(const lsm_mem_tree& tree, uint64_t head) {
  const uint32_t heads = tree.count / kEntriesPerHead;
  uint32_t at = heads == 0 ? 0 : kEntriesPerHead * count_below(tree.heads, heads, head);
  const uint32_t end = std::min(at + kEntriesPerHead, tree.count);
  while (at < end && arr_mem_tree_head(tree, at) < head) ++at;
  return at;
}

// The number of entries below the key, or, with `equal_too`, not above it.
uint32_t arr_rank(const lsm_mem_tree& tree, lsm_kv key, bool equal_too) {
  const uint64_t head = tree.order.head(key);
  uint32_t low = 0;
  if (tree.order.head_decides) {
    low = tree.stride != 0 ? count_equal_below(tree, head)
                           : count_below(tree.heads, tree.count, head);
  }
  if (low == tree.count || arr_mem_tree_head(tree, low) != head) return low;

  const bool may_share_head = low + 1 < tree.count && arr_mem_tree_head(tree, low + 1) == head;
  uint32_t high = may_share_head ? tree.count : low + 1;
  lsm_mem_node entry;
  while (low < high) {
    const uint32_t middle = low + (high - low) / 2;
    arr_mem_tree_at(tree, middle, entry);
    const int order = tree.order.compare(entry.head, entry.key, head, key);
    if (order < 0 || (order == 0 && equal_too)) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low;
}

}  // namespace

int lsm_key_cmp(lsm_kv a, lsm_kv b) {
  const uint32_t common = std::min(a.len, b.len);
  uint32_t at = 0;
  for (; at + 8 <= common; at += 8) {
    const uint64_t word_a = load_be64(a.data + at);
    const uint64_t word_b = load_be64(b.data + at);
    if (word_a != word_b) return word_a < word_b ? -1 : 1;
  }
  for (; at < common; ++at) {
    if (a.data[at] != b.data[at]) return a.data[at] < b.data[at] ? -1 : 1;
  }
  return (a.len > b.len) - (a.len < b.len);
}

lsm_mem_tree::lsm_mem_tree(lsm_mem_tree_kind its_kind, lsm_order its_order)
    : order(its_order), kind(its_kind) {}
lsm_mem_tree::lsm_mem_tree(lsm_mem_tree&&) noexcept = default;
lsm_mem_tree& lsm_mem_tree::operator=(lsm_mem_tree&&) noexcept = default;
lsm_mem_tree::~lsm_mem_tree() = default;

void lsm_mem_tree_free(lsm_mem_tree& tree) {
  const uint32_t max_ext_len = tree.max_ext_len;
  lsm_mem_tree_init(tree, tree.kind, tree.order);
  tree.max_ext_len = max_ext_len;
}

void lsm_mem_tree_add(lsm_mem_tree& tree, lsm_kv key, lsm_kv value) {
  KIV_ASSERT(key.len != 0 && key.len <= LSM_MAX_KV_LEN && value.len <= LSM_MAX_KV_LEN);
  KIV_ASSERT(tree.bytes < kMaxBytes);
  if (tree.kind == LSM_MEM_TREE_RB) return rb_mem_tree_add(tree, key, value);
  arr_mem_tree_add(tree, key, value);
}

void lsm_mem_tree_del(lsm_mem_tree& tree, lsm_kv key) {
  KIV_ASSERT(tree.kind == LSM_MEM_TREE_RB);
  if (tree.count == 0) return;
  const auto position = tree.rb->entries.find(rb_probe(tree, key));
  if (position != tree.rb->entries.end()) rb_erase(tree, position);
}

void lsm_mem_tree_move(lsm_mem_tree& source, lsm_mem_tree& destination) {
  KIV_ASSERT(source.kind == LSM_MEM_TREE_RB && destination.kind == LSM_MEM_TREE_RB);
  KIV_ASSERT(destination.count == 0 && destination.order == source.order);
  destination.rb = std::move(source.rb);
  destination.count = std::exchange(source.count, 0);
  destination.bytes = std::exchange(source.bytes, 0);
}

void arr_mem_tree_allocate(lsm_mem_tree& tree, uint32_t entries, uint32_t bytes) {
  KIV_ASSERT(tree.kind == LSM_MEM_TREE_ARRAY && entries >= tree.count && bytes >= tree.bytes);
  static_assert(sizeof(lsm_slot) == sizeof(uint64_t));
  const size_t index_words = size_t{entries} * 2;
  auto block = std::make_unique_for_overwrite<uint64_t[]>(index_words + (size_t{bytes} + 7) / 8);
  auto* slots = reinterpret_cast<lsm_slot*>(block.get() + entries);
  auto* data = reinterpret_cast<uint8_t*>(block.get() + index_words);
  std::copy_n(tree.heads, tree.count, block.get());
  std::copy_n(tree.slots, tree.count, slots);
  std::copy_n(tree.data, tree.bytes, data);
  tree.heads = block.get();
  tree.slots = slots;
  tree.data = data;
  tree.entry_capacity = entries;
  tree.data_capacity = bytes;
  tree.block = std::move(block);
}

void arr_mem_tree_allocate_equal(lsm_mem_tree& tree, uint32_t entries, uint32_t bytes) {
  KIV_ASSERT(tree.kind == LSM_MEM_TREE_ARRAY && tree.count == 0 && tree.bytes == 0);
  const size_t heads = entries / kEntriesPerHead;
  tree.block = std::make_unique_for_overwrite<uint64_t[]>(heads + (size_t{bytes} + 7) / 8);
  tree.heads = tree.block.get();
  tree.slots = nullptr;
  tree.data = reinterpret_cast<uint8_t*>(tree.heads + heads);
  tree.entry_capacity = 0;
  tree.data_capacity = bytes;
}

void arr_mem_tree_set_equal(lsm_mem_tree& tree, uint32_t entries, uint32_t key_len,
                            uint32_t val_len) {
  tree.count = entries;
  tree.key_len = key_len;
  tree.stride = key_len + val_len;
  tree.bytes = entries * tree.stride;
  for (uint32_t i = 0; i < entries / kEntriesPerHead; ++i) {
    tree.heads[i] = arr_mem_tree_head(tree, (i + 1) * kEntriesPerHead - 1);
  }
}

uint64_t arr_mem_tree_size(const lsm_mem_tree& tree) {
  const uint64_t index = tree.stride != 0
                             ? tree.count / kEntriesPerHead * sizeof(*tree.heads)
                             : tree.entry_capacity * (sizeof(*tree.heads) + sizeof(*tree.slots));
  return index + tree.data_capacity;
}

bool lsm_mem_tree_lookup(const lsm_mem_tree& tree, lsm_lookup_mode mode, lsm_kv key,
                         lsm_mem_node& node) {
  if (tree.count == 0) return no_entry(node);
  // Each mode wants the entry on one side of a border, which lies before or behind an equal key.
  const bool behind_equal = mode == LSM_LOOKUP_GT || mode == LSM_LOOKUP_LE;
  if (tree.kind == LSM_MEM_TREE_ARRAY) {
    const uint32_t border = arr_rank(tree, key, behind_equal);
    return arr_mem_tree_at(tree, mode > 0 ? border : border - 1, node);
  }
  const lsm_rb_set& entries = tree.rb->entries;
  const lsm_rb_entry probe = rb_probe(tree, key);
  const auto border = behind_equal ? entries.upper_bound(probe) : entries.lower_bound(probe);
  return mode > 0 ? rb_at(tree, border, node) : rb_before(tree, border, node);
}

bool lsm_mem_node_first(const lsm_mem_tree& tree, lsm_mem_node& node) {
  if (!tree.rb) return arr_mem_tree_at(tree, 0, node);
  return rb_at(tree, tree.rb->entries.begin(), node);
}

bool lsm_mem_node_last(const lsm_mem_tree& tree, lsm_mem_node& node) {
  if (!tree.rb) return arr_mem_tree_at(tree, tree.count - 1, node);
  return rb_before(tree, tree.rb->entries.end(), node);
}

bool rb_mem_node_step(lsm_mem_node& node, bool forward) {
  if (forward) return rb_at(*node.tree, std::next(node.position), node);
  return rb_before(*node.tree, node.position, node);
}
