#include "libvornik/trees/lsm.h"

#include "libkiv_io/testing/captured_log.h"
#include "libkiv_io/testing/co_test.h"
#include "libvornik/packing/testing/from_hex.h"
#include "libvornik/testing/temp_engine.h"
#include "libvornik/trees/testing/number_tree.h"

namespace {

using testing::ElementsAre;
using testing::EndsWith;

CO_TEST(Lsm, InsertionsStartMergesUnlessSuspendedAndWaitAtTheMemoryLimit) {
  TempEngine io;
  NumberTree tree(io);
  EXPECT_EQ(tree.levels[11].threshold, 1u << 30);
  // An entry counts for 56 bytes.
  lsm_set_merge_thresholds(tree, 560, 100);
  tree.Fill(0, 20);
  EXPECT_FALSE(lsm_is_merging(tree));
  lsm_automerge_resume(tree);
  tree.Fill(20, 40);
  EXPECT_TRUE(lsm_is_merging(tree));
  EXPECT_EQ(tree.throttle_stat.count, 0u);
  tree.Add(40, 0);
  EXPECT_EQ(tree.throttle_stat.count, 1u);
  EXPECT_EQ(tree.levels[2].count, 40u);
  EXPECT_EQ(tree.c0.count, 1u);
}

CO_TEST(Lsm, FlushLeavesToTheSuperblockWhatThatMayHold) {
  const uint8_t key = 7;
  const struct {
    uint32_t bytes;
    bool encrypts;
    bool encrypts_c0;
    bool stays;
  } cases[] = {{16384, false, false, true},
               {16385, false, false, false},
               {41, true, false, false},
               {41, true, true, true}};
  for (const auto& [bytes, encrypts, encrypts_c0, stays] : cases) {
    TempEngine io;
    lsm tree(&io, {});
    if (encrypts) lsm_set_cipher(tree, AddingCipher(key), encrypts_c0);
    EXPECT_EQ(lsm_add(tree, std::string_view(std::string(bytes - 40, 'k')), {}), 0);
    EXPECT_EQ(lsm_flush(tree), 0);
    EXPECT_EQ(tree.c0.count, stays);
    EXPECT_EQ(lsm_get_tree_nr(tree), !stays);
  }
}

CO_TEST(Lsm, RefusesAnEntryThatItCouldNotReadAgain) {
  TempEngine io;
  lsm tree(&io, {.check = [](lsm_kv key, lsm_kv, uint32_t) { return key.len == 8; }});
  EXPECT_EQ(lsm_add(tree, std::string_view("short"), {}), AR_ERR_INVALID_PARAMS);
  EXPECT_EQ(lsm_add(tree, Number(1), {}), 0);
  EXPECT_EQ(tree.c0.count, 1u);
}

CO_TEST(Superblock, HasTheseBytes) {
  TempEngine io;
  io.allocated_size = 0x3000;
  lsm_params params = NumberTree::Params();
  params.max_ext_len = 99;
  NumberTree tree(io, params);
  tree.Add(1, 2);
  tree.Sink(3);
  std::vector<uint8_t> expected = BytesOfHex(
      "4C2D5342 02 02 0A 00 00000002 00000063 00000008 00000008"
      "FFFFFFFFFFFFFFFF 0000000000000000 00000002 00000000 0000000000000000"
      "0000000000003000 0000000000001000 00000001 00000000 0000000000000001");
  expected.resize(376);
  expected[344] = 1;
  EXPECT_EQ(tree.Save(), expected);

  testing::internal::CaptureStdout();
  lsm_dump_sb(expected, "t");
  lsm_dump_sb({}, "u");
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            R"("t": {"sb_size": 376, "magic": "L-SB", "ver": 2, "seq": 2, "nr_ctree": 2, )"
            R"("nr_max_ctree": 10, "max_ext_len": 99, "c0_count": 0, "ctree": [)"
            R"({"offset": 18446744073709551615, "tree_nr": 0, "tree_sz": 0},)"
            R"({"offset": 12288, "tree_nr": 1, "tree_sz": 4096}]}"u": {"sb_size": 0})");

