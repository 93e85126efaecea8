// The items of an archive header that belong to the maps: the records of the filters and of unused
// space, read and printed. Run it with -close_fd_mask=1.

#include "libvornik/trees/filters.h"
#include "tree_rig.h"

namespace {

void Run(FuzzInput& input) {
  const bool filters = input.Coin();
  const std::vector<uint8_t> item = input.Take();
  lsm_dump_sb(item, "fuzz");
  TreeRig rig(filters ? MapKind::kDedup : MapKind::kUnused);
  Sound(filters ? lsm_golomb_sb_print(item) : lsm_umap_hdr_dump(item));
  const int result = filters ? lsm_golomb_sb_parse(rig.tree(), item)
                             : lsm_umap_mem_tree_read(lsm2umap(&rig.tree()), item);
  if (Sound(result) == 0) rig.Exercise();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  return FuzzTree(data, size, Run);
}
