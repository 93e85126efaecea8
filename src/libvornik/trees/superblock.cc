// A tree to and from its superblock.
#include "libvornik/packing/superblock.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "libkiv_io/bug.h"
#include "libvornik/trees/lsm.h"

namespace {

int refuse(const lsm& tree, const std::string& fault) {
  lsm_log(tree, KIV_LOG_ERROR, "%s", fault.c_str());
  return AR_ERR_CORRUPTED;
}

bool is_own(const lsm& tree, const lsm_superblock& superblock) {
  const uint32_t limit = tree.max_ext_len_limit;
  return superblock.key_len == tree.format.key_len && superblock.val_len == tree.format.val_len &&
         (limit == 0 || (superblock.max_ext_len != 0 && superblock.max_ext_len <= limit));
}

int pack_c0(lsm& tree, lsm_packed_c0& packed) {
  if (tree.c0.count > LSM_MAX_PACKED_ENTRIES || tree.c0.bytes > LSM_SB_MAX_C0_BYTES) {
    lsm_log(tree, KIV_LOG_ERROR, "sb cannot hold c0 of %u entries", tree.c0.count);
    return AR_ERR_INTERNAL;
  }
  packed = tree.encrypted_c0 ? *tree.encrypted_c0 : lsm_pack_c0(tree.c0, tree.format.key_len != 0);
  return 0;
}

// Into c0, and only if all of it is sound.
int unpack_c0(lsm& tree, const lsm_entry_format& format, std::span<const uint8_t> bytes,
              const lsm_payload_info& info) {
  lsm_mem_tree entries;
  const std::string fault = entries_buf_2_memtree(bytes, info, format, false, entries);
  if (!fault.empty()) return refuse(tree, "FATAL: archive is corrupted. " + fault);
  lsm_mem_node entry;
  for (lsm_mem_node_first(entries, entry); !entry.empty(); lsm_mem_node_next(entry)) {
    lsm_mem_tree_add(tree.c0, entry.key, entry.value);
  }
  lsm_level_changed(tree, 0);
  return 0;
}

bool is_encrypted(const lsm_packed_c0& c0) { return c0.info.encoding & LSM_ENCODING_ENCRYPTED; }

int encrypt_c0(lsm& tree, lsm_packed_c0& c0) {
  const int overhead = tree.cipher.overhead();
  if (overhead < 0) return overhead;
  std::vector<uint8_t> encrypted(c0.bytes.size() + overhead);
  const int length = tree.cipher.encrypt(encrypted.data(), c0.bytes);
  if (length < 0) return length;
  KIV_ASSERT(length > 0);
  encrypted.resize(length);
  c0.bytes = std::move(encrypted);
  c0.info.encoding |= LSM_ENCODING_ENCRYPTED;
  return 0;
}

}  // namespace

int lsm_sb_create(lsm& tree, std::vector<uint8_t>& bytes) {
  if (tree.unpersisted) return tree.error;
  if (tree.frozen.count != 0) {
    lsm_log(tree, KIV_LOG_ERROR, "sb cannot hold the frozen tree");
    return tree.error ? tree.error : AR_ERR_INTERNAL;
  }
  // Levels and c0 are taken at one moment, before the cipher lets anybody else run.
  lsm_superblock superblock{.nr_ctree = tree.nr_ctree,
                            .nr_max_ctree = tree.nr_max_ctree,
                            .seq = tree.seq,
                            .max_ext_len = tree.format.max_ext_len,
                            .key_len = tree.format.key_len,
                            .val_len = tree.format.val_len};
  std::copy_n(&tree.levels[LSM_FIRST_DISK_LEVEL], LSM_DISK_LEVELS, superblock.ctrees.begin());
  if (int error = pack_c0(tree, superblock.c0)) return error;
  // Also where `lsm_flush` should have left nothing: entries of such a tree are never in the clear.
  if (tree.cipher.encrypt && superblock.c0.info.count != 0 && !is_encrypted(superblock.c0)) {
    if (int error = encrypt_c0(tree, superblock.c0)) return error;
  }
  bytes = lsm_sb_to_bytes(superblock);
  return 0;
}

int lsm_sb_read(lsm& tree, std::span<const uint8_t> bytes) {
  lsm_superblock superblock;
  const std::string fault = lsm_sb_from_bytes(bytes, superblock);
  if (!fault.empty()) return refuse(tree, fault);
  if (!is_own(tree, superblock)) return refuse(tree, "sb - wrong lengths");
  lsm_entry_format format = tree.format;
  format.max_ext_len = superblock.max_ext_len;

  std::lock_guard writing(tree.lock);
  KIV_ASSERT(tree.c0.count == 0 && !tree.encrypted_c0);
  if (lsm_packed_c0& c0 = superblock.c0; c0.info.count != 0) {
    if (is_encrypted(c0)) {
      tree.encrypted_c0 = std::move(c0);
    } else if (int error = unpack_c0(tree, format, c0.bytes, c0.info)) {
      return error;
    }
  }
  tree.format = format;
  tree.c0.max_ext_len = tree.frozen.max_ext_len = format.max_ext_len;
  tree.sb_version = superblock.version;
  tree.seq = superblock.seq;
  tree.nr_max_ctree = superblock.nr_max_ctree;
  for (int level = LSM_FIRST_DISK_LEVEL; level < superblock.nr_ctree; ++level) {
    lsm_set_root(tree, level, superblock.ctrees[level - LSM_FIRST_DISK_LEVEL]);
  }
  return 0;
}

int lsm_delayed_decrypt(lsm& tree) {
  if (!tree.encrypted_c0) return 0;
  if (!tree.cipher.decrypt) return AR_ERR_PASSWORD_REQUIRED;
  std::lock_guard writing(tree.lock);
  if (!tree.encrypted_c0) return 0;

  std::vector<uint8_t> plain(tree.encrypted_c0->bytes.size());
  const int length = tree.cipher.decrypt(plain.data(), tree.encrypted_c0->bytes);
  if (length < 0) return length;
  plain.resize(length);
  lsm_payload_info info = tree.encrypted_c0->info;
  info.encoding &= ~LSM_ENCODING_ENCRYPTED;
  if (int error = unpack_c0(tree, tree.format, plain, info)) return error;
  tree.encrypted_c0.reset();
  return 0;
}