  tree.Del(0x0102030405060708);
  const std::vector<uint8_t> with_c0 = tree.Save();
  EXPECT_EQ(std::vector(with_c0.begin() + 344, with_c0.end()),
            BytesOfHex("01 00 0001 00000015 0000000C" + std::string(40, '0') +
                       "0000000D 0000000C C0 01000000 0102030405060708"));
}

CO_TEST(Superblock, IsRefusedWholeWhenDamaged) {
  TempEngine io;
  lsm_params params = NumberTree::Params();
  params.max_ext_len = params.max_ext_len_limit = 99;
  NumberTree tree(io, params);
  tree.Add(1, 2);
  tree.Sink(3);
  tree.Add(3, 4);
  const std::vector<uint8_t> sound = tree.Save();

  const struct {
    size_t at;
    uint8_t byte;
    const char* line;
  } cases[] = {{4, 1, nullptr},
               {0, 'l', "numbers sb corrupted"},
               {4, 3, "sb version is newer (3) then supported (2)"},
               {5, 11, "sb - wrong nr_ctree"},
               {6, 1, "sb - wrong nr_ctree"},
               {6, 11, "sb - wrong nr_ctree"},
               {15, 0, "wrong lengths"},
               {15, 100, "wrong lengths"},
               {19, 0, "wrong lengths"},
               {23, 9, "wrong lengths"},
               {38, 0x10, "wrong ctree 2"},
               {63, 1, "wrong ctree 3"},
               {70, 0, "wrong ctree 3"},
               {344, 2, "wrong c0"},
               {347, 0, "wrong c0"},
               {351, 1, "wrong c0"},
               {352, 1, "wrong c0"},
               {347, 2, "fewer entries than stated"}};
  for (const auto& [at, byte, line] : cases) {
    std::vector<uint8_t> changed = sound;
    changed[at] = byte;
    NumberTree loaded(io, params);
    const CapturedLog log;
    EXPECT_EQ(lsm_sb_read(loaded, changed), line ? AR_ERR_CORRUPTED : 0) << at;
    EXPECT_EQ(loaded.Count(), line ? 0 : 2) << at;
    if (line) {
      EXPECT_THAT(log.Lines(), ElementsAre(EndsWith(line)));
    }
  }
  NumberTree loaded(io, params);
  EXPECT_EQ(lsm_sb_read(loaded, std::span(sound).first(375)), AR_ERR_CORRUPTED);
}

CO_TEST(Superblock, CarriesAnEncryptedC0AlongUntilThereIsAKey) {
  TempEngine io;
  uint8_t key = 7;
  NumberTree writer(io);
  lsm_set_cipher(writer, AddingCipher(key), true);
  writer.Add(1, 10);
  const std::vector<uint8_t> saved = writer.Save();
  EXPECT_EQ(saved[344], 0x81);

  NumberTree keyless(io);
  ASSERT_EQ(lsm_sb_read(keyless, saved), 0);
  EXPECT_EQ(keyless.Find(1), AR_ERR_PASSWORD_REQUIRED);
  EXPECT_EQ(keyless.Save(), saved);
  EXPECT_EQ(lsm_add(keyless, Number(2), Number(2)), AR_ERR_PASSWORD_REQUIRED);

  key = 0;
  NumberTree reader(io);
  lsm_set_cipher(reader, AddingCipher(key), true);
  ASSERT_EQ(lsm_sb_read(reader, saved), 0);
  EXPECT_EQ(reader.Find(1), AR_ERR_PASSWORD_REQUIRED);
  EXPECT_EQ(reader.Save(), saved);
  key = 7;
  EXPECT_EQ(reader.Read(0), (NumberTree::Entries{{1, 10}}));
}

}  // namespace
