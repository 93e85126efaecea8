#include "libvornik/trees/node.h"

#include <algorithm>
#include <cinttypes>
#include <mutex>
#include <utility>

#include "libkiv_io/format.h"
#include "libvornik/base/big_endian.h"
#include "libvornik/engine/page_dump.h"
#include "libvornik/engine/volumes.h"

namespace {

std::string place(const lsm& tree, const ar_page* page) {
  return std::to_string(page->offset) + vol2str(tree.io, page->offset);
}

int refuse(const lsm& tree, const ar_page* page, const std::string& why,
           int error = AR_ERR_CORRUPTED) {
  lsm_log(tree, KIV_LOG_ERROR, "%s, err=%d", why.c_str(), error);
  ar_page_dump(KIV_LOG_ERROR, tree.io, page);
  return error;
}

bool is_encrypted(const lsm_seg_hdr& header) {
  return header.payload.encoding & LSM_ENCODING_ENCRYPTED;
}

int require_key(lsm& tree) {
  if (tree.has_key) return 0;
  const int overhead = tree.cipher.overhead ? tree.cipher.overhead() : AR_ERR_PASSWORD_REQUIRED;
  tree.has_key = overhead >= 0;
  return tree.has_key ? 0 : overhead;
}

void count_read(lsm& tree, const ar_page* page) {
  ++(page->type == AR_PAGE_LSM_DIR ? tree.rd_stats.rd_dir : tree.rd_stats.rd_leaf);
  if (page->flags & PG_READ_AHEAD) ++tree.rd_stats.rd_ra;
}

// The stored payload: in the page itself, or joined in `buffer`.
int read_payload(lsm& tree, ar_page* page, const lsm_node& node, std::vector<uint8_t>& buffer,
                 std::span<const uint8_t>& payload) {
  const uint32_t length = node.header.stored_len;
  if (node.pages() == 1) {
    count_read(tree, page);
    payload = {ar_page_data(page) + LSM_NODE_HEADER_SIZE, length};
    return 0;
  }
  // The first page is at hand. The cache may have another reader's, which has given up its bytes.
  const uint32_t here = AR_PAGE_PAYLOAD_SIZE - LSM_NODE_HEADER_SIZE;
  const uint32_t rest = length - here;
  pagevec others(tree.io);
  if (int error = pagevec_read(&others, page->offset + AR_PAGE_SIZE, rest, page->io_class)) {
    return error;
  }
  count_read(tree, page);
  for (const ar_page* each : others) {
    count_read(tree, each);
    // Others must not find what comes of it with the first page either.
    if (each->flags & PG_DAMAGED) ar_page_set_damaged(page);
  }
  buffer.resize(length);
  payload = buffer;
  std::copy_n(ar_page_data(page) + LSM_NODE_HEADER_SIZE, here, buffer.data());
  const int error = pagevec_copy_to_buf(&others, page->type, &buffer[here], 0, rest);
  if (error == 0) ar_page_cache_drop_decoded({others.begin(), others.end()});
  return error;
}

int decode_entries(lsm& tree, ar_page* page, lsm_node& node) {
  if (int error = is_encrypted(node.header) ? require_key(tree) : 0) return error;
  std::vector<uint8_t> joined;
  std::span<const uint8_t> payload;
  if (int error = read_payload(tree, page, node, joined, payload)) return error;

  std::vector<uint8_t> decrypted;
  lsm_payload_info info = node.header.payload;
  if (is_encrypted(node.header)) {
    decrypted.resize(payload.size());
    const int length = tree.cipher.decrypt(decrypted.data(), payload);
    if (length < 0) return length;
    payload = std::span(decrypted).first(length);
    info.encoding &= ~LSM_ENCODING_ENCRYPTED;
  }

  const std::string fault =
      entries_buf_2_memtree(payload, info, node.format, node.directory(), node.entries);
  if (fault.empty()) return 0;
  lsm_log(tree, KIV_LOG_ERROR, "FATAL: archive is corrupted. %s", fault.c_str());
  // Others share the page. It keeps only a failure that is its own, whoever asks with whatever key.
  if (!is_encrypted(node.header)) ar_page_set_error(page, AR_ERR_CORRUPTED);
  return refuse(tree, page, "invalid node at " + place(tree, page));
}

// Leaves the page with an attachment, or fails.
int decode_node(lsm& tree, int level, ar_page* page) {
  std::lock_guard decoding(page->mutex);
  ar_page_io_wait(page);
  if (int error = ar_page_parse_header(page, tree.io)) return error;
  if (page->type != AR_PAGE_LSM_LEAF && page->type != AR_PAGE_LSM_DIR) {
    return refuse(
        tree, page,
        kiv_format("wrong page type (type=%d, offs=%s)", page->type, place(tree, page).c_str()));
  }
  if (page->attachment) return 0;

  auto node = std::make_unique<lsm_node>();
  node->header = lsm_seg_hdr_from_bytes(ar_page_data(page));
  node->format = tree.format;
  if (int error = lsm_seg_hdr_verify(tree, node->header, page, tree.levels[level].seq)) {
    return error;
  }
  if (int error = decode_entries(tree, page, *node)) return error;
  page->attachment = std::move(node);
  return 0;
}

// All that is not asked of every look-up's every node.
[[gnu::noinline]] int load_node(lsm& tree, int level, ar_page* page) {
  if (int error = decode_node(tree, level, page)) return error;
  const auto* node = ar_page_attached<lsm_node>(page, ar_attachment_kind::tree_node);
  if (node) {
    if (int error = lsm_seg_hdr_verify(tree, node->header, page, tree.levels[level].seq)) {
      return error;
    }
  }
  if (!node || node->format != tree.format) {
    return refuse(tree, page, "page at " + place(tree, page) + " belongs to another map");
  }
  return is_encrypted(node->header) ? require_key(tree) : 0;
}

}  // namespace

