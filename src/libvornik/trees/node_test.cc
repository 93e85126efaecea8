#include "libvornik/trees/node.h"

#include "libkiv_io/testing/captured_log.h"
#include "libkiv_io/testing/co_test.h"
#include "libvornik/engine/testing/rig.h"
#include "libvornik/testing/content.h"
#include "libvornik/testing/temp_engine.h"
#include "libvornik/trees/testing/number_tree.h"
#include "libvornik/trees/validate.h"

namespace {

using testing::Contains;
using testing::HasSubstr;

// A node that is made by hand, and not compressed. A directory's values are page numbers.
struct HandMade {
  HandMade(uint8_t its_type, const std::vector<std::pair<uint64_t, uint64_t>>& entries)
      : type(its_type), bytes(LSM_NODE_HEADER_SIZE) {
    const auto append = [&](size_t width, uint64_t value) {
      bytes.resize(bytes.size() + width);
      store_be(&bytes[bytes.size() - width], width, value);
    };
    if (type == AR_PAGE_LSM_LEAF && !entries.empty()) append(4, entries.size() << 24 | 0xFFFFFF);
    for (const auto& [key, value] : entries) {
      append(8, key);
      append(8, value * AR_PAGE_SIZE);
    }
    lsm_seg_hdr header = lsm_init_seg_hdr(1, type == AR_PAGE_LSM_DIR, 'T');
    header.stored_len = bytes.size() - LSM_NODE_HEADER_SIZE;
    header.payload = {LSM_ENCODING_PLAIN, static_cast<uint16_t>(entries.size()), header.stored_len};
    lsm_seg_hdr_to_bytes(header, bytes.data());
  }

