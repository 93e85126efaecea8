// A few nodes with any entries and sound checksums, the first two the roots of a map's levels.

#include "libvornik/packing/node.h"
#include "tree_rig.h"

namespace {

void WriteNode(FuzzInput& input, TreeRig& rig) {
  const bool directory = input.Coin();
  const lsm_entry_format& format = rig.tree().format;
  const lsm_mem_tree entries = MakeEntries(input, format, directory);
  lsm_mem_tree batch;
  lsm_mem_node entry;
  for (lsm_mem_node_first(entries, entry); !entry.empty(); lsm_mem_node_next(entry)) {
    lsm_mem_tree_add(batch, entry.key, entry.value);
  }
  lsm_packed_nodes packed;
  lsm_pack_nodes(batch, lsm_init_seg_hdr(0, directory, rig.tree().id), format.key_len != 0, 0,
                 packed);
  SometimesDamage(input, packed.bytes);
  rig.Write(directory ? AR_PAGE_LSM_DIR : AR_PAGE_LSM_LEAF, packed.bytes);
}

void Run(FuzzInput& input) {
  TreeRig rig(input.Pick(MapKind::kKeys, MapKind::kNotary));
  const int levels = input.Pick(1, 2);
  for (int nodes = 0; nodes < 8 && !input.Empty(); ++nodes) WriteNode(input, rig);
  for (int i = 0; i < levels; ++i) {
    lsm_set_root(rig.tree(), LSM_FIRST_DISK_LEVEL + i,
                 {.root = i * AR_PAGE_SIZE, .size = AR_PAGE_SIZE, .count = 1});
  }
  rig.Exercise();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  return FuzzTree(data, size, Run);
}