uint64_t lsm_node::size() const {
  return sizeof(*this) + arr_mem_tree_size(entries) + leaf_filters.size();
}

int lsm_page_io_wait(lsm& tree, int level, ar_page* page) {
  const auto* node = ar_page_attached<lsm_node>(page, ar_attachment_kind::tree_node);
  if (node && !(page->flags & PG_DAMAGED) && node->header.seq == tree.levels[level].seq &&
      node->header.id == tree.id && node->format == tree.format &&
      (tree.has_key || !is_encrypted(node->header))) {
    return 0;
  }
  const int error = load_node(tree, level, page);
  // A node whose write has failed reads as damage, and a full disk would pass for a bad archive.
  return error == AR_ERR_CORRUPTED && tree.io->write.error ? tree.io->write.error : error;
}

int lsm_page_read(lsm& tree, int level, ar_page_ref& page, uint64_t offset) {
  page = ar_page_read_async(tree.io, offset, LSM_IO_CLASS);
  const int error = lsm_page_io_wait(tree, level, page.get());
  if (error) page.reset();
  return error;
}

int lsm_seg_hdr_verify(const lsm& tree, const lsm_seg_hdr& header, const ar_page* page,
                       uint32_t seq) {
  const auto here = [&] { return place(tree, page); };
  const int encoding = header.payload.encoding & ~LSM_ENCODING_ENCRYPTED;
  std::string why;
  if (header.magic != (page->type == AR_PAGE_LSM_DIR ? LSM_DIR_MAGIC : LSM_LEAF_MAGIC)) {
    char magic[4];
    store_be32(magic, header.magic);
    why = kiv_format("wrong seg magic (type=%d, magic='%.4s', offs=%s)", page->type, magic,
                     here().c_str());
  } else if (header.version > LSM_NODE_VERSION) {
    why = kiv_format("format version (%d) at %s is unknown (%d)", header.version, here().c_str(),
                     LSM_NODE_VERSION);
  } else if (is_encrypted(header) && !tree.cipher.decrypt) {
    return refuse(tree, page, "encrypted tree page at " + here(), AR_ERR_PASSWORD_REQUIRED);
  } else if (encoding > LSM_ENCODING_LZ4) {
    why = kiv_format("encoding (%d) at %s is unknown", encoding, here().c_str());
  } else if (header.seq != seq) {
    why = kiv_format("sequence (%d) at %s is not equal to desired (%d)", header.seq, here().c_str(),
                     seq);
  } else if (header.id != 0 && header.id != tree.id) {
    why = kiv_format("page id (%u) at %s is not equal to desired (%u)", header.id, here().c_str(),
                     tree.id);
  } else if (header.stored_len > LSM_NODE_MAX_SIZE - LSM_NODE_HEADER_SIZE ||
             header.payload.plain_len > LSM_NODE_MAX_SIZE) {
    why = "node at " + here() + " is too long";
  }
  return why.empty() ? 0 : refuse(tree, page, why);
}
