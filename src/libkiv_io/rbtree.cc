#include "libkiv_io/rbtree.h"

#include <utility>

namespace {

constexpr std::uintptr_t kBlack = 1;

// The two halves of every case mirror each other, so the side is a parameter.
using Side = rb_node* rb_node::*;
constexpr Side kLeft = &rb_node::left;
constexpr Side kRight = &rb_node::right;

Side opposite(Side side) { return side == kLeft ? kRight : kLeft; }
Side side_of(const rb_node* child, const rb_node* parent) {
  return parent->left == child ? kLeft : kRight;
}

rb_node* parent_of(const rb_node* node) {
  return reinterpret_cast<rb_node*>(node->parent_and_colour & ~kBlack);
}
bool is_red(const rb_node* node) { return node && !(node->parent_and_colour & kBlack); }

void paint(rb_node* node, bool red) {
  node->parent_and_colour = (node->parent_and_colour & ~kBlack) | (red ? 0 : kBlack);
}
void paint_red(rb_node* node) { paint(node, true); }
void paint_black(rb_node* node) { paint(node, false); }

void set_parent(rb_node* node, rb_node* parent) {
  if (node)
    node->parent_and_colour =
        reinterpret_cast<std::uintptr_t>(parent) | (node->parent_and_colour & kBlack);
}

void attach(rb_node* parent, Side side, rb_node* child) {
  parent->*side = child;
  set_parent(child, parent);
}

// Hangs `heir` (or nothing) where `node` hangs.
void replace(rb_tree* tree, const rb_node* node, rb_node* heir) {
  rb_node* parent = parent_of(node);
  (parent ? parent->*side_of(node, parent) : tree->root) = heir;
  set_parent(heir, parent);
}

// Moves `node` down to `side`; its child on the other side comes up.
void rotate(rb_tree* tree, rb_node* node, Side side) {
  rb_node* riser = node->*opposite(side);
  attach(node, opposite(side), riser->*side);
  replace(tree, node, riser);
  attach(riser, side, node);
}

rb_node* leftmost(rb_node* node) {
  while (node && node->left) node = node->left;
  return node;
}

// The paths through `node` (or the empty place) below `parent` lack one black node.
void delete_fixup(rb_tree* tree, rb_node* node, rb_node* parent) {
  while (parent && !is_red(node)) {
    const Side near = side_of(node, parent);
    const Side far = opposite(near);
    if (is_red(parent->*far)) {
      paint_black(parent->*far);
      paint_red(parent);
      rotate(tree, parent, near);
    }
    rb_node* sibling = parent->*far;
    if (!is_red(sibling->left) && !is_red(sibling->right)) {
      paint_red(sibling);
      node = std::exchange(parent, parent_of(parent));
      continue;
    }
    if (!is_red(sibling->*far)) {
      rotate(tree, sibling, far);
      sibling = parent->*far;
    }
    paint(sibling, is_red(parent));
    paint_black(parent);
    paint_black(sibling->*far);
    rotate(tree, parent, near);
    return;
  }
  if (node) paint_black(node);
}

void destroy_subtree(rb_node* node, void (*free_node)(rb_node*)) {
  while (node) {
    destroy_subtree(node->left, free_node);
    free_node(std::exchange(node, node->right));
  }
}

}  // namespace

rb_node* rb_first(const rb_tree* tree) { return leftmost(tree->root); }

rb_node* rb_next(const rb_node* node) {
  if (node->right) return leftmost(node->right);
  while (parent_of(node) && parent_of(node)->right == node) node = parent_of(node);
  return parent_of(node);
}

void rb_insert_fixup(rb_tree* tree, rb_node* node) {
  while (is_red(parent_of(node))) {
    rb_node* parent = parent_of(node);
    rb_node* grandparent = parent_of(parent);
    const Side side = side_of(parent, grandparent);
    paint_red(grandparent);
    if (rb_node* uncle = grandparent->*opposite(side); is_red(uncle)) {
      paint_black(parent);
      paint_black(uncle);
      node = grandparent;
      continue;
    }
    if (side_of(node, parent) != side) rotate(tree, parent, side);
    paint_black(grandparent->*side);
    rotate(tree, grandparent, opposite(side));
    break;
  }
  paint_black(tree->root);
}

void rb_delete(rb_tree* tree, rb_node* node) {
  // A node with two children stays, in the person of its successor, whose own place goes instead.
  rb_node* leaving = node->left && node->right ? leftmost(node->right) : node;
  rb_node* child = leaving->left ? leaving->left : leaving->right;
  rb_node* parent = parent_of(leaving);
  const bool was_black = !is_red(leaving);
  replace(tree, leaving, child);
  if (leaving != node) {
    attach(leaving, kLeft, node->left);
    attach(leaving, kRight, node->right);
    replace(tree, node, leaving);
    paint(leaving, is_red(node));
    if (parent == node) parent = leaving;
  }
  if (was_black) delete_fixup(tree, child, parent);
}

void rb_destroy(rb_tree* tree, void (*free_node)(rb_node*)) {
  destroy_subtree(tree->root, free_node);
}
