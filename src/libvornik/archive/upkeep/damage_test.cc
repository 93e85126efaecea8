// Damage behind a confirmed commit is repaired or reported. It never brings back the commit before.
#include <algorithm>
#include <ranges>

#include "libkiv_io/format.h"
#include "libvornik/archive/state/position.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/raw.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/packing/node.h"
#include "libvornik/pages/format.h"
#include "libvornik/testing/content.h"
#include "libvornik/testing/faulty_dir.h"
#include "libvornik/testing/volatile_disk.h"

namespace {

struct Case {
  const char* name;
  VolatileDisk::Kind kind;
  ar_mode mode;
  bool second_in_new_volume;
};

// The archive's description tells which backup was committed last. Creating a slice commits too.
void BackUpAs(const char* name, archive* ar) {
  BackUp(ar, {{name, Noise(9000, *name)}});
  ASSERT_EQ(archive_set_meta(ar, AR_META_DESCRIPTION, name), 0);
  ASSERT_EQ(archive_commit(ar), 0);
}

class DamagedArchive {
 public:
  explicit DamagedArchive(const Case& its) : case_(its), disk_(its.kind, 1) {
    TestArchive ar(disk_.dir(), its.mode | AR_OPEN_CREATE);
    BackUpAs("first", ar);
    for (const auto& [name, file] : disk_.state.seen) {
      first_sizes_[file] = disk_.state.files[file].seen.size();
    }
    if (its.second_in_new_volume) {
      EXPECT_EQ(archive_slice_start_chain(ar, AR_SLICE_FULL), 0);
    }
    BackUpAs("second", ar);
    EXPECT_EQ(ar.Close(), 0);
    disk_.state.durable = disk_.state.seen;
    disk_.state.unsynced.clear();
    for (auto& [number, file] : disk_.state.files) file = {file.seen, file.seen, {}};
    whole_ = disk_.state;
  }

  // Damages each page behind the first commit in each way. Gives what went wrong, and after which.
  std::map<std::string, std::vector<int>> TryAll() {
    std::map<std::string, std::vector<int>> wrong;
    for (const auto& [name, number] : whole_.seen) {
      const size_t size = whole_.files[number].seen.size();
      for (size_t at = first_sizes_[number]; at < size; at += AR_PAGE_SIZE) {
        for (int damage = 0; damage < kDamages; ++damage) {
          const std::string result = Try(number, at, damage);
          if (result.empty()) continue;
          wrong[kiv_format("%s: page %zu of %s: %s", case_.name, at / AR_PAGE_SIZE, name.c_str(),
                           result.c_str())]
              .push_back(damage);
        }
      }
    }
    return wrong;
  }

 private:
  static constexpr int kZeros = 32;  // Below it is the number of a flipped bit.
  static constexpr int kNoise = 33;
  static constexpr int kDamages = 34;

  std::string Try(int number, size_t at, int damage) {
    disk_.state = whole_;
    std::string page = whole_.files[number].seen.substr(at, AR_PAGE_SIZE);
    const uint8_t type = page[1];
    if (damage == kZeros) {
      page.assign(page.size(), '\0');
    } else if (damage == kNoise) {
      page = Noise(page.size(), at);
    } else {
      page[damage / 8] = static_cast<char>(page[damage / 8] ^ (1 << damage % 8));
    }
    VolatileDisk::File& file = disk_.state.files[number];
    for (std::string* bytes : {&file.seen, &file.durable}) bytes->replace(at, page.size(), page);

    // There are two commit pages, and one flipped bit can be put right.
    const bool harmless = type == AR_PAGE_CI || (type == AR_PAGE_HDR && damage < kZeros);
    const std::string shown = Opened();
    if (shown == "first" || (harmless && shown != "second")) return "it opens as " + shown;
    LoseAWriter(at / AR_PAGE_SIZE + damage);
    const std::string later = Opened();
    if (later == "first" || (harmless && later != "second" && later != "third")) {
      return "after a writer was lost it opens as " + later;
    }
    return {};
  }

  // The description, or the failure.
  std::string Opened() {
    TestArchive ar;
    EmptyPageCache();
    const int result = ar.Open(disk_.dir(), AR_MODE_READONLY);
    return result == 0 ? archive_get_meta(ar, AR_META_DESCRIPTION) : ar_strerror(result);
  }

  // It is killed, or the power fails, at one of the syncs up to that of its commit.
  void LoseAWriter(size_t variant) {
    EmptyPageCache();
    disk_.DieInSyncAfter(static_cast<int>(variant % 7));
    TestArchive ar;
    if (ar.Open(disk_.dir(), case_.mode) == 0) {
      archive_set_meta(ar, AR_META_DESCRIPTION, "third");
      AddRawEntries(ar, 0, 20);
      archive_commit(ar);
      ar.Abandon();
    }
    variant % 2 == 0 ? disk_.Revive() : disk_.CutPower();
  }

