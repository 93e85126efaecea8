#include "libvornik/trees/cursor.h"

#include <algorithm>
#include <utility>

#include "libkiv_io/bug.h"
#include "libkiv_io/coroutine.h"
#include "libvornik/trees/node.h"

namespace {

// What a search that must not wait gives when it meets a page that is being read.
constexpr int kWouldWait = 1;

int damaged(const lsm_ctree_iter& cursor, const char* what) {
  lsm_log(*cursor.tree, KIV_LOG_ERROR, "%s. corruption?", what);
  return AR_ERR_CORRUPTED;
}

lsm_ctree_iter::step& top(lsm_ctree_iter& cursor) { return cursor.path[cursor.depth - 1]; }

void lsm_merge_visit_node_cb(const ar_page* page, lsm_nodes& visited) {
  lsm_nodes_join(visited, page->offset / AR_PAGE_SIZE, lsm_page_node(page).pages());
}

// Of a path whose pages are all loaded.
void pop(lsm_ctree_iter& cursor) {
  ar_page* page = cursor.path[--cursor.depth].page;
  if (cursor.visited) lsm_merge_visit_node_cb(page, *cursor.visited);
  ar_page_put(page);
}

// A merge or a change that fails midway ends all writing, so a writer outlasts a storage that
// stumbles once.
int read_top_again(lsm_ctree_iter& cursor, int error) {
  if (!ar_error_is_io(error)) return error;
  ar_page*& page = top(cursor).page;
  const uint64_t offset = page->offset;
  ar_page_put(
      std::exchange(page, ar_page_read_async(cursor.tree->io, offset, LSM_IO_CLASS).release()));
  return lsm_page_io_wait(*cursor.tree, cursor.level, page);
}

int load_top(lsm_ctree_iter& cursor) {
  const int error = lsm_page_io_wait(*cursor.tree, cursor.level, top(cursor).page);
  const bool writes = cursor.tree->io->mode != AR_MODE_READONLY;
  return error && writes ? read_top_again(cursor, error) : error;
}

// Follows an entry of the directory at the top.
int push_child(lsm_ctree_iter& cursor, const lsm_mem_node& entry,
               uint8_t read_flags = LSM_IO_CLASS) {
  if (cursor.depth == LSM_MAX_DEPTH) return damaged(cursor, "max ctree depth exceeded");
  top(cursor).child = entry.index;
  cursor.path[cursor.depth++].page =
      ar_page_read_async(cursor.tree->io, lsm_val2dirval(entry.value), read_flags).release();
  return 0;
}

int compare(const lsm_ctree_iter& cursor, const lsm_mem_node& a, const lsm_mem_node& b) {
  return cursor.tree->format.order.compare(a.head, a.key, b.head, b.key);
}

// The most pages that a leaf takes. Short entries never need a second one.
uint32_t most_pages(const lsm_entry_format& format) {
  constexpr uint32_t kShort = 64;
  const bool is_short = format.key_len != 0 && format.key_len + format.val_len <= kShort;
  return is_short ? 1 : get_nr_pages_for_data(LSM_NODE_MAX_SIZE);
}

// All leaves are equally deep, and those right below the root are all that the tree has. So a leaf
// at the top that is reached too soon has been found through a node in a directory's place.
int check_depth(lsm_ctree_iter& cursor) {
  lsm_level& level = cursor.tree->levels[cursor.level];
  level.depth = std::max(level.depth, cursor.depth);
  bool is_whole = cursor.depth == level.depth;
  if (cursor.depth == 2) {
    const lsm_node& root = lsm_page_node(cursor.path[0].page);
    const uint64_t pages = level.size / AR_PAGE_SIZE - root.pages();
    const uint64_t leaves = root.entries.count;
    is_whole &= pages >= leaves && pages <= leaves * most_pages(cursor.tree->format);
  }
  return is_whole ? 0 : damaged(cursor, "ctree has more levels than a look-up finds");
}

// What the superblock or the directory says of the loaded node at the top must be true of it. A
// misdirected write may have put another one there, which lacks the keys that are searched in it.
int check_place(lsm_ctree_iter& cursor) {
  auto& node = static_cast<lsm_node&>(*top(cursor).page->attachment);
  if (cursor.depth == 1) {
    const uint64_t size = cursor.tree->levels[cursor.level].size;
    if (!node.directory() && size != uint64_t{node.pages()} * AR_PAGE_SIZE) {
      return damaged(cursor, "ctree root is a leaf of a larger tree");
    }
  } else {
    const lsm_ctree_iter::step& parent = cursor.path[cursor.depth - 2];
    lsm_mem_node named;
    lsm_mem_node last;
    arr_mem_tree_at(lsm_page_node(parent.page).entries, parent.child, named);
    if (!lsm_mem_node_last(node.entries, last)) return damaged(cursor, "empty ctree page");
    if (compare(cursor, named, last) != 0) {
      return damaged(cursor, "ctree page ends with a wrong key");
    }
    if (int error = node.directory() ? 0 : check_depth(cursor)) return error;
  }
  node.in_place = true;
  return 0;
}

// Who walks a whole tree has all of it checked. A look-up does it once for each node that is read,
// and leaves an empty one to the search. What is read although it is damaged is taken as it is.
bool is_unchecked(const lsm_ctree_iter& cursor) {
  const ar_page* page = cursor.path[cursor.depth - 1].page;
  const lsm_node& node = lsm_page_node(page);
  if (cursor.visited) return cursor.depth > 1;
  return !node.in_place && node.entries.count != 0 && !(page->flags & PG_DAMAGED);
}

// From `entry` of the directory at the top down to the first, or last, entry below it.
int descend_to_edge(lsm_ctree_iter& cursor, lsm_mem_node entry, bool first) {
  for (;;) {
    if (int error = push_child(cursor, entry)) return error;
    if (int error = load_top(cursor)) return error;
    if (int error = check_place(cursor)) return error;
    const lsm_node& node = lsm_page_node(top(cursor).page);
    arr_mem_tree_at(node.entries, first ? 0 : node.entries.count - 1, entry);
    if (!node.directory()) break;
  }
  cursor.entry = entry;
  return 0;
}

// From the leaf at the top to the near edge of its neighbour, if it has one.
int go_to_neighbour(lsm_ctree_iter& cursor, bool forward) {
  for (pop(cursor); cursor.depth != 0; pop(cursor)) {
    const auto [page, child] = top(cursor);
    lsm_mem_node entry;
    if (arr_mem_tree_at(lsm_page_node(page).entries, forward ? child + 1 : child - 1, entry)) {
      return descend_to_edge(cursor, entry, forward);
    }
  }
  return 0;
}

// The node at the top has no key at or beyond the one that is searched.
int search_beyond(lsm_ctree_iter& cursor, bool forward) {
  if (cursor.depth > 1) return damaged(cursor, "non-root entries not found on deeper levels");
  lsm_mem_node last;
  if (!lsm_mem_node_last(lsm_page_node(top(cursor).page).entries, last)) {
    return damaged(cursor, "empty ctree page");
  }
  if (!forward) return descend_to_edge(cursor, last, false);
  pop(cursor);
  return 0;
}

// Whether an exact search may pass by the leaves that are known to lack its key.
bool uses_leaf_filters(const lsm_ctree_iter& cursor, const lsm_ctree_lookup_req& request) {
  return request.exact && request.key.len == lsm_leaf_filters::kKeyLen &&
         cursor.tree->format.key_len == lsm_leaf_filters::kKeyLen;
}

// Of the loaded leaf at the top.
void note_leaf(lsm_ctree_iter& cursor) {
  if (cursor.depth < 2) return;
  const ar_page* leaf = cursor.path[cursor.depth - 1].page;
  const auto [parent, child] = cursor.path[cursor.depth - 2];
  auto& directory = static_cast<lsm_node&>(*parent->attachment);
  // What an engine reads although it is damaged is nothing to the others, who share the directory.
  if (directory.leaf_filters.knows(child) || leaf->flags & PG_DAMAGED) return;
  // A wrong leaf has to stay an error, and not become one that lacks the key.
  if (check_place(cursor) != 0) return;
  directory.leaf_filters.note(child, directory.entries.count, lsm_page_node(leaf).entries);
}

// Goes down from the page at the top.
int search(lsm_ctree_iter& cursor, const lsm_ctree_lookup_req& request, bool may_wait) {
  const bool forward = request.mode > 0;
  const bool filtered = uses_leaf_filters(cursor, request);
  for (;;) {
    if (!may_wait && top(cursor).page->flags & PG_READING) return kWouldWait;
    if (int error = load_top(cursor)) return error;
    if (is_unchecked(cursor)) {
      if (int error = check_place(cursor)) return error;
    }
    const lsm_node& node = lsm_page_node(top(cursor).page);
    if (!node.directory()) {
      if (filtered) note_leaf(cursor);
      if (lsm_mem_tree_lookup(node.entries, request.mode, request.key, cursor.entry)) return 0;
      if (forward || node.entries.count == 0) return search_beyond(cursor, forward);
      return go_to_neighbour(cursor, false);
    }
    // Backwards too: the first child that reaches the key holds the answer, or follows it.
    lsm_mem_node child;
    if (!lsm_mem_tree_lookup(node.entries, forward ? request.mode : LSM_LOOKUP_GE, request.key,
                             child)) {
      return search_beyond(cursor, forward);
    }
    if (filtered && !node.leaf_filters.may_have(child.index, request.key)) return 0;
    if (int error = push_child(cursor, child, request.read_flags)) return error;
  }
}

void note_result(lsm_ctree_lookup_req& request, lsm_ctree_iter& cursor, int result) {
  if (result >= 0) return;
  request.error = result;
  lsm_ctree_iter_release(cursor);
}

void search_in_background(lsm_ctree_lookup_req& request, lsm_ctree_iter& cursor) {
  ++request.pending;
  const kiv_co_ref searcher = kiv_co_create(kiv_co_ctx(), [&request, &cursor] {
    note_result(request, cursor, search(cursor, request, true));
    if (--request.pending == 0 && request.waiter) kiv_co_wakeup(*request.waiter);
    return 0;
  });
  kiv_co_set_name(*searcher, "archive ctree lookup");
}

}  // namespace

