#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/open_item.h"
#include "libvornik/upkeep.h"

namespace {

// "name@slice" for each entry, with '-' after a deleted and '?' after an incomplete one; or the
// text of the failure.
template <class List>
std::string Walk(List& list, int found, int (*next)(List*)) {
  std::string text;
  for (; found > 0; found = next(&list)) {
    const ar_item_info& item = list.item;
    text += (text.empty() ? "" : " ") + item.name + '@' + std::to_string(item.slice_id);
    text += std::string(item.deleted, '-') + std::string(!item.completed, '?');
  }
  return found < 0 ? ar_strerror(found) : text;
}

std::string Items(archive* ar, ar_item_list list) {
  return Walk(list, ar_item_list_start(ar, &list), ar_item_list_next);
}

std::string Versions(archive* ar, ar_item_versions_list list) {
  return Walk(list, ar_item_list_versions_start(ar, &list), ar_item_list_versions_next);
}

std::string Links(archive* ar, uint64_t data_id, uint32_t slice_id) {
  ar_item_link_list list;
  return Walk(list, ar_item_link_list_start(ar, data_id, slice_id, &list), ar_item_link_list_next);
}

int SliceInRange(archive* ar, ar_name name, uint32_t first, uint32_t last) {
  uint32_t slice_id = 0;
  const int result = archive_item_query_slice_range(ar, name, first, last, &slice_id);
  return result < 0 ? result : static_cast<int>(slice_id);
}

// Slices 1 to 3 are one chain, and 4, which is open, is another.
struct History : ArchiveWithSlice {
  History() {
    for (const char* name : {"gone", "half", "kept", "new"}) EXPECT_EQ(Put(get(), name, name), 0);
    NextSlice(get());
    EXPECT_EQ(archive_item_del(get(), "gone", false), 0);
    EXPECT_EQ(Put(get(), "new", "2"), 0);
    NextSlice(get());
    OpenItem(get(), "half");
    EXPECT_EQ(archive_item_link(get(), "link", "kept"), 0);
    NextSlice(get(), AR_SLICE_FULL);
    EXPECT_EQ(Put(get(), "new", "4"), 0);
  }
};

CO_TEST(ItemLists, ShowWhatTheirFlagsAskFor) {
  History ar;
  const std::pair<ar_item_list, const char*> cases[] = {
      {{.slice_id = 1}, "gone@1 half@1 kept@1 new@1"},
      {{.slice_id = 3}, "kept@1 link@3 new@2"},
      {{}, "new@4"},
      {{.slice_id = 5}, "Not found"},
      {{.start_name = "l", .slice_id = 3}, "link@3 new@2"},
      {{.slice_id = 3, .show_deleted = true}, "gone@2- kept@1 link@3 new@2"},
      {{.show_deleted = true}, "new@4"},
      {{.slice_id = 3, .show_incomplete = true}, "half@3? kept@1 link@3 new@2"},
      {{.slice_id = 3, .show_last_complete_version = true}, "half@1 kept@1 link@3 new@2"},
      {{.slice_id = 2, .start_slice_id = 2, .show_changes = true}, "gone@2- new@2"},
      {{.slice_id = 3, .start_slice_id = 3, .show_changes = true}, "half@3? link@3"},
      {{.slice_id = 4, .start_slice_id = 3, .show_changes = true}, "Invalid parameters"},
      {{.show_incomplete = true, .show_last_complete_version = true}, "Invalid parameters"},
  };
  for (const auto& [list, expected] : cases) EXPECT_EQ(Items(ar, list), expected);
}

CO_TEST(ItemLists, ADeletedItemOpensWithTheBytesThatItHad) {
  ArchiveWithSlice ar;
  ASSERT_EQ(Put(ar, "a", "old"), 0);
  NextSlice(ar);
  ASSERT_EQ(archive_item_rename(ar, "b", "a"), 0);
  Patch(ar, "b", 0, "new");
  ar_item_list list{.show_deleted = true};
  ASSERT_EQ(ar_item_list_start(ar, &list), 1);
  ASSERT_TRUE(list.item.deleted);
  ar_item* item = archive_item_open_by_info(ar, &list.item);
  EXPECT_EQ(OpenStream(item, OpenStream::kRead).ReadAll(), "old");
  EXPECT_EQ(archive_item_close(item), 0);
}

CO_TEST(ItemLists, ADeletedItemOpensAsTheVersionThatIsListed) {
  ArchiveWithSlice ar;
  ASSERT_EQ(Put(ar, "a", "whole"), 0);
  NextSlice(ar);
  ASSERT_EQ(OpenStream(OpenItem(ar, "a"), OpenStream::kWrite).Write(0, "half"), 0);
  NextSlice(ar);
  ASSERT_EQ(archive_item_del(ar, "a", false), 0);
  const std::pair<ar_item_list, const char*> cases[] = {
      {{.show_deleted = true, .show_last_complete_version = true}, "whole"},
      {{.show_deleted = true, .show_incomplete = true}, "halfe"},
  };
  for (auto [list, bytes] : cases) {
    ASSERT_EQ(ar_item_list_start(ar, &list), 1);
    ar_item* item = archive_item_open_by_info(ar, &list.item);
    EXPECT_EQ(OpenStream(item, OpenStream::kRead).ReadAll(), bytes);
    EXPECT_EQ(archive_item_close(item), 0);
    ar_item_list_release(&list);
  }
}

CO_TEST(ItemLists, ChildrenEndWhereTheirFolderDoes) {
  ArchiveWithSlice ar;
  for (const char* name : {"d", "d/z", "d/a", "d/a/deep", "e", "e/x"})
    ASSERT_EQ(Put(ar, name, ""), 0);
  EXPECT_EQ(Items(ar, {.parent_name = "d/", .show_children = true}), "d/a@1 d/z@1 d/a/deep@1");
  EXPECT_EQ(Items(ar, {.parent_name = "d/", .show_direct_children = true}), "d/a@1 d/z@1");
  EXPECT_EQ(Items(ar, {.show_direct_children = true}), "d@1 e@1");
  EXPECT_EQ(Items(ar, {.parent_name = "c/", .show_children = true}), "");

  ArchiveWithSlice plain;
  archive_set_plain_sort(plain);
  EXPECT_EQ(Items(plain, {.show_children = true}), "Invalid parameters");
  EXPECT_EQ(archive_item_del(plain, "d", true), AR_ERR_INVALID_PARAMS);
}

CO_TEST(ItemLists, TellOfVersionsAndLinks) {
  History ar;
  EXPECT_EQ(Versions(ar, {.name = "new"}), "new@4 new@2 new@1");
  EXPECT_EQ(Versions(ar, {.name = "new", .slice_id = 3}), "new@2 new@1");
  EXPECT_EQ(Versions(ar, {.name = "gone"}), "gone@1");
  EXPECT_EQ(Versions(ar, {.name = "gone", .show_deleted = true}), "gone@2- gone@1");
  EXPECT_EQ(Versions(ar, {.name = "half", .show_incomplete = true}), "half@3? half@1");

  const uint64_t kept = InfoOf(ar, "kept", 1).data_id;
  EXPECT_EQ(Links(ar, kept, 3), "link@3 kept@1");
  EXPECT_EQ(Links(ar, kept, 4), "");
  EXPECT_EQ(Links(ar, InfoOf(ar, "new", 4).data_id, 99), "new@4");
  EXPECT_EQ(Links(ar, InfoOf(ar, "new", 1).data_id, 3), "new@2");
  EXPECT_EQ(archive_item_has_links(ar, kept, 2, 3), 1);
  EXPECT_EQ(archive_item_has_links(ar, kept, 2, 2), 0);
  std::string name;
  EXPECT_EQ(archive_item_query_name_by_item_id(ar, kept, 2, &name), AR_ERR_NOT_FOUND);
  EXPECT_EQ(archive_item_query_name_by_item_id(ar, kept, 3, &name), 0);
  EXPECT_EQ(name, "link");

  EXPECT_EQ(archive_item_exists(ar, "half", 2), 1);
  EXPECT_EQ(archive_item_exists(ar, "half", 3), 0);
  EXPECT_EQ(SliceInRange(ar, "new", 1, 3), 2);
  EXPECT_EQ(SliceInRange(ar, "gone", 1, 4), 1);
  EXPECT_EQ(SliceInRange(ar, "gone", 2, 4), AR_ERR_NOT_FOUND);
}

CO_TEST(ItemLists, OneThatARemovalOvertakesFailsAndItsItemsDoNotReadAsHoles) {
  const TestStorage storage;
  const TestArchive ar(storage);
  BackUp(ar, {{"a", "one"}, {"b", "one"}, {"c", "one"}});
  BackUp(ar, {{"a", "two"}, {"b", "two"}}, AR_SLICE_INCREMENTAL);
  ar_item_list kept{.slice_id = 1};
  ar_item_list doomed{.slice_id = 2};
  ASSERT_EQ(ar_item_list_start(ar, &kept), 1);
  ASSERT_EQ(ar_item_list_start(ar, &doomed), 1);
  ASSERT_EQ(archive_slice_rm(ar, 2, nullptr), 0);

  for (const auto& [list, result] : {std::pair{&kept, 3}, {&doomed, AR_ERR_NOT_FOUND}}) {
    ar_item* item = archive_item_open_by_info(ar, &list->item);
    char bytes[3];
    EXPECT_EQ(archive_item_read_simple(item, 0, 0, bytes, sizeof bytes), result);
    EXPECT_EQ(archive_item_close(item), 0);
    EXPECT_EQ(ar_item_list_next(list), std::min(result, 1));
    ar_item_list_release(list);
  }
}

CO_TEST(ItemLists, ANumberThatWasNeverGivenIsNotTheNewestSlice) {
  const TestStorage storage;
  const TestArchive ar(storage);
  const auto expect_nothing = [&](uint32_t slice_id) {
    std::string bytes;
    ar_item_info info;
    EXPECT_EQ(Shown(ar, slice_id), (Contents{{"", ar_strerror(AR_ERR_NOT_FOUND)}}));
    EXPECT_EQ(Get(ar, "a", slice_id, &bytes), AR_ERR_NOT_FOUND);
    EXPECT_EQ(archive_item_query_info(ar, "a", slice_id, &info), AR_ERR_NOT_FOUND);
    EXPECT_EQ(archive_item_exists(ar, "a", slice_id), AR_ERR_NOT_FOUND);
  };
  const char* const backups[] = {"one", "two", "three"};
  for (uint32_t slice_id = 1; slice_id <= 3; ++slice_id) {
    expect_nothing(slice_id);
    expect_nothing(99);
    BackUp(ar, {{"a", backups[slice_id - 1]}},
           slice_id == 1 ? AR_SLICE_FULL : AR_SLICE_INCREMENTAL);
    for (uint32_t id = 1; id <= slice_id; ++id) {
      EXPECT_EQ(Shown(ar, id), (Contents{{"a", backups[id - 1]}}));
    }
    EXPECT_EQ(Shown(ar), (Contents{{"a", backups[slice_id - 1]}}));
  }
}

CO_TEST(ItemLists, WhatARemovedSliceHasLeftBehindIsNoBackup) {
  History ar;
  ar_slice second;
  ASSERT_EQ(archive_slice_query(ar, 2, &second), 0);
  second.deleted = true;
  for (const bool record_has_gone : {false, true}) {
    ar_transaction transaction(ar);
    ASSERT_EQ(record_has_gone ? ar->slices->erase(2) : ar->slices->store(second), 0);
    ASSERT_EQ(transaction.finish(ar->slices->recount()), 0);
    ar_item* item = nullptr;
    ar_item_info info;
    EXPECT_EQ(Items(ar, {.slice_id = 2}), "Not found");
    EXPECT_EQ(archive_item_query(ar, "new", 2, &item), AR_ERR_NOT_FOUND);
    EXPECT_EQ(archive_item_query_info(ar, "new", 2, &info), AR_ERR_NOT_FOUND);
    EXPECT_EQ(archive_item_exists(ar, "new", 2), AR_ERR_NOT_FOUND);
    EXPECT_EQ(Versions(ar, {.name = "new"}), "new@4 new@2 new@1");
    EXPECT_EQ(SliceInRange(ar, "new", 1, 3), 3);
    EXPECT_EQ(Shown(ar, 3)["new"], "2");
  }
}

}  // namespace