  const Case case_;
  VolatileDisk disk_;
  std::map<int, size_t> first_sizes_;
  VolatileDisk::State whole_;
};

CO_TEST(ArchiveDamage, NeverBringsBackTheCommitBeforeTheLast) {
  for (const Case& each : {Case{"append", VolatileDisk::kLocal, AR_MODE_APPEND, false},
                           {"rewrite", VolatileDisk::kLocal, AR_MODE_REWRITE, false},
                           {"volumes", VolatileDisk::kLocal, AR_MODE_APPEND, true},
                           {"append only", VolatileDisk::kAppendOnly, AR_MODE_APPEND, false}}) {
    EXPECT_THAT(DamagedArchive(each).TryAll(), testing::IsEmpty());
  }
}

// More than a page may rot, and with it what tells a volume from a stranger's file.
CO_TEST(ArchiveDamage, AVolumeWithADamagedBeginningIsStillOne) {
  const TestStorage storage;
  TestArchive ar(storage, AR_MODE_APPEND | AR_OPEN_CREATE, SplitAt(1 << 20));
  BackUpAs("first", ar);
  ASSERT_EQ(archive_slice_start_chain(ar, AR_SLICE_FULL), 0);
  BackUp(ar, {{"item", Noise(300'000)}});
  BackUpAs("second", ar);
  ASSERT_EQ(ar.Close(), 0);

  const std::string path = storage.Path("test-0001.qmrf");
  const std::string whole = TestSupport::ReadFile(path);
  TestSupport::WriteFile(path, Noise(200'000, 2) + whole.substr(200'000));
  ar.Reopen(AR_MODE_READONLY);
  EXPECT_STREQ(archive_get_meta(ar, AR_META_DESCRIPTION), "second");
}

CO_TEST(ArchiveDamage, OneOfTheTwoCommitPagesMayBeUnreadable) {
  for (const uint64_t split : {0, 1 << 20}) {
    const TestStorage storage;
    TestArchive ar(storage, AR_MODE_APPEND | AR_OPEN_CREATE, SplitAt(split));
    BackUpAs("first", ar);
    ASSERT_EQ(archive_slice_start_chain(ar, AR_SLICE_FULL), 0);
    BackUp(ar, {{"item", Noise(300'000)}});
    BackUpAs("second", ar);
    const uint64_t commit_page = ar->position->committed.offs - vol_last(ar->io.get())->start;
    const std::string last_file = split == 0 ? ar.name : "test-0001.qmrf";
    ASSERT_EQ(ar.Close(), 0);

    for (const uint64_t unreadable : {commit_page, commit_page + AR_PAGE_SIZE}) {
      FaultyDir disk(storage);
      disk.judge = [&](const FaultyDir::Call& call) {
        const bool fails = call.op == "read" && call.name == last_file &&
                           call.offset <= unreadable && call.offset + call.length > unreadable;
        return FaultyDir::Fate{.error = fails ? KIV_ERR_IO : KIV_ERR_OK};
      };
      for (const uint32_t mode : {AR_MODE_READONLY, AR_MODE_APPEND, AR_MODE_READONLY}) {
        SCOPED_TRACE(testing::Message() << last_file << ' ' << unreadable << " mode " << mode);
        EmptyPageCache();
        ASSERT_EQ(ar.Open(disk.get(), mode), 0);
        EXPECT_STREQ(archive_get_meta(ar, AR_META_DESCRIPTION), "second");
        ASSERT_EQ(ar.Close(), 0);
      }
    }
  }
}

// As older writers left it, who made no copies: the next commit may lie right behind it.
CO_TEST(ArchiveDamage, AnUnreadablePageBehindACommitWithoutACopyIsNotPassedOver) {
  constexpr size_t kLowByteOfFlags = AR_PAGE_HEADER_SIZE + 11;
  const TestStorage storage;
  TestArchive ar(storage);
  BackUpAs("first", ar);
  const uint64_t commit_page = ar->position->committed.offs;
  ASSERT_EQ(ar.Close(), 0);
  std::string bytes = TestSupport::ReadFile(storage.Path(ar.name));
  bytes[commit_page + kLowByteOfFlags] = 0;
  ar_page_fill_header(reinterpret_cast<uint8_t*>(&bytes[commit_page]), AR_PAGE_CI);
  TestSupport::WriteFile(storage.Path(ar.name), bytes);

  FaultyDir disk(storage);
  disk.judge = [&](const FaultyDir::Call& call) {
    const bool fails = call.op == "read" && call.offset + call.length > commit_page + AR_PAGE_SIZE;
    return FaultyDir::Fate{.error = fails ? KIV_ERR_IO : KIV_ERR_OK};
  };
  EmptyPageCache();
  EXPECT_EQ(ar.Open(disk.get(), AR_MODE_READONLY), AR_ERR_IO);
  ASSERT_EQ(ar.Open(storage, AR_MODE_READONLY), 0);
}

CO_TEST(ArchiveDamage, AnOlderCommitIsFoundByItsCopyToo) {
  const TestStorage storage;
  TestArchive ar(storage);
  std::map<std::string, uint64_t> ends;
  for (const char* name : {"first", "second", "third"}) {
    BackUpAs(name, ar);
    ends[name] = ar->position->committed.offs + AR_PAGE_SIZE;
  }
  ASSERT_EQ(ar.Close(), 0);

  std::string bytes = TestSupport::ReadFile(storage.Path(ar.name));
  bytes.replace(ends["second"] - AR_PAGE_SIZE, AR_PAGE_SIZE, AR_PAGE_SIZE, '\0');
  TestSupport::WriteFile(storage.Path(ar.name), bytes);
  for (const auto& [name, end] : ends) {
    EmptyPageCache();
    ASSERT_EQ(ar.Open(storage, AR_MODE_READONLY, 0, end), 0);
    EXPECT_EQ(archive_get_meta(ar, AR_META_DESCRIPTION), name);
    ASSERT_EQ(ar.Close(), 0);
  }
}

// The offsets of one map's leaves in the tree that has the most, in the order in which they were
// written: that of their keys.
std::vector<size_t> LeavesOf(const std::string& bytes, uint8_t map) {
  std::map<uint32_t, std::vector<size_t>> trees;
  for (size_t at = 0; at < bytes.size(); at += AR_PAGE_SIZE) {
    const auto* page = reinterpret_cast<const uint8_t*>(&bytes[at]);
    const lsm_seg_hdr header = lsm_seg_hdr_from_bytes(page + AR_PAGE_HEADER_SIZE);
    if (page[1] == AR_PAGE_LSM_LEAF && header.magic == LSM_LEAF_MAGIC && header.id == map) {
      trees[header.seq].push_back(at);
    }
  }
  return std::ranges::max(std::views::values(trees), {}, &std::vector<size_t>::size);
}

// As a misdirected write leaves it.
CO_TEST(ArchiveDamage, AnIndexPageInAnothersPlaceCostsNoBackupAndGivesNoWrongByte) {
  const TestStorage storage;
  TestArchive ar(storage);
  Contents first;
  for (int i = 0; i < 3000; ++i) first[std::to_string(10'000 + i)] = std::to_string(i) + " first";
  BackUp(ar, first);
  Contents second = first;
  second["10000"] = "second";
  BackUp(ar, {{"10000", "second"}}, AR_SLICE_INCREMENTAL);
  ASSERT_EQ(ar.Close(), 0);

  const std::string whole = TestSupport::ReadFile(storage.Path(ar.name));
  for (const uint8_t map : {'N', 'D'}) {
    SCOPED_TRACE(map);
    const std::vector<size_t> leaves = LeavesOf(whole, map);
    ASSERT_GT(leaves.size(), 4U);
    std::string bytes = whole;
    bytes.replace(leaves[1], AR_PAGE_SIZE, whole, leaves[2], AR_PAGE_SIZE);
    TestSupport::WriteFile(storage.Path(ar.name), bytes);

    ar.Reopen(AR_MODE_APPEND);
    ASSERT_EQ(archive_slice_create(ar, AR_SLICE_INCREMENTAL), 0);
    int refused = 0;
    for (const auto& [name, old] : second) {
      EXPECT_NE(archive_item_exists(ar, name, 1), 0) << name;
      ar_item* item = nullptr;
      const int result = archive_item_add(ar, name, 0, &item);
      if (result == 0) {
        const uint64_t kept = archive_item_get_size(item);
        archive_item_close(item);
        ASSERT_EQ(kept, old.size()) << name;
      } else {
        refused += result == AR_ERR_CORRUPTED;
      }
    }
    if (map == 'N') {
      EXPECT_GT(refused, 10);
    }
    // The third backup may fail, but must not harm the others.
    archive_slice_finish(ar);
    archive_commit(ar);
    ar.Abandon();

    ar.Reopen(AR_MODE_READONLY);
    for (uint32_t slice_id = 1; slice_id <= archive_get_slice_cnt(ar); ++slice_id) {
      const Contents& contents = slice_id == 1 ? first : second;
      int lost = 0;
      for (const auto& [name, old] : contents) {
        std::string read;
        const int result = Get(ar, name, slice_id, &read);
        if (result < 0) {
          ++lost;
          ASSERT_EQ(result, AR_ERR_CORRUPTED) << name << " of slice " << slice_id;
        } else {
          ASSERT_EQ(read, old) << name << " of slice " << slice_id;
        }
      }
      EXPECT_GT(lost, 10);
      EXPECT_LT(lost, 1000);
    }
  }
}

}  // namespace