void lsm_ctree_lookup(lsm_ctree_lookup_req& request, lsm_ctree_iter& cursor) {
  lsm& tree = *cursor.tree;
  KIV_ASSERT(kiv_co_is_read_locked(tree.lock));
  lsm_ctree_skip(cursor);
  if (cursor.level < LSM_FIRST_DISK_LEVEL) {
    lsm_mem_tree_lookup(cursor.level == 0 ? tree.c0 : tree.frozen, request.mode, request.key,
                        cursor.entry);
    return;
  }
  if (tree.levels[cursor.level].root == LSM_NO_ROOT) return;

  while (cursor.depth > 1) pop(cursor);
  if (cursor.depth == 0)
    cursor.path[cursor.depth++].page = lsm_get_root(tree, cursor.level).release();
  const int result = search(cursor, request, false);
  if (result == kWouldWait) return search_in_background(request, cursor);
  note_result(request, cursor, result);
}

int lsm_ctree_lookup_wait(lsm_ctree_lookup_req& request) {
  while (request.pending != 0) {
    request.waiter = kiv_current_co();
    kiv_co_wait();
  }
  request.waiter = nullptr;
  return request.error;
}

int lsm_ctree_next_leaf(lsm_ctree_iter& cursor, bool forward) {
  const ar_page_ref left(top(cursor).page);
  const lsm_mem_tree& entries = lsm_page_node(left.get()).entries;
  lsm_mem_node edge;
  arr_mem_tree_at(entries, forward ? entries.count - 1 : 0, edge);

  int error = go_to_neighbour(cursor, forward);
  if (!error && !cursor.entry.empty() &&
      (forward ? compare(cursor, edge, cursor.entry) : compare(cursor, cursor.entry, edge)) >= 0) {
    error = damaged(cursor, "ctree pages are out of order");
  }
  if (error) lsm_ctree_iter_release(cursor);
  return error;
}
