#include "libvornik/trees/batches.h"

#include <cinttypes>
#include <utility>

#include "libkiv_io/bug.h"
#include "libkiv_io/process.h"
#include "libvornik/base/big_endian.h"
#include "libvornik/engine/volumes.h"

namespace {

// Less is packed sooner than a worker is woken.
constexpr uint32_t kWorkerBytes = 64 << 10;

int cipher_overhead(lsm& tree) { return tree.cipher.encrypt ? tree.cipher.overhead() : 0; }

int pack(lsm& tree, const lsm_merge_state& state, int batch, const lsm_mem_tree& entries,
         lsm_packed_nodes& packed) {
  const int overhead = cipher_overhead(tree);
  if (overhead < 0) return overhead;
  const lsm_seg_hdr blank = lsm_init_seg_hdr(state.result.seq, batch != 0, tree.id);
  const bool fixed_lengths = tree.format.key_len != 0;
  const auto work = [&] { lsm_pack_nodes(entries, blank, fixed_lengths, overhead, packed); };
  entries.bytes < kWorkerBytes ? work() : on_worker(kiv_pool::cpu, work);
  return 0;
}

// Has `node` name its encrypted form, in `buffer`.
int encrypt(lsm& tree, lsm_seg_hdr header, std::span<const uint8_t>& node,
            std::vector<uint8_t>& buffer) {
  buffer.resize(node.size() + UINT8_MAX);
  const int length =
      tree.cipher.encrypt(&buffer[LSM_NODE_HEADER_SIZE], node.subspan(LSM_NODE_HEADER_SIZE));
  if (length < 0) return length;
  header.payload.encoding |= LSM_ENCODING_ENCRYPTED;
  header.stored_len = length;
  lsm_seg_hdr_to_bytes(header, buffer.data());
  node = std::span(buffer).first(LSM_NODE_HEADER_SIZE + length);
  return 0;
}

int write_node(lsm& tree, lsm_merge_state& state, int batch, std::span<const uint8_t> node,
               lsm_kv last_key) {
  const uint8_t type = batch == 0 ? AR_PAGE_LSM_LEAF : AR_PAGE_LSM_DIR;
  pagevec pages(tree.io);
  if (int error = pagevec_from_buf(&pages, type, node.data(), node.size())) return error;
  if (int error = lsm_space_alloc_and_write(tree, pages)) return error;

  const uint64_t offset = pages[0]->offset;
  lsm_nodes_add(state.allocated, offset / AR_PAGE_SIZE, pages.size());
  state.result.size += uint64_t{pages.size()} * AR_PAGE_SIZE;
  tree.wr_pages += pages.size();
  uint8_t child[LSM_DIR_VALUE_LEN];
  store_be64(child, offset);
  lsm_mem_tree_add(state.batches[batch + 1], last_key.bytes(), {child, sizeof(child)});
  lsm_log(tree, 9, "write: %d pgs to %" PRIu64 "%s ctree %u type %u", pages.size(), offset,
          vol2str(tree.io, offset).c_str(), state.to, type);
  return 0;
}

int lsm_mem_tree_write(lsm& tree, lsm_merge_state& state, int batch, const lsm_mem_tree& entries,
                       const lsm_packed_nodes& packed) {
  std::vector<uint8_t> encrypted;
  for (const auto& [header, start, last_entry] : packed.nodes) {
    lsm_log(tree, KIV_LOG_TRACE, "mem_tree_2_seg_buf: zlen=%u (len=%d)", header.stored_len,
            header.payload.plain_len);
    auto node = std::span(packed.bytes).subspan(start, LSM_NODE_HEADER_SIZE + header.stored_len);
    if (tree.cipher.encrypt) {
      if (int error = encrypt(tree, header, node, encrypted)) return error;
    }
    lsm_mem_node last;
    arr_mem_tree_at(entries, last_entry, last);
    if (int error = write_node(tree, state, batch, node, last.key)) return error;
  }
  return 0;
}

int write_batch(lsm& tree, lsm_merge_state& state, int batch, lsm_mem_tree& entries);

// What follows the packing of a batch, which has ended with `error`.
int write_packed(lsm& tree, lsm_merge_state& state, int batch, lsm_mem_tree& entries,
                 const lsm_packed_nodes& packed, int error) {
  if (tree.error) return tree.error;
  if (!error) error = lsm_mem_tree_write(tree, state, batch, entries, packed);
  if (error) {
    lsm_log(tree, KIV_LOG_ERROR, "failed to flush merged state (err=%d)", error);
    return lsm_store_error(tree, error);
  }
  lsm_log(tree, KIV_LOG_TRACE, "merge flush batch_lvl=%d", batch);
  state.batch_levels = std::max(state.batch_levels, batch + 2);
  if (batch == 0) state.result.count += entries.count;
  arr_mem_tree_clear(entries);
  lsm_mem_tree& above = state.batches[batch + 1];
  return above.bytes >= LSM_BATCH_BYTES ? write_batch(tree, state, batch + 1, above) : 0;
}

int write_batch(lsm& tree, lsm_merge_state& state, int batch, lsm_mem_tree& entries) {
  KIV_ASSERT(batch + 1 < std::ssize(state.batches));
  lsm_packed_nodes packed;
  const int error = pack(tree, state, batch, entries, packed);
  return write_packed(tree, state, batch, entries, packed, error);
}

int write_handed_on_leaves(lsm& tree, lsm_merge_state& state) {
  if (!state.packer) return tree.error;
  const int error = kiv_co_join(state.packer);
  state.packer.reset();
  return write_packed(tree, state, 0, state.packing, state.packed, error);
}

}  // namespace

int lsm_merge_flush_batch(lsm& tree, lsm_merge_state& state, int batch) {
  if (int error = write_handed_on_leaves(tree, state)) return error;
  if (int error = write_batch(tree, state, batch, state.batches[batch])) return error;
  kiv_co_schedule();
  return 0;
}

int lsm_merge_hand_on_leaves(lsm& tree, lsm_merge_state& state) {
  if (int error = write_handed_on_leaves(tree, state)) return error;
  std::swap(state.batches[0], state.packing);
  state.packer = kiv_co_create(
      nullptr, [&tree, &state] { return pack(tree, state, 0, state.packing, state.packed); });
  kiv_co_schedule();
  return 0;
}

int lsm_merge_close_tree(lsm& tree, lsm_merge_state& state) {
  if (int error = write_handed_on_leaves(tree, state)) return error;
  for (int batch = 0; batch < std::ssize(state.batches); ++batch) {
    lsm_mem_node first;
    if (!lsm_mem_node_first(state.batches[batch], first)) continue;
    if (batch != 0 && batch == state.batch_levels - 1 && state.batches[batch].count == 1) {
      state.result.root = lsm_val2dirval(first.value);
      break;
    }
    if (int error = lsm_merge_flush_batch(tree, state, batch)) return error;
  }
  KIV_ASSERT((state.result.root == LSM_NO_ROOT) == (state.result.size == 0));
  return 0;
}
