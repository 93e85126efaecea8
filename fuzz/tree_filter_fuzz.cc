// The filter of a level of the deduplication map: any coded bytes, under a damaged record.

#include "libvornik/trees/filters.h"
#include "tree_rig.h"

namespace {

void Run(FuzzInput& input) {
  TreeRig rig(MapKind::kDedup);
  lsm& tree = rig.tree();
  for (uint8_t first : {0, 1, 200}) {
    const uint8_t hash[20] = {first};
    if (dedup_map_add(&tree, hash, first) != 0) std::abort();
  }
  if (lsm_merge(tree, 0) != 0) std::abort();

  lsm_filter_records records;
  lsm_filter_record& record = records[input.Pick(0, 1)];
  record = lsm_filter_record_for(0);
  record.nr_items = input.Pick(1, 511);
  record.size = 8 * input.Pick(1, 128);
  std::vector<uint8_t> coded = input.Take(record.size);
  coded.resize(record.size);
  lsm_nodes_add(record.extents, rig.Write(AR_PAGE_GOLOMB, coded) / AR_PAGE_SIZE, 1);

  std::vector<uint8_t> item = lsm_filter_records_to_bytes(records);
  SometimesDamage(input, item);
  if (Sound(lsm_golomb_sb_parse(tree, item)) < 0) return;
  if (input.Coin()) Sound(lsm_merge(tree, LSM_FIRST_DISK_LEVEL));
  rig.Exercise();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  return FuzzTree(data, size, Run);
}
