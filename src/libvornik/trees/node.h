// Reading the nodes of a level's tree. A node is decoded once, and stays with its first page in the
// cache, where all who have opened the same archive find it.
#pragma once

#include <cstdint>

#include "libvornik/packing/node.h"
#include "libvornik/trees/leaf_filters.h"
#include "libvornik/trees/lsm.h"

struct lsm_node final : ar_page_attachment {
  lsm_node() : ar_page_attachment(ar_attachment_kind::tree_node) {}
  uint64_t size() const override;

  bool directory() const { return header.magic == LSM_DIR_MAGIC; }
  uint32_t pages() const { return get_nr_pages_for_data(LSM_NODE_HEADER_SIZE + header.stored_len); }

  lsm_seg_hdr header;
  bool in_place = false;    // A cursor has found what names it to be right.
  lsm_entry_format format;  // What its entries were checked against.
  lsm_mem_tree entries;
  lsm_leaf_filters leaf_filters;  // Of a directory.
};

// The node of a page for which `lsm_page_io_wait` has succeeded.
inline const lsm_node& lsm_page_node(const ar_page* page) {
  return static_cast<const lsm_node&>(*page->attachment);
}

// Waits for the page, decodes its node unless that is done, and checks that it belongs to the tree
// that `level` has now. An encrypted one needs the key, also when it is decoded already.
int lsm_page_io_wait(lsm& tree, int level, ar_page* page);
// Reads the page first. After a failure `page` is none.
int lsm_page_read(lsm& tree, int level, ar_page_ref& page, uint64_t offset);
// 0, AR_ERR_CORRUPTED, or AR_ERR_PASSWORD_REQUIRED if the tree has no cipher for it.
int lsm_seg_hdr_verify(const lsm& tree, const lsm_seg_hdr& header, const ar_page* page,
                       uint32_t seq);
