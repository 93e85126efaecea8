// A map's superblock, with any entries in its c0. One that is accepted must survive being saved.

#include "libvornik/packing/superblock.h"
#include "tree_rig.h"

namespace {

void Run(FuzzInput& input) {
  const auto kind = input.Pick(MapKind::kKeys, MapKind::kNotary);
  std::vector<uint8_t> bytes;
  {
    TreeRig rig(kind);
    const lsm_entry_format& format = rig.tree().format;
    lsm_superblock superblock{
        .max_ext_len = format.max_ext_len, .key_len = format.key_len, .val_len = format.val_len};
    superblock.c0 = lsm_pack_c0(MakeEntries(input, format, false), format.key_len != 0);
    bytes = lsm_sb_to_bytes(superblock);
    SometimesDamage(input, bytes);

    if (Sound(lsm_sb_read(rig.tree(), bytes)) < 0) return;
    if (lsm_sb_create(rig.tree(), bytes) != 0) std::abort();
    rig.Exercise();
  }
  TreeRig again(kind);
  if (lsm_sb_read(again.tree(), bytes) != 0) std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  return FuzzTree(data, size, Run);
}
