// An intrusive red-black tree.
//
// The searches take `compare(node, key)`, which is negative if the key belongs to the left of the
// node, positive if to its right, and 0 if they are equal. `kiv_container_of` leads from a node to
// its record.
#pragma once

#include <cstdint>

#include "platform/export.h"

struct rb_node {
  std::uintptr_t parent_and_colour = 0;  // Bit 0 is set in a black node.
  rb_node* right = nullptr;
  rb_node* left = nullptr;
};

struct rb_tree {
  rb_node* root = nullptr;
};

inline void rb_init(rb_tree* tree) { tree->root = nullptr; }

// The leftmost node, and the one after `node`; null if there is none.
TRELVIK_EXPORT rb_node* rb_first(const rb_tree* tree);
TRELVIK_EXPORT rb_node* rb_next(const rb_node* node);

// Hangs `node` into the empty place `link` of `parent`; `rb_insert_fixup` must follow.
inline void rb_tree_insert(rb_node* parent, rb_node** link, rb_node* node) {
  *node = {reinterpret_cast<std::uintptr_t>(parent), nullptr, nullptr};
  *link = node;
}
TRELVIK_EXPORT void rb_insert_fixup(rb_tree* tree, rb_node* node);
TRELVIK_EXPORT void rb_delete(rb_tree* tree, rb_node* node);

// Calls `free_node` for every node in order, without rebalancing. The tree needs `rb_init` then.
TRELVIK_EXPORT void rb_destroy(rb_tree* tree, void (*free_node)(rb_node*));

// Descends from `node` (not null) to a match or to where the way ends, leaves that node in `node`
// and returns its comparison.
template <class Compare, class Key>
int rb_lookup_(rb_node*& node, Compare compare, const Key& key) {
  for (;;) {
    const int order = compare(node, key);
    rb_node* child = order < 0 ? node->left : node->right;
    if (order == 0 || !child) return order;
    node = child;
  }
}

// A node equal to the key, or null.
template <class Compare, class Key>
rb_node* rb_search_node(const rb_tree* tree, Compare compare, const Key& key) {
  rb_node* node = tree->root;
  return node && rb_lookup_(node, compare, key) == 0 ? node : nullptr;
}

// A node equal to the key, else the first beyond it, else null.
template <class Compare, class Key>
rb_node* rb_find_next_or_eq(const rb_tree* tree, Compare compare, const Key& key) {
  rb_node* node = tree->root;
  return node && rb_lookup_(node, compare, key) > 0 ? rb_next(node) : node;
}

// Inserts `node` in any case, in front of all equal ones. Returns one of those, or null if the key
// is new.
template <class Compare, class Key>
rb_node* rb_insert_node(rb_tree* tree, rb_node* node, Compare compare, const Key& key) {
  rb_node* equal = nullptr;
  rb_node* parent = nullptr;
  rb_node** link = &tree->root;
  while (*link) {
    parent = *link;
    const int order = compare(parent, key);
    if (order == 0) equal = parent;
    link = order > 0 ? &parent->right : &parent->left;
  }
  rb_tree_insert(parent, link, node);
  rb_insert_fixup(tree, node);
  return equal;
}
