#include "libvornik/trees/filters.h"

#include "libkiv_io/testing/co_test.h"
#include "libvornik/testing/temp_engine.h"
#include "libvornik/trees/testing/number_tree.h"
#include "libvornik/trees/validate.h"

namespace {

// Keys that are so far apart have different places in a small filter.
constexpr uint64_t kApart = uint64_t{1} << 44;

lsm_params Filtered() {
  lsm_params params = NumberTree::Params();
  params.filter_value = [](lsm_kv key) { return load_be(key.data, 5); };
  return params;
}

// The first key that has the filter value of `key`, or what else the look-up gave.
int64_t Select(lsm_iter& iter, uint64_t key) {
  const Number last(key | 0xFFFFFF);
  const lsm_kv limit = last;
  iter.selective = true;
  const int found = lsm_lookup_ge(iter, Number(key), &limit);
  return found > 0 ? load_be64(iter.key.data) : found;
}

void Load(NumberTree& tree, NumberTree& from) {
  ASSERT_EQ(ar_io_write_sync(tree.io), 0);
  ar_io_forget_pages(tree.io);
  ASSERT_EQ(lsm_sb_read(tree, from.Save()), 0);
  ASSERT_EQ(lsm_golomb_sb_parse(tree, lsm_golomb_sb_create(from)), 0);
}

CO_TEST(Filters, SpareTheLevelsThatLackTheKeyAndFollowTheirTrees) {
  TempEngine io;
  NumberTree writer(io, Filtered());
  for (const uint64_t key : {kApart, kApart + 1, 3 * kApart}) writer.Add(key, 0);
  writer.Sink(4);
  writer.Add(2 * kApart, 0);
  writer.Del(3 * kApart);
  writer.Sink(2);
  EXPECT_EQ(writer.golomb->levels[2].record.nr_items, 2u);
  EXPECT_EQ(lsm_golomb_size(writer), 2 * AR_PAGE_SIZE);

  NumberTree tree(io, Filtered());
  Load(tree, writer);
  lsm_iter iter(tree);
  EXPECT_EQ(Select(iter, 0), 0);
  EXPECT_EQ(tree.rd_stats.rd_leaf, 0u);
  EXPECT_EQ(Select(iter, kApart), kApart);
  EXPECT_EQ(tree.rd_stats.rd_leaf, 1u);
  // Level 4 is ruled out now, and must not offer the entry that it stood on.
  EXPECT_EQ(Select(iter, 2 * kApart), 2 * kApart);
  EXPECT_EQ(Select(iter, 3 * kApart), 0);
  EXPECT_EQ(tree.golomb->lookups, 8u);
  EXPECT_EQ(tree.golomb->found, 4u);
  EXPECT_EQ(tree.golomb->false_positives, 0u);

  EXPECT_EQ(lsm_merge_all(tree), 0);
  EXPECT_EQ(lsm_golomb_size(tree), AR_PAGE_SIZE);
  EXPECT_EQ(Select(iter, 2 * kApart), 2 * kApart);
  EXPECT_EQ(Select(iter, 3 * kApart), 0);
  EXPECT_EQ(lsm_clean(tree), 0);
  EXPECT_EQ(lsm_golomb_size(tree), 0u);
}

CO_TEST(Filters, AreSizedForC0TooAndWrittenInChunks) {
  TempEngine io;
  lsm_nodes written;
  lsm_params params = Filtered();
  params.space.persist = [&](uint64_t page, uint32_t count) {
    return lsm_nodes_add(written, page, count), 0;
  };
  NumberTree writer(io, params);
  const uint64_t count = 1 << 20;
  for (uint64_t i = 0; i < count; ++i) lsm_add(writer, Number(i * kApart), Number(0));
  writer.Sink(2);
  const lsm_filter_record& record = writer.golomb->levels[0].record;
  EXPECT_EQ(record.hash_shift, 35);
  // Every gap but the first is 256, which takes ten bits.
  EXPECT_EQ(record.size, count * 10 / 8);
  EXPECT_EQ(written.rbegin()[1].count, 256u);
  EXPECT_EQ(record.extents, (lsm_nodes{{written.rbegin()[1].page, 321}}));

  NumberTree tree(io, Filtered());
  Load(tree, writer);
  lsm_iter iter(tree);
  EXPECT_EQ(Select(iter, (count - 1) * kApart), static_cast<int64_t>((count - 1) * kApart));
}

CO_TEST(Filters, ComeToAnOldTreeByRewritingIt) {
  TempEngine io;
  NumberTree old(io);
  old.Add(kApart, 0);
  old.Sink(3);
  NumberTree tree(io, Filtered());
  Load(tree, old);
  lsm_iter iter(tree);
  EXPECT_EQ(Select(iter, kApart), kApart);
  EXPECT_EQ(lsm_merge_rewrite(tree), 0);
  EXPECT_EQ(Select(iter, kApart), kApart);
  EXPECT_EQ(tree.golomb->lookups, 1u);
  EXPECT_EQ(lsm_golomb_sb_parse(old, lsm_golomb_sb_create(tree)), AR_ERR_CORRUPTED);
}

CO_TEST(Filters, ThatAreDamagedFailTheLookUpOrTheValidation) {
  TempEngine io;
  NumberTree writer(io, Filtered());
  for (uint64_t i = 1; i <= 4; ++i) writer.Add(i * kApart, 0);
  writer.Sink(2);
  const struct {
    std::function<void(lsm_filter_record&)> damage;
    int64_t selected;
  } cases[] = {{[](auto& record) { record.extents[0].page = 0; }, AR_ERR_CORRUPTED},
               {[](auto& record) { record.nr_items += 8; }, AR_ERR_CORRUPTED},
               {[](auto& record) { record.nr_items -= 1; }, 0}};
  for (const auto& [damage, selected] : cases) {
    NumberTree tree(io, Filtered());
    Load(tree, writer);
    lsm_nodes pages;
    EXPECT_EQ(lsm_validate(tree, pages), 0);
    EXPECT_EQ(pages, (lsm_nodes{{0, 1}, {1, 1}}));
    damage(tree.golomb->levels[0].record);
    lsm_iter iter(tree);
    EXPECT_EQ(Select(iter, 4 * kApart), selected);
    EXPECT_EQ(lsm_validate(tree, pages), AR_ERR_CORRUPTED);
  }
}

}  // namespace
