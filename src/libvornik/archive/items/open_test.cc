#include <functional>
#include <optional>
#include <vector>

#include "libvornik/archive/items/items.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/open_item.h"
#include "libvornik/notary.h"
#include "libvornik/testing/content.h"

namespace {

int TryOpen(archive* ar, ar_name name, uint32_t mode) {
  ar_item* item = nullptr;
  const int result = archive_item_open(ar, name, 7, mode, &item);
  EXPECT_EQ(item != nullptr, result == 0);
  return item != nullptr ? archive_item_close(item) : result;
}

constexpr uint32_t kCreate = KIV_O_RDWR | KIV_O_CREAT;

CO_TEST(ItemOpen, TakesTheNamesThatItsOrderHasAPlaceFor) {
  const struct {
    std::string name;
    bool as_path;
    bool as_bytes;
  } cases[] = {
      {"/a/b", true, true},
      {"\xff\xfe", true, true},
      {"a\\\\", true, true},
      {std::string(32756, 'n'), true, true},
      {std::string(32757, 'n'), false, false},
      {"", false, false},
      {"a/", false, true},
      {"a//b", false, true},
      {"a\\", false, true},
  };
  for (const bool plain : {false, true}) {
    ArchiveWithSlice ar;
    if (plain) archive_set_plain_sort(ar);
    Contents stored;
    for (const auto& [name, as_path, as_bytes] : cases) {
      const bool valid = plain ? as_bytes : as_path;
      EXPECT_EQ(Put(ar, name, "x"), valid ? 0 : AR_ERR_INVALID_PARAMS) << name.substr(0, 9);
      if (valid) stored[name] = "x";
    }
    ar.Reopen(AR_MODE_READONLY);
    EXPECT_TRUE(Shown(ar) == stored);
  }
}

CO_TEST(ItemOpen, EveryCallRefusesALoneBackslash) {
  ArchiveWithSlice ar;
  ASSERT_EQ(Put(ar, "a", "x"), 0);
  const std::string bad = "a\\";
  ar_item* item = nullptr;
  ar_item_info info;
  uint32_t slice_id = 0;
  ar_item_list list{.start_name = bad};
  ar_item_versions_list versions{.name = bad};
  for (const int result :
       {archive_item_query(ar, bad, 1, &item), archive_item_query_info(ar, bad, 1, &info),
        archive_item_exists(ar, bad, 1), archive_item_query_slice_range(ar, bad, 1, 1, &slice_id),
        archive_item_link(ar, "b", bad), archive_item_link(ar, bad, "a"),
        archive_item_rename(ar, "b", bad), archive_item_rename(ar, bad, "a"),
        archive_item_del(ar, bad, false), ar_item_list_start(ar, &list),
        ar_item_list_versions_start(ar, &versions)}) {
    EXPECT_EQ(result, AR_ERR_INVALID_PARAMS);
  }
}

CO_TEST(ItemOpen, AnotherSpellingOfANameNeverReplacesIt) {
  ArchiveWithSlice ar;
  ASSERT_EQ(Put(ar, "ab", "first"), 0);
  ASSERT_EQ(Put(ar, "c", "other"), 0);
  NextSlice(ar);
  EXPECT_EQ(Put(ar, "a\\b", "second"), AR_ERR_EXISTS);
  EXPECT_EQ(archive_item_link(ar, "a\\b", "c"), AR_ERR_EXISTS);
  EXPECT_EQ(archive_item_rename(ar, "a\\b", "c"), AR_ERR_EXISTS);
  EXPECT_EQ(archive_item_rename(ar, "a\\b", "ab"), AR_ERR_EXISTS);
  EXPECT_EQ(archive_item_del(ar, "a\\b", false), AR_ERR_NOT_FOUND);
  EXPECT_EQ(TryOpen(ar, "a\\b", KIV_O_RDONLY), AR_ERR_NOT_FOUND);

  ASSERT_EQ(archive_item_del(ar, "ab", false), 0);
  EXPECT_EQ(Put(ar, "a\\b", "second"), 0);
  EXPECT_EQ(Shown(ar), (Contents{{"a\\b", "second"}, {"c", "other"}}));
  EXPECT_EQ(Shown(ar, 1), (Contents{{"ab", "first"}, {"c", "other"}}));
}

CO_TEST(ItemOpen, FollowsItsMode) {
  ArchiveWithSlice ar;
  ASSERT_EQ(Put(ar, "a", "old bytes"), 0);
  ASSERT_EQ(archive_slice_finish(ar), 0);
  EXPECT_EQ(TryOpen(ar, "a", KIV_O_RDONLY), 0);
  EXPECT_EQ(TryOpen(ar, "a", kCreate), AR_ERR_NOT_CURRENT_SLICE);

  ASSERT_EQ(archive_slice_create(ar, AR_SLICE_INCREMENTAL), 0);
  EXPECT_EQ(TryOpen(ar, "b", KIV_O_WRONLY), AR_ERR_NOT_FOUND);
  EXPECT_EQ(TryOpen(ar, "a", kCreate | KIV_O_EXCL), AR_ERR_EXISTS);
  EXPECT_EQ(TryOpen(ar, "b", kCreate | KIV_O_EXCL), 0);
  EXPECT_EQ(TryOpen(ar, "a", KIV_O_WRONLY), 0);
  const ar_item_info info = InfoOf(ar, "a");
  EXPECT_EQ(std::tuple(info.slice_id, info.type, info.completed, info.size, info.data_id),
            std::tuple(2, 7, false, 9, InfoOf(ar, "a", 1).data_id));
  EXPECT_EQ(TryOpen(ar, "a", KIV_O_WRONLY | KIV_O_TRUNC), 0);
  EXPECT_EQ(InfoOf(ar, "a").size, 0);
  EXPECT_EQ(Shown(ar, 1), (Contents{{"a", "old bytes"}}));
  EXPECT_EQ(std::pair(ar.Slice().items_added, ar.Slice().items_changed), std::pair(1U, 1U));
}

CO_TEST(ItemOpen, AllWhoOpenAVersionShareItsRecord) {
  ArchiveWithSlice ar;
  ASSERT_EQ(Put(ar, "a", "x"), 0);
  const ar_item_info stale = InfoOf(ar, "a");
  Patch(ar, "a", 1, "yz");
  ar_item* by_info = archive_item_open_by_info(ar, &stale);
  EXPECT_EQ(archive_item_get_size(by_info), 3);
  const OpenItem item(ar, "a");
  EXPECT_EQ(item, by_info);
  EXPECT_EQ(archive_item_close(by_info), 0);
  EXPECT_EQ(archive_item_exists(ar, "a", 1), 0);
  {
    const OpenStream stream(item, OpenStream::kWrite);
    ASSERT_EQ(stream.Write(3, "!"), 0);
    EXPECT_EQ(InfoOf(ar, "a").size, 4);
    EXPECT_EQ(archive_item_complete(item), AR_ERR_INVALID_PARAMS);
  }
  EXPECT_EQ(archive_item_complete(item), 0);
  EXPECT_EQ(Shown(ar), (Contents{{"a", "xyz!"}}));
}

CO_TEST(ItemOpen, TheTypeOfTheLastWhoOpensToWriteHolds) {
  ArchiveWithSlice ar;
  ASSERT_EQ(Put(ar, "a", "x"), 0);
  {
    const OpenItem reader(ar, "a", 1);
    EXPECT_EQ(TryOpen(ar, "a", kCreate), 0);
    EXPECT_EQ(archive_item_get_type(reader), 7);
  }
  EXPECT_EQ(InfoOf(ar, "a").type, 7);
  EXPECT_EQ(archive_item_complete(OpenItem(ar, "a")), 0);  // Of type 0, and still incomplete.
  ar.Reopen(AR_MODE_READONLY);
  EXPECT_EQ(InfoOf(ar, "a").type, 0);
}

CO_TEST(ItemOpen, TheNextCommitStoresAUserValue) {
  ArchiveWithSlice ar;
  const std::string value(1024, 'v');
  ar_item* item = OpenItem(ar, "a").Release();
  ASSERT_EQ(archive_commit(ar), 0);
  EXPECT_EQ(archive_item_set_user_value(item, value + 'v'), AR_ERR_INVALID_PARAMS);
  EXPECT_EQ(archive_item_set_user_value(item, value), 0);
  ASSERT_EQ(archive_commit(ar), 0);
  archive_cancel(ar);
  archive_item_close(item);
  ar.Abandon();
  ar.Reopen(AR_MODE_READONLY);
  EXPECT_EQ(InfoOf(ar, "a").user_value, value);
}

CO_TEST(ItemOpen, RefusesOneRecordTooMany) {
  ArchiveWithSlice ar;
  ASSERT_EQ(Put(ar, "closed", "x"), 0);
  const ar_item_info closed = InfoOf(ar, "closed");
  std::vector<ar_item*> items;
  while (items.size() < AR_MAX_OPEN_ITEMS) {
    items.push_back(OpenItem(ar, std::to_string(items.size())).Release());
  }
  ar_stream* stream = nullptr;
  EXPECT_EQ(TryOpen(ar, "new", kCreate), AR_ERR_TOO_MANY_FILES);
  EXPECT_EQ(TryOpen(ar, "closed", kCreate), AR_ERR_TOO_MANY_FILES);
  EXPECT_EQ(TryOpen(ar, "closed", KIV_O_RDONLY), AR_ERR_TOO_MANY_FILES);
  EXPECT_EQ(archive_item_open_by_info(ar, &closed), nullptr);
  EXPECT_EQ(archive_item_get_write_stream(items[0], 1, &stream), AR_ERR_TOO_MANY_FILES);
  EXPECT_FALSE(archive_item_has_stream(items[0], 1));
  EXPECT_EQ(TryOpen(ar, "5", kCreate), 0);
  for (ar_item* item : items) ASSERT_EQ(archive_item_close(item), 0);
  EXPECT_EQ(Shown(ar), (Contents{{"closed", "x"}}));
  EXPECT_EQ(InfoOf(ar, "new").data_id, 0);
}

// Every change there is, of the complete item "done" and of an open one with a write stream.
std::vector<std::function<int()>> AllChanges(archive* ar, ar_item* item, ar_stream* stream) {
  return {
      [=] { return TryOpen(ar, "new", kCreate); },
      [=] { return archive_item_link(ar, "new", "done"); },
      [=] { return archive_item_rename(ar, "new", "done"); },
      [=] { return archive_item_del(ar, "done", true); },
      [=] { return archive_item_set_user_value(item, "value"); },
      [=] { return archive_item_complete(item); },
      [=] { return archive_item_del_stream(item, 1); },
      [=] { return archive_notary_item_add(item, std::array<uint8_t, 32>{}); },
      [=] { return archive_stream_write(stream, 0, "late", 4, 0); },
      [=] { return archive_stream_truncate(stream, 1); },
      [=] { return archive_stream_punch_hole(stream, 0, 2); },
      [=] {
        ar_stream* another = nullptr;
        return archive_item_get_write_stream(item, 2, &another);
      },
  };
}

CO_TEST(ItemOpen, AChangeThatWaitedWhileItsSliceWasFinishedChangesNothing) {
  ArchiveWithSlice ar;
  ASSERT_EQ(Put(ar, "done", "bytes"), 0);
  Patch(ar, "open", 0, "second", 1);
  const OpenItem item(ar, "open");
  const OpenStream stream(item, OpenStream::kWrite);
  ASSERT_EQ(stream.Write(0, "early"), 0);

  // The finish waits for this transaction, and all changes wait for the finish.
  std::optional<ar_transaction> in_the_way(ar.get());
  std::vector<kiv_co_ref> waiting{spawn([&] { EXPECT_EQ(archive_slice_finish(ar), 0); })};
  settle();
  for (const auto& change : AllChanges(ar, item, stream)) {
    waiting.push_back(spawn([change] { EXPECT_EQ(change(), AR_ERR_NOT_CURRENT_SLICE); }));
  }
  settle();
  in_the_way.reset();
  for (const kiv_co_ref& coroutine : waiting) kiv_co_join(coroutine);
  EXPECT_EQ(archive_commit(ar), 0);
  EXPECT_EQ(Shown(ar), (Contents{{"done", "bytes"}}));
  EXPECT_EQ(stream.ReadAll(), "early");
}

CO_TEST(ItemOpen, FrozenItemsCanNeitherBeChangedNorOpened) {
  ArchiveWithSlice ar;
  ASSERT_EQ(Put(ar, "done", "bytes"), 0);
  const OpenItem item(ar, "open");
  const OpenStream stream(item, OpenStream::kWrite);
  ar->items->set_frozen(true);
  for (const auto& change : AllChanges(ar, item, stream)) {
    EXPECT_EQ(change(), AR_ERR_INVALID_PARAMS);
  }
  EXPECT_EQ(TryOpen(ar, "done", KIV_O_RDONLY), AR_ERR_INVALID_PARAMS);
  ar->items->set_frozen(false);
  EXPECT_EQ(Shown(ar), (Contents{{"done", "bytes"}}));
}

CO_TEST(ItemOpen, AReaderCannotChangeASliceThatWasLeftOpen) {
  ArchiveWithSlice ar;
  ASSERT_EQ(Put(ar, "a", "bytes"), 0);
  ASSERT_EQ(archive_notary_item_add(OpenItem(ar, "a", 1), std::array<uint8_t, 32>{}), 0);
  ar.Reopen(AR_MODE_READONLY);
  const ar_item_batch batch{1, {InfoOf(ar, "a")}};
  EXPECT_EQ(TryOpen(ar, "a", kCreate), AR_ERR_READ_ONLY);
  EXPECT_EQ(archive_item_del(ar, "a", false), AR_ERR_READ_ONLY);
  EXPECT_EQ(archive_item_del_batch(ar, &batch, nullptr), AR_ERR_READ_ONLY);
  EXPECT_EQ(archive_item_undo(OpenItem(ar, "a", 1).Release()), AR_ERR_READ_ONLY);
  EXPECT_EQ(archive_notary_tree_complete(ar, 1, {}), AR_ERR_READ_ONLY);
  std::array<uint8_t, 32> root;
  EXPECT_EQ(archive_notary_tree_root(ar, root), 0);
  EXPECT_EQ(Shown(ar), (Contents{{"a", "bytes"}}));
}

}  // namespace