  uint8_t type;
  std::vector<uint8_t> bytes;
};

HandMade Leaf(const std::vector<std::pair<uint64_t, uint64_t>>& entries) {
  return {AR_PAGE_LSM_LEAF, entries};
}
HandMade Directory(const std::vector<std::pair<uint64_t, uint64_t>>& entries) {
  return {AR_PAGE_LSM_DIR, entries};
}

// Writes the nodes from page 0 on, and makes the first the root of level 2.
void Plant(NumberTree& tree, const std::vector<HandMade>& nodes, uint64_t count) {
  for (const HandMade& node : nodes) {
    pagevec pages(tree.io);
    ASSERT_EQ(pagevec_from_buf(&pages, node.type, node.bytes.data(), node.bytes.size()), 0);
    ASSERT_EQ(lsm_space_alloc_and_write(tree, pages), 0);
  }
  ASSERT_EQ(ar_io_write_sync(tree.io), 0);
  lsm_set_root(tree, 2, {.root = 0, .size = tree.io->allocated_size, .count = count, .seq = 1});
}

CO_TEST(Node, HeaderIsChecked) {
  const struct {
    size_t at;
    uint8_t byte;
    int result;
    const char* line;
  } cases[] = {
      {20, 0, 1, nullptr},
      {20, 'S', AR_ERR_CORRUPTED, "page id (83) at 0 is not equal to desired (84), err=-5003"},
      {0, 'D', AR_ERR_CORRUPTED, "wrong seg magic (type=3, magic='DEAF', offs=0), err=-5003"},
      {4, 2, AR_ERR_CORRUPTED, "format version (2) at 0 is unknown (1), err=-5003"},
      {5, 0x80, AR_ERR_PASSWORD_REQUIRED, "encrypted tree page at 0, err=-5014"},
      {5, 2, AR_ERR_CORRUPTED, "encoding (2) at 0 is unknown, err=-5003"},
      {19, 2, AR_ERR_CORRUPTED, "sequence (2) at 0 is not equal to desired (1), err=-5003"},
      {9, 4, AR_ERR_CORRUPTED, "too long"},
      {12, 0xFF, AR_ERR_CORRUPTED, "too long"},
      {14, 0x20, AR_ERR_CORRUPTED, "beyond eof"},
      {7, 2, AR_ERR_CORRUPTED, "FATAL: archive is corrupted. fewer entries"}};
  for (const auto& [at, byte, result, line] : cases) {
    TempEngine io;
    NumberTree tree(io);
    HandMade leaf = Leaf({{1, 0}});
    leaf.bytes[at] = byte;
    Plant(tree, {leaf}, 1);
    const CapturedLog log;
    EXPECT_EQ(tree.Find(1), result) << at;
    EXPECT_EQ(tree.Find(1), result) << at;
    if (line) {
      EXPECT_THAT(log.Lines(), Contains(HasSubstr(line)));
    }
  }
}

CO_TEST(Node, TreesOfAWrongShapeEndEveryWalkWithAnError) {
  const struct {
    std::vector<HandMade> nodes;
    const char* line;
  } cases[] = {
      {{Leaf({})}, "empty ctree page. corruption?"},
      {{Directory({})}, "empty ctree page. corruption?"},
      {{Directory({{5, 0}})}, "max ctree depth exceeded. corruption?"},
      {{Directory({{5, 1}, {9, 2}}), Leaf({{5, 0}}), Leaf({})}, "empty ctree page. corruption?"},
      {{Directory({{5, 1}}), Leaf({})}, "non-root entries not found on deeper levels. corruption?"},
      {{Directory({{5, 1}, {9, 2}}), Leaf({{5, 0}}), Leaf({{5, 0}, {9, 0}})}, "out of order"},
      {{Directory({{5, 1}, {9, 1}}), Leaf({{5, 0}})}, "ends with a wrong key"},
      {{Directory({{5, 1}}), HandMade(AR_PAGE_DATA, {})}, "wrong page type (type=255, offs=4096)"},
  };
  for (const auto& [nodes, line] : cases) {
    TempEngine io;
    NumberTree tree(io);
    Plant(tree, nodes, 2);
    const CapturedLog log;
    EXPECT_EQ(tree.Count(true), AR_ERR_CORRUPTED) << line;
    EXPECT_EQ(tree.Count(false), AR_ERR_CORRUPTED) << line;
    EXPECT_THAT(log.Lines(), Contains(HasSubstr(line)));
    tree.Add(1, 1);
    EXPECT_EQ(lsm_merge(tree, 0), AR_ERR_CORRUPTED) << line;
  }
}

CO_TEST(Node, ALeafThatEndsTooEarlyIsDamageToEveryLookUp) {
  for (const HandMade& leaf : {Leaf({}), Leaf({{7, 0}})}) {
    TempEngine io;
    NumberTree tree(io);
    Plant(tree, {Directory({{5, 1}, {9, 2}}), Leaf({{5, 0}}), leaf}, 2);
    EXPECT_EQ(tree.Find(8), AR_ERR_CORRUPTED);
    EXPECT_EQ(tree.Find(8), AR_ERR_CORRUPTED);
  }
}

CO_TEST(Node, InAnothersPlaceIsDamageToEveryLookUp) {
  const std::vector<HandMade> three_levels = {
      Directory({{5, 1}, {9, 2}}), Directory({{2, 3}, {5, 4}}), Directory({{7, 5}, {9, 6}}),
      Leaf({{1, 0}, {2, 0}}),      Leaf({{4, 0}, {5, 0}}),      Leaf({{6, 0}, {7, 0}}),
      Leaf({{8, 0}, {9, 0}})};
  std::vector<HandMade> with_lower_root = three_levels;
  with_lower_root[0] = three_levels[2];
  std::vector<HandMade> with_leaf_as_directory = three_levels;
  with_leaf_as_directory[1] = three_levels[4];
  const std::vector<HandMade> trees[] = {
      with_lower_root,
      with_leaf_as_directory,
      // The leaf up to 9 lies where that up to 5 should.
      {Directory({{5, 1}, {9, 2}}), Leaf({{8, 0}, {9, 0}}), Leaf({{8, 0}, {9, 0}})},
      // A leaf lies where the root should.
      {Leaf({{8, 0}, {9, 0}}), Leaf({{4, 0}, {5, 0}}), Leaf({{8, 0}, {9, 0}})}};
  for (const std::vector<HandMade>& nodes : trees) {
    TempEngine io;
    NumberTree tree(io);
    Plant(tree, nodes, 4);
    lsm_iter iter(tree);
    for (int round = 0; round < 2; ++round) {
      EXPECT_EQ(tree.Find(4), AR_ERR_CORRUPTED);
      for (const auto look_up : {lsm_lookup_ge, lsm_lookup_gt, lsm_lookup_le, lsm_lookup_lt}) {
        EXPECT_EQ(look_up(iter, Number(4), nullptr), AR_ERR_CORRUPTED);
      }
    }
  }
}

CO_TEST(Node, ValidationLooksPastTheCacheAndAtTheTotals) {
  TempEngine io;
  NumberTree tree(io);
  Plant(tree, {Directory({{5, 1}, {9, 2}}), Leaf({{5, 0}}), Leaf({{9, 0}})}, 2);
  lsm_nodes pages;
  EXPECT_EQ(lsm_validate(tree, pages), 0);
  EXPECT_EQ(pages, (lsm_nodes{{1, 2}, {0, 1}}));
  for (uint64_t* total : {&tree.levels[2].count, &tree.levels[2].size}) {
    ++*total;
    EXPECT_EQ(lsm_validate(tree, pages), AR_ERR_CORRUPTED);
    --*total;
  }

  ar_io_file* file = io.volumes.at(0).file;
  ASSERT_EQ(file->ops.pwrite(file, 0, "rotten", 6, 100, nullptr), 6);
  EXPECT_EQ(tree.Count(), 2);
  EXPECT_EQ(lsm_validate(tree, pages), AR_ERR_CORRUPTED);
}

CO_TEST(Node, InTheCacheIsServedOnlyToThoseWhoCouldHaveReadIt) {
  TempEngine io;
  const uint8_t key = 7;
  NumberTree writer(io);
  lsm_set_cipher(writer, AddingCipher(key), false);
  writer.Add(1, 10);
  const std::vector<uint8_t> saved = writer.Save();

  // First nobody has decoded the node, then an earlier reader has.
  for (int round = 0; round < 2; ++round) {
    uint8_t readers_key = 0;
    NumberTree reader(io);
    ASSERT_EQ(lsm_sb_read(reader, saved), 0);
    EXPECT_EQ(reader.Find(1), AR_ERR_PASSWORD_REQUIRED);
    lsm_set_cipher(reader, AddingCipher(readers_key), false);
    EXPECT_EQ(reader.Find(1), AR_ERR_PASSWORD_REQUIRED);
    readers_key = key;
    EXPECT_EQ(reader.Find(1), 1);
    EXPECT_EQ(reader.rd_stats.rd_leaf, round == 0 ? 1u : 0u);
  }

  const std::function<void(lsm&)> differences[] = {[](lsm& tree) { tree.id = 'S'; },
                                                   [](lsm& tree) { ++tree.levels[2].seq; },
                                                   [](lsm& tree) { ++tree.format.val_len; }};
  for (const auto& differ : differences) {
    NumberTree stranger(io);
    lsm_set_cipher(stranger, AddingCipher(key), false);
    ASSERT_EQ(lsm_sb_read(stranger, saved), 0);
    ASSERT_EQ(stranger.Find(1), 1);
    differ(stranger);
    EXPECT_EQ(stranger.Find(1), AR_ERR_CORRUPTED);
  }
  EXPECT_EQ(writer.Find(1), 1);
}

CO_TEST(Node, OfSeveralPagesIsReadAlthoughAFasterReaderHasDecodedIt) {
  Rig rig(AR_MODE_REWRITE);
  lsm_params params = NumberTree::Params();
  params.val_len = 3 * AR_PAGE_SIZE;
  NumberTree writer(rig.io, params);
  ASSERT_EQ(lsm_add(writer, Number(1), lsm_kv(Noise(params.val_len))), 0);
  writer.Sink(2);
  const std::vector<uint8_t> saved = writer.Save();
  ASSERT_EQ(ar_io_write_sync(&rig.io), 0);
  ar_io_forget_pages(&rig.io);

  NumberTree slow(rig.io, params);
  ASSERT_EQ(lsm_sb_read(slow, saved), 0);
  rig.dir.Nth("read", 1, {.held = true});
  const kiv_co_ref reader = spawn([&] { EXPECT_EQ(slow.Find(1), 1); });
  AwaitThat([&] { return rig.dir.Holds(); });
  {
    const OwnedDir folder = OpenFolder(rig.folder.Path());
    Engine other(folder.get(), AR_MODE_READONLY);
    NumberTree fast(other, params);
    ASSERT_EQ(lsm_sb_read(fast, saved), 0);
    EXPECT_EQ(fast.Find(1), 1);
  }
  rig.dir.Release();
  kiv_co_join(reader);
}

CO_TEST(Node, WithAPageThatIsReadAlthoughDamagedIsNobodyElses) {
  Rig rig(AR_MODE_REWRITE);
  lsm_params params = NumberTree::Params();
  params.val_len = 3 * AR_PAGE_SIZE;
  NumberTree writer(rig.io, params);
  ASSERT_EQ(lsm_add(writer, Number(1), lsm_kv(std::string(params.val_len, 'x'))), 0);
  ASSERT_EQ(lsm_add(writer, Number(2), lsm_kv(Noise(params.val_len))), 0);
  writer.Sink(2);
  const std::vector<uint8_t> saved = writer.Save();
  ASSERT_EQ(ar_io_write_sync(&rig.io), 0);
  ar_io_forget_pages(&rig.io);
  rig.Flip(2 * kPage + 1000, 7);

  const OwnedDir folder = OpenFolder(rig.folder.Path());
  Engine lenient(folder.get(), AR_MODE_READONLY);
  lenient.ignore_crc_errors = true;
  for (const auto& [io, result] :
       {std::pair<ar_io*, int>{&lenient, 1}, {&rig.io, AR_ERR_CORRUPTED}}) {
    NumberTree reader(*io, params);
    ASSERT_EQ(lsm_sb_read(reader, saved), 0);
    EXPECT_EQ(reader.Find(2), result);
  }
}

}  // namespace
