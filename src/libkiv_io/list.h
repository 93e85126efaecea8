// Intrusive lists: the links lie inside the elements, so nothing here allocates.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>

// The record whose `member` is `*field`; null for null.
template <class Record, class Field>
Record* kiv_container_of(Field* field, Field Record::*member) {
  if (!field) return nullptr;
  // A pointer to a data member is its offset, and unlike offsetof it serves every kind of class.
  return reinterpret_cast<Record*>(reinterpret_cast<char*>(field) -
                                   std::bit_cast<std::ptrdiff_t>(member));
}

// What the links of a deleted element hold, so that following one faults at a telling address.
inline constexpr std::uintptr_t CD_LIST_POISON_NEXT = 0x112233;
inline constexpr std::uintptr_t CD_LIST_POISON_PREV = 0x445566;

// The head of a circular list, or an element's link. Born empty.
struct cd_list {
  cd_list() = default;
  cd_list(const cd_list&) = delete;
  cd_list& operator=(const cd_list&) = delete;

  cd_list* next = this;
  cd_list* prev = this;
};

inline cd_list* cd_list_init(cd_list* head) { return head->next = head->prev = head; }
inline bool cd_list_empty(const cd_list* head) { return head->next == head; }

inline void __cd_list_add(cd_list* entry, cd_list* prev, cd_list* next) {
  next->prev = entry;
  entry->next = next;
  entry->prev = prev;
  prev->next = entry;
}
inline void cd_list_add(cd_list* entry, cd_list* head) { __cd_list_add(entry, head, head->next); }
inline void cd_list_add_tail(cd_list* entry, cd_list* head) {
  __cd_list_add(entry, head->prev, head);
}

inline void __cd_list_del(cd_list* prev, cd_list* next) {
  next->prev = prev;
  prev->next = next;
}
// Unlinks and poisons the entry.
inline void cd_list_del(cd_list* entry) {
  __cd_list_del(entry->prev, entry->next);
  entry->next = std::bit_cast<cd_list*>(CD_LIST_POISON_NEXT);
  entry->prev = std::bit_cast<cd_list*>(CD_LIST_POISON_PREV);
}
// Unlinks the entry and leaves it empty, so that it may be deleted again.
inline void cd_list_del_init(cd_list* entry) {
  __cd_list_del(entry->prev, entry->next);
  cd_list_init(entry);
}

inline void cd_list_move(cd_list* entry, cd_list* head) {
  __cd_list_del(entry->prev, entry->next);
  cd_list_add(entry, head);
}
inline void cd_list_move_tail(cd_list* entry, cd_list* head) {
  __cd_list_del(entry->prev, entry->next);
  cd_list_add_tail(entry, head);
}

// Moves all elements of `list`, in order, to the front of `head`.
inline void cd_list_splice(cd_list* list, cd_list* head) {
  if (cd_list_empty(list)) return;
  __cd_list_del(list->prev, head->next);
  __cd_list_del(head, list->next);
  cd_list_init(list);
}
// Moves all elements of `list`, in order, to the back of `head`.
inline void cd_list_splice_tail(cd_list* list, cd_list* head) { cd_list_splice(list, head->prev); }

// The first element of a list whose elements are linked through `link`; null if it is empty.
template <class Record>
Record* cd_list_first(const cd_list* head, cd_list Record::*link) {
  return cd_list_empty(head) ? nullptr : kiv_container_of(head->next, link);
}

// The elements for a loop, whose body may unlink or free the current one but no other:
//
//     for (request& each : cd_list_items(&requests, &request::link)) …
template <class Record>
class cd_list_items {
 public:
  class iterator {
   public:
    iterator(cd_list* at, cd_list Record::*link) : at_(at), next_(at->next), link_(link) {}
    Record& operator*() const { return *kiv_container_of(at_, link_); }
    iterator& operator++() { return *this = iterator(next_, link_); }
    bool operator==(const cd_list* head) const { return at_ == head; }

   private:
    cd_list* at_;
    cd_list* next_;
    cd_list Record::*link_;
  };

  cd_list_items(const cd_list* head, cd_list Record::*link) : head_(head), link_(link) {}
  iterator begin() const { return iterator(head_->next, link_); }
  const cd_list* end() const { return head_; }

 private:
  const cd_list* head_;
  cd_list Record::*link_;
};

// An element of a list whose head is a single pointer, as a hash table's buckets want it.
struct cd_hlist_node {
  cd_hlist_node* next = nullptr;
  cd_hlist_node** pprev = nullptr;  // The pointer that points to this node.
};
struct cd_hlist {
  cd_hlist_node* first = nullptr;
};

inline void cd_hlist_node_init(cd_hlist_node* node) { *node = {}; }
inline void cd_hlist_add_head(cd_hlist_node* node, cd_hlist* head) {
  *node = {head->first, &head->first};
  if (node->next) node->next->pprev = &node->next;
  head->first = node;
}
// Unlinks the node, if it is linked.
inline void __cd_hlist_del(cd_hlist_node* node) {
  if (!node->pprev) return;
  *node->pprev = node->next;
  if (node->next) node->next->pprev = node->pprev;
}
// Unlinks and poisons the node.
inline void cd_hlist_del(cd_hlist_node* node) {
  __cd_hlist_del(node);
  node->next = std::bit_cast<cd_hlist_node*>(CD_LIST_POISON_NEXT);
  node->pprev = std::bit_cast<cd_hlist_node**>(CD_LIST_POISON_PREV);
}
