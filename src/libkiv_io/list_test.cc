#include "libkiv_io/list.h"

#include <gtest/gtest.h>

namespace {

struct Item {
  char name;
  cd_list link;
};

std::string names(const cd_list& head) {
  std::string text;
  for (const Item& item : cd_list_items(&head, &Item::link)) {
    EXPECT_EQ(item.link.next->prev, &item.link);
    text += item.name;
  }
  return text;
}

TEST(List, AddsMovesSplicesAndDeletes) {
  Item a{'a'}, b{'b'}, c{'c'};
  cd_list first, second;
  cd_list_add(&c.link, &first);
  cd_list_splice(&second, &first);
  cd_list_add_tail(&b.link, &second);
  cd_list_add(&a.link, &second);
  cd_list_splice(&second, &first);
  EXPECT_EQ(names(first) + "|" + names(second), "abc|");
  cd_list_move(&c.link, &second);
  cd_list_splice_tail(&first, &second);
  cd_list_move_tail(&a.link, &second);
  EXPECT_EQ(names(first) + "|" + names(second), "|cba");
  cd_list_del_init(&b.link);
  cd_list_del_init(&b.link);
  cd_list_del(&c.link);
  EXPECT_EQ(names(second), "a");
  EXPECT_EQ(reinterpret_cast<std::uintptr_t>(c.link.next), 0x112233u);
}

TEST(List, AHashListUnlinksFromTheMiddleAndTheFront) {
  cd_hlist head;
  cd_hlist_node nodes[3];
  __cd_hlist_del(&nodes[0]);
  for (cd_hlist_node& node : nodes) cd_hlist_add_head(&node, &head);
  cd_hlist_del(&nodes[1]);
  cd_hlist_del(&nodes[2]);
  EXPECT_EQ(head.first, &nodes[0]);
  cd_hlist_del(&nodes[0]);
  EXPECT_EQ(head.first, nullptr);
}

}  // namespace
