#include <functional>
#include <optional>

#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/open_item.h"
#include "libvornik/archive/testing/validate.h"
#include "libvornik/maps/name_map.h"
#include "libvornik/testing/content.h"
#include "libvornik/testing/name_entry.h"

namespace {

// Slice 1 holds "a" and "b", linked; slice 2 is open.
struct TwoLinkedNames : ArchiveWithSlice {
  TwoLinkedNames() {
    EXPECT_EQ(Put(get(), "a", "old bytes"), 0);
    EXPECT_EQ(archive_item_link(get(), "b", "a"), 0);
    NextSlice(get());
  }
};

// As the name map has it, whatever is open.
ar_item_info Stored(archive* ar, const std::string& name) {
  ar_item_versions_list versions{.name = name, .show_incomplete = true};
  EXPECT_EQ(ar_item_list_versions_start(ar, &versions), 1);
  return versions.item;
}

// The ways in which "b" comes into the open slice; afterwards "c" or "b" must read what "b" did.
const struct {
  const char* name;
  std::function<void(archive*)> touch;
} kTouches[] = {
    {"b", [](archive* ar) { EXPECT_EQ(archive_item_complete(OpenItem(ar, "b")), 0); }},
    {"c", [](archive* ar) { EXPECT_EQ(archive_item_rename(ar, "c", "b"), 0); }},
    {"c", [](archive* ar) { EXPECT_EQ(archive_item_link(ar, "c", "b"), 0); }},
};

CO_TEST(Links, ANameWhoseDataHasGoneOnKeepsItsOwnVersion) {
  const std::function<int(ar_item*, ar_stream*)> changes[] = {
      [](ar_item*, ar_stream* stream) { return archive_stream_write(stream, 0, "NEW", 3, 0); },
      [](ar_item*, ar_stream* stream) { return archive_stream_truncate(stream, 2); },
      [](ar_item*, ar_stream* stream) { return archive_stream_punch_hole(stream, 0, 2); },
      [](ar_item* item, ar_stream*) { return archive_item_set_user_value(item, "value"); },
      [](ar_item* item, ar_stream*) {
        return OpenStream(item, OpenStream::kWrite, 1).Write(0, "1");
      },
  };
  enum { kStillOpen, kClosed, kSliceBefore };
  for (const auto& change : changes) {
    for (const auto& [name, touch] : kTouches) {
      for (const int stage : {kStillOpen, kClosed, kSliceBefore}) {
        SCOPED_TRACE(testing::Message() << &change - changes << name << stage);
        TwoLinkedNames ar;
        std::optional<OpenItem> a(std::in_place, ar, "a");
        std::optional<OpenStream> stream(std::in_place, *a, OpenStream::kWrite);
        ASSERT_EQ(change(*a, *stream), 0);
        const std::string changed = stream->ReadAll();
        if (stage != kStillOpen) stream.reset(), a.reset();
        if (stage == kSliceBefore) NextSlice(ar);
        touch(ar);
        stream.reset(), a.reset();

        const ar_item_info info = InfoOf(ar, name);
        EXPECT_EQ(std::pair(info.streams.size(), info.user_value.size()), std::pair(1UL, 0UL));
        EXPECT_EQ(Shown(ar)[name], "old bytes");
        // Nor does a change of the one reach the other from now on.
        Patch(ar, name, 0, "???");
        EXPECT_EQ(OpenStream(OpenItem(ar, "a", AR_LATEST_SLICE), OpenStream::kRead).ReadAll(),
                  changed);
        EXPECT_EQ(Shown(ar, 1), (Contents{{"a", "old bytes"}, {"b", "old bytes"}}));
      }
    }
  }
}

CO_TEST(Links, ANameWhoseDataIsUnchangedJoinsTheOthersAndFollowsThem) {
  for (const auto& [name, touch] : kTouches) {
    for (const bool stays_open : {false, true}) {
      TwoLinkedNames ar;
      std::optional<OpenItem> a(std::in_place, ar, "a");
      if (!stays_open) a.reset();
      touch(ar);
      Patch(ar, "a", 9, " and more");
      a.reset();
      for (const char* each : {"a", name}) {
        EXPECT_TRUE(Stored(ar, each).linked) << each;
        EXPECT_EQ(Shown(ar)[each], "old bytes and more");
      }
    }
  }
}

CO_TEST(Links, ALinkToAnOpenItemHasWhatIsWrittenBeforeAndAfter) {
  ArchiveWithSlice ar;
  const OpenItem item(ar, "a");
  {
    const OpenStream stream(item, OpenStream::kWrite);
    ASSERT_EQ(stream.Write(0, "one"), 0);
    ASSERT_EQ(archive_item_link(ar, "b", "a"), 0);
    EXPECT_EQ(Stored(ar, "b").size, 3);
    ASSERT_EQ(archive_item_link(ar, "c", "b"), 0);
    ASSERT_EQ(stream.Write(3, "two"), 0);
  }
  ASSERT_EQ(archive_item_complete(item), 0);
  ASSERT_EQ(archive_item_rename(ar, "d", "c"), 0);
  EXPECT_TRUE(Stored(ar, "d").linked);
  EXPECT_EQ(Shown(ar), (Contents{{"a", "onetwo"}, {"b", "onetwo"}, {"d", "onetwo"}}));
  EXPECT_EQ(std::pair(ar.Slice().items_added, ar.Slice().items_changed), std::pair(3U, 1U));
}

CO_TEST(Links, ARenamedNameStaysDeadAndItsDataGoesWithTheNewOne) {
  ArchiveWithSlice ar;
  ASSERT_EQ(Put(ar, "a", "bytes"), 0);
  {
    const OpenItem item(ar, "a", 1);
    ASSERT_EQ(archive_item_rename(ar, "b", archive_item_get_name(item)), 0);
    EXPECT_EQ(archive_item_get_name(item), "b");
    Patch(ar, "b", 5, "!");
  }
  EXPECT_EQ(Shown(ar), (Contents{{"b", "bytes!"}}));
  EXPECT_FALSE(Stored(ar, "b").linked);
  ASSERT_EQ(archive_item_del(ar, "b", false), 0);
  EXPECT_EQ(ar.Usage().data, 0);
}

// Otherwise n renames would write n squared entries.
CO_TEST(Links, ARenameLeavesTheOtherNamesAloneUnlessTheyChange) {
  ArchiveWithSlice ar;
  ASSERT_EQ(Put(ar, "a", "bytes"), 0);
  for (const char* name : {"b", "c", "d"}) ASSERT_EQ(archive_item_link(ar, name, "a"), 0);
  // "c" shows by a type of its own whether it is written again.
  const auto mark = [&] {
    ar_item_info info = Stored(ar, "c");
    info.type = 77;
    ar_transaction transaction(ar);
    ASSERT_EQ(transaction.finish(PutEntry(ar->maps->items, info)), 0);
  };
  mark();
  ASSERT_EQ(archive_item_rename(ar, "a2", "a"), 0);
  EXPECT_EQ(Stored(ar, "c").type, 0) << "the stream no longer counts as modified";
  mark();
  ASSERT_EQ(archive_item_rename(ar, "b2", "b"), 0);
  EXPECT_EQ(Stored(ar, "c").type, 77);
  EXPECT_TRUE(Stored(ar, "b2").linked);
  EXPECT_EQ(Shown(ar),
            (Contents{{"a2", "bytes"}, {"b2", "bytes"}, {"c", "bytes"}, {"d", "bytes"}}));
  EXPECT_EQ(Validate(ar), 0);
}

CO_TEST(Links, ReplaceOnlyNamesOfOlderSlices) {
  TwoLinkedNames ar;
  ASSERT_EQ(Put(ar, "new", "new bytes"), 0);
  OpenItem(ar, "incomplete");
  for (const auto function : {archive_item_link, archive_item_rename}) {
    EXPECT_EQ(function(ar, "new", "a"), AR_ERR_INVALID_PARAMS);
    EXPECT_EQ(function(ar, "a", "a"), AR_ERR_INVALID_PARAMS);
    EXPECT_EQ(function(ar, "a/", "b"), AR_ERR_INVALID_PARAMS);
    EXPECT_EQ(function(ar, "a", "missing"), AR_ERR_NOT_FOUND);
  }
  EXPECT_EQ(archive_item_rename(ar, "a", "incomplete"), AR_ERR_NOT_FOUND);
  EXPECT_EQ(archive_item_link(ar, "a", "new"), 0);
  EXPECT_EQ(archive_item_rename(ar, "b", "new"), 0);
  EXPECT_EQ(Shown(ar), (Contents{{"a", "new bytes"}, {"b", "new bytes"}}));
}

CO_TEST(Links, ACopyGivesBackAllThatItTookWhenItIsDeletedOrUndone) {
  for (const bool undo : {false, true}) {
    TwoLinkedNames ar;
    Patch(ar, "a", 0, "NEW");
    const ar_space_usage before = ar.Usage();
    Patch(ar, "b", 100, Noise(100'000));
    ASSERT_EQ(
        undo ? archive_item_undo(OpenItem(ar, "b").Release()) : archive_item_del(ar, "b", false),
        0);
    const ar_space_usage after = ar.Usage();
    EXPECT_EQ(std::tie(after.user, after.compressed, after.data),
              std::tie(before.user, before.compressed, before.data));
    EXPECT_EQ(Shown(ar)["b"], undo ? "old bytes" : "");
  }
}

}  // namespace
