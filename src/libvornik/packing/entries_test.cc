#include "libvornik/packing/entries.h"

#include <gmock/gmock.h>
#include <lz4.h>

#include <numeric>
#include <random>

#include "libvornik/base/big_endian.h"
#include "libvornik/packing/node.h"
#include "libvornik/packing/testing/from_hex.h"

namespace {

using testing::HasSubstr;
using Bytes = std::vector<uint8_t>;

struct PlainEntry {
  std::string key;
  std::string value;
  bool deleted = false;
};

lsm_mem_tree ArrayOf(const std::vector<PlainEntry>& entries) {
  lsm_mem_tree tree;
  for (const auto& [key, value, deleted] : entries) {
    lsm_mem_tree_add(tree, {key.data(), key.size(), deleted}, std::string_view(value));
  }
  return tree;
}

// The stream in the one chunk that the entries make, as LZ4 itself reads it.
Bytes PlainStream(const std::vector<PlainEntry>& entries, bool fixed_lengths, bool directory) {
  const lsm_mem_tree tree = ArrayOf(entries);
  char packed[1000];
  lsm_packer packer(tree, fixed_lengths, directory, 1000, 0);
  packer.begin({reinterpret_cast<uint8_t*>(packed), sizeof(packed)});
  EXPECT_EQ(packer.pack_2_seg_buf(100, 0), entries.size());
  EXPECT_EQ(load_be32(packed) + 8, packer.packed_len());
  Bytes plain(load_be32(packed + 4));
  EXPECT_EQ(LZ4_decompress_safe(packed + 8, reinterpret_cast<char*>(plain.data()),
                                load_be32(packed), plain.size()),
            packer.plain_len());
  return plain;
}

std::string Repeated(std::string_view text, int times) {
  std::string all;
  while (times-- > 0) all += text;
  return all;
}

TEST(PackedEntries, HaveTheseBytes) {
  std::vector<PlainEntry> thirty;
  for (char key = 0; key < 30; ++key) thirty.push_back({{key}, key == 3 ? "" : "v", key == 3});
  const struct {
    std::vector<PlainEntry> entries;
    bool fixed_lengths;
    bool directory;
    std::string stream;
  } cases[] = {
      {thirty, true, false,
       "18FFFFF7 0076 0176 0276 03 0476 0576 0676 0776 0876 0976 0A76 0B76 0C76 0D76 0E76 0F76"
       "1076 1176 1276 1376 1476 1576 1676 1776 0600003F 1876 1976 1A76 1B76 1C76 1D76"},
      {{{Repeated("a", 127), "v"}, {Repeated("b", 128), "", true}},
       false,
       false,
       "02000001 7F 01" + Repeated("61", 127) + "76 8001 00" + Repeated("62", 128)},
      {{{"k", "12345678"}}, true, true, "6B 3132333435363738"},
      {{{"k", "12345678"}}, false, true, "01 08 6B 3132333435363738"},
  };
  for (const auto& [entries, fixed_lengths, directory, stream] : cases) {
    EXPECT_EQ(PlainStream(entries, fixed_lengths, directory), BytesOfHex(stream));
  }
}

TEST(PackedEntries, RefuseEveryKindOfDamage) {
  const lsm_entry_format fixed{.key_len = 1, .val_len = 1};
  const lsm_entry_format variable;
  const lsm_entry_format checked{
      .check = [](lsm_kv key, lsm_kv, uint32_t) { return key.data[0] != 'x'; }, .key_len = 1};
  const struct {
    const char* payload;
    lsm_payload_info info;
    const lsm_entry_format& format;
    bool directory;
    const char* fault;
  } cases[] = {
      {"02000001 6176 62", {0, 2, 7}, fixed, false, ""},
      {"00000008 00000007 70 02000001 6176 62", {1, 2, 7}, fixed, false, ""},
      {"02000001 6176 62", {2, 2, 7}, fixed, false, "encoding"},
      {"02000001 6176 62", {0, 2, 8}, fixed, false, "length of the entries"},
      {"02000001 6176 62", {0, 1, 7}, fixed, false, "more entries"},
      {"02000001 6176 62", {0, 3, 7}, fixed, false, "fewer entries"},
      {"03000001 6176 62", {0, 2, 7}, fixed, false, "fewer entries"},
      {"19000001 6176 62", {0, 2, 7}, fixed, false, "group"},
      {"00000001 6176", {0, 1, 6}, fixed, false, "group"},
      {"01000001 6176 62", {0, 2, 7}, fixed, false, "lsm entry is longer (4) then segment (1)"},
      {"02000003 6176 62", {0, 2, 7}, fixed, false, "lsm entry is longer (2) then segment (1)"},
      {"02000001 6276 61", {0, 2, 7}, fixed, false, "out of order"},
      {"02000001 6176 61", {0, 2, 7}, fixed, false, "out of order"},
      {"01000001 00 01 76", {0, 1, 7}, variable, false, "length of a key"},
      {"01000001 818002 00 61", {0, 1, 9}, variable, false, "length of a key"},
      {"01000001 8180808000 00 61", {0, 1, 11}, variable, false, "length of a key"},
      {"01000001 01 80", {0, 1, 6}, variable, false, "length of a key"},
      {"01000000 78", {0, 1, 5}, checked, false, "invalid"},
      {"78 0000000000001000", {0, 1, 9}, checked, true, "invalid"},
      {"61 0000000000001000", {0, 1, 9}, checked, true, ""},
      {"61 0000000000001001", {0, 1, 9}, fixed, true, "invalid"},
      {"01 01 61 00", {0, 1, 4}, variable, true, "invalid"},
      {"00000008 000000", {1, 2, 7}, fixed, false, "decompress"},
      {"00000009 00000007 70 02000001 6176 62", {1, 2, 7}, fixed, false, "decompress"},
      {"00000008 00000008 70 02000001 6176 62", {1, 2, 7}, fixed, false, "decompress"},
      {"00000008 00000008 70 02000001 6176 62", {1, 2, 8}, fixed, false, "decompress"},
      {"00000008 00000007 70 02000001 6176 62", {1, 2, 8}, fixed, false, "decompress"},
      {"00000008 00000007 70 02000001 6176 62", {1, 2, 1 << 24}, fixed, false, "length of the"},
  };
  for (const auto& [payload, info, format, directory, fault] : cases) {
    lsm_mem_tree tree;
    const std::string found =
        entries_buf_2_memtree(BytesOfHex(payload), info, format, directory, tree);
    EXPECT_THAT(found, HasSubstr(fault)) << payload;
    EXPECT_EQ(found.empty(), *fault == 0) << payload;
  }
}

TEST(PackedEntries, AreFoundAlikeWithAndWithoutAnIndex) {
  const lsm_order by_call([](lsm_kv a, lsm_kv b) { return lsm_key_cmp(a, b); });
  std::mt19937 random;
  for (const uint32_t key_len : {1, 2, 9}) {
    for (const uint32_t count : {1, 7, 8, 9, 100}) {
      for (const lsm_order& order : {lsm_order(), by_call}) {
        for (const bool one_deleted : {false, true}) {
          lsm_mem_tree source(LSM_MEM_TREE_ARRAY, order);
          for (uint32_t i = 0; i < count; ++i) {
            std::string key(key_len, 'k');
            key.back() = static_cast<char>(2 * i + 1);
            if (key_len > 1) key.front() = static_cast<char>(i / 16);
            const bool deleted = one_deleted && i == count / 2;
            lsm_mem_tree_add(source, {key.data(), key.size(), deleted},
                             std::string_view(deleted ? "" : "val"));
          }
          lsm_packed_nodes packed;
          lsm_pack_nodes(source, lsm_init_seg_hdr(7, false, 'T'), true, 0, packed);
          ASSERT_EQ(packed.nodes.size(), 1u);
          lsm_mem_tree tree;
          const auto& header = packed.nodes[0].header;
          ASSERT_EQ(entries_buf_2_memtree(
                        std::span(packed.bytes).subspan(52, header.stored_len), header.payload,
                        {.order = order, .key_len = key_len, .val_len = 3}, false, tree),
                    "");
          EXPECT_LT(arr_mem_tree_size(tree), count * (key_len + 3 + (one_deleted ? 18 : 2)) + 12);
          for (int probe = 0; probe < 300; ++probe) {
            std::string key(key_len, 'k');
            key.front() = static_cast<char>(random() % 8);
            key.back() = static_cast<char>(random());
            for (const auto mode : {LSM_LOOKUP_GE, LSM_LOOKUP_GT, LSM_LOOKUP_LE, LSM_LOOKUP_LT}) {
              lsm_mem_node expected;
              lsm_mem_node found;
              ASSERT_EQ(lsm_mem_tree_lookup(tree, mode, std::string_view(key), found),
                        lsm_mem_tree_lookup(source, mode, std::string_view(key), expected));
              ASSERT_EQ(found.key.text(), expected.key.text());
              ASSERT_EQ(found.value.text(), expected.value.text());
              ASSERT_EQ(found.key.deleted, expected.key.deleted);
            }
          }
        }
      }
    }
  }
}

TEST(PackedNodes, FillOnePageUnlessTheirFirstEntriesNeedMore) {
  const struct {
    uint32_t key_len;
    uint32_t val_len;
    uint32_t noise;  // Random bytes of each value.
    uint32_t overhead;
    uint32_t entries_each;  // 0: as many as fit the page.
  } cases[] = {{8, 32, 32, 0, 0},
               {8, 32, 4, 255, 0},
               {8, 500, 500, 0, 32},
               {LSM_MAX_KV_LEN, LSM_MAX_KV_LEN, LSM_MAX_KV_LEN, 255, 3}};
  std::mt19937 random;
  for (const auto& [key_len, val_len, noise, overhead, entries_each] : cases) {
    std::vector<PlainEntry> entries(entries_each == 0 ? 2000 : 2 * entries_each + 1);
    for (size_t i = 0; i < entries.size(); ++i) {
      entries[i] = {std::string(key_len, 'k'), std::string(val_len, 'v')};
      store_be32(entries[i].key.data(), i);
      std::generate_n(entries[i].value.begin(), noise, std::ref(random));
    }
    lsm_packed_nodes packed;
    lsm_pack_nodes(ArrayOf(entries), lsm_init_seg_hdr(7, false, 'T'), false, overhead, packed);

    size_t next = 0;
    for (const auto& [header, start, last_entry] : packed.nodes) {
      if (last_entry + 1 < entries.size() && entries_each != 0) {
        EXPECT_EQ(header.payload.count, entries_each);
      } else if (last_entry + 1 < entries.size()) {
        EXPECT_THAT(header.stored_len + overhead,
                    testing::AllOf(testing::Gt(3950), testing::Le(4036)));
      }
      lsm_mem_tree tree;
      const auto payload = std::span(packed.bytes).subspan(start + 52, header.stored_len);
      ASSERT_EQ(entries_buf_2_memtree(payload, header.payload, {}, false, tree), "");
      lsm_mem_node node;
      for (lsm_mem_node_first(tree, node); !node.empty(); lsm_mem_node_next(node), ++next) {
        ASSERT_TRUE(node.key.text() == entries[next].key &&
                    node.value.text() == entries[next].value);
      }
      EXPECT_EQ(next, last_entry + 1);
    }
    EXPECT_EQ(next, entries.size());
  }
}

TEST(PackedNodes, HaveThisHeader) {
  lsm_packed_nodes packed;
  lsm_pack_nodes(ArrayOf({{"a", "v"}}), lsm_init_seg_hdr(7, false, 'T'), true, 0, packed);
  EXPECT_EQ(packed.bytes, BytesOfHex("4C454146 01 01 0001 00000006 0000000F 00000007 54" +
                                     Repeated("00", 31) + "00000007 00000006 60 01000001 6176"));

  testing::internal::CaptureStdout();
  lsm_print(", ", 8192, packed.bytes.data());
  packed.bytes[0] = 'X';
  lsm_print(", ", 0, packed.bytes.data());
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            R"(, "leaf": {"offset": 8192, "magic": "LEAF", "version": 1, "encoding": "01", )"
            R"("count": 1, "len": 6, "zlen": 15, "seq": 7, "id": 84})"
            R"(, "lsm": {"offset": 0, "error": "wrong magic 58454146"})");
}

}  // namespace
