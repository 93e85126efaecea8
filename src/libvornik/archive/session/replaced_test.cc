// Archives whose files others copy, move and restore, and the copies of one archive.

#include <gmock/gmock.h>

#include <filesystem>

#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/engine/writes.h"
#include "libvornik/orvel.h"
#include "libvornik/testing/content.h"
#include "libvornik/testing/faulty_dir.h"
#include "tests/support/stand_in.h"

namespace {

namespace fs = std::filesystem;
using TestSupport::WriteFile;
using Files = std::map<std::string, std::string>;

constexpr uint32_t kCreate = AR_MODE_APPEND | AR_OPEN_CREATE;

// Items that differ with `seed`, while the archives that hold them are alike in every size.
Contents ManyItems(char seed) {
  Contents items;
  for (int i = 0; i < 300; ++i) items["item " + std::to_string(i)] = std::string(3000, seed) + "!";
  for (int i = 0; i < 10; ++i) items["large " + std::to_string(i)] = Noise(40'000, 100 * seed + i);
  return items;
}

Files BackedUp(char seed, const TestArchive::Configure& configure) {
  const TestStorage storage;
  TestArchive ar(storage, kCreate, configure);
  BackUp(ar, ManyItems(seed));
  EXPECT_EQ(ar.Close(), 0);
  return storage.Files();
}

// As `cp` does it: the files stay the same, and their bytes change.
void CopyOver(const TestStorage& storage, const Files& files) {
  for (const auto& [name, bytes] : files) WriteFile(storage.Path(name), bytes);
}

// As `mv` does it.
void MoveOver(const TestStorage& storage, const Files& files) {
  for (const auto& [name, bytes] : files) {
    WriteFile(storage.Path("new"), bytes);
    fs::rename(storage.Path("new"), storage.Path(name));
  }
}

// Neither the other's bytes nor its names.
void ExpectNothingOf(const Contents& others, const Contents& shown) {
  for (const auto& [name, bytes] : shown) {
    const auto other = others.find(name);
    EXPECT_TRUE(other == others.end() || other->second != bytes) << name;
  }
}

CO_TEST(ReplacedArchive, AnotherThatIsCopiedOverAnOpenOneIsNotTakenForIt) {
  for (const uint64_t split_size : {uint64_t{0}, uint64_t{200'000}}) {
    SCOPED_TRACE(split_size);
    const Files own = BackedUp('a', SplitAt(split_size));
    const Files other = BackedUp('b', SplitAt(split_size));
    const TestStorage storage;
    CopyOver(storage, own);
    TestArchive reader(storage, AR_MODE_READONLY), writer(storage, AR_MODE_APPEND);
    EmptyPageCache();

    CopyOver(storage, other);
    ExpectNothingOf(ManyItems('b'), Shown(reader));
    CopyOver(storage, own);

    EXPECT_EQ(Shown(reader), ManyItems('a'));
    const Contents more = {{"more", "bytes"}};
    BackUp(writer, more, AR_SLICE_INCREMENTAL);
    EXPECT_EQ(writer.Close(), 0);
    EXPECT_EQ(Shown(reader), ManyItems('a'));
    writer.Reopen(AR_MODE_READONLY);
    Contents all = ManyItems('a');
    all.insert(more.begin(), more.end());
    EXPECT_EQ(Shown(writer), all);
  }
}

CO_TEST(ReplacedArchive, AVolumeThatIsOpenedLaterIsTheArchivesOwn) {
  const Files own = BackedUp('a', SplitAt(100'000));
  const TestStorage storage;
  CopyOver(storage, own);
  const TestArchive reader(storage, AR_MODE_READONLY);
  EmptyPageCache();
  MoveOver(storage, BackedUp('b', SplitAt(100'000)));
  ExpectNothingOf(ManyItems('b'), Shown(reader));
}

CO_TEST(ReplacedArchive, AnotherThatComesAndGoesBetweenTwoLooksIsNotRead) {
  const Files own = BackedUp('a', {});
  const Files other = BackedUp('b', {});
  const TestStorage storage;
  CopyOver(storage, own);
  FaultyDir watched(storage);
  const TestArchive reader(watched.get(), AR_MODE_READONLY);
  EmptyPageCache();
  // So that the file has changed.
  CopyOver(storage, own);
  std::map<uint64_t, int> reads;
  bool is_replaced = false;
  watched.judge = [&](const FaultyDir::Call& call) {
    // A look reads single pages.
    const bool replaces =
        call.op == "read" && call.length > AR_PAGE_SIZE && ++reads[call.offset] == 2;
    if (replaces != is_replaced) CopyOver(storage, replaces ? other : own);
    is_replaced = replaces;
    return FaultyDir::Fate();
  };
  EXPECT_EQ(Shown(reader), ManyItems('a'));
}

// Some programs copy from the beginning on, and leave the rest as it is until they come to it.
CO_TEST(ReplacedArchive, OneThatIsOnlyHalfOverwrittenIsNotRead) {
  const Files own = BackedUp('a', {});
  const Files other = BackedUp('b', {});
  const TestStorage storage;
  CopyOver(storage, own);
  const TestArchive reader(storage, AR_MODE_READONLY);
  EmptyPageCache();
  const auto& [name, bytes] = *other.begin();
  const std::string half = bytes.substr(0, bytes.size() / 2);
  WriteFile(storage.Path(name), half + own.at(name).substr(half.size()));
  ExpectNothingOf(ManyItems('b'), Shown(reader));
}

CO_TEST(ReplacedArchive, ACommitIntoAFileThatHasLostItsNameFails) {
  for (const bool is_deleted : {false, true}) {
    for (const bool has_changes : {false, true}) {
      SCOPED_TRACE(testing::Message() << is_deleted << has_changes);
      const TestStorage storage;
      TestArchive ar(storage);
      BackUp(ar, ManyItems('a'));
      ASSERT_EQ(archive_commit(ar), 0);
      const Files before = storage.Files();
      if (is_deleted) {
        fs::remove(storage.Path(ar.name));
      } else {
        MoveOver(storage, before);
      }
      if (has_changes) {
        archive_set_meta(ar, AR_META_DESCRIPTION, "lost");
      }
      EXPECT_EQ(archive_commit(ar), AR_ERR_CHANGED);
      EXPECT_EQ(ar.Close(), AR_ERR_CHANGED);
      EXPECT_EQ(storage.Files(), is_deleted ? Files() : before);
    }
  }
}

CO_TEST(ReplacedArchive, OneThatWasDeletedLeavesNothingInTheWayOfTheNext) {
  const TestStorage storage;
  TestArchive ar(storage, kCreate, SplitAt(200'000));
  BackUp(ar, ManyItems('a'));
  ASSERT_EQ(archive_commit(ar), 0);
  ASSERT_EQ(archive_slice_create(ar, AR_SLICE_INCREMENTAL), 0);
  for (const auto& [name, bytes] : storage.Files()) fs::remove(storage.Path(name));
  Put(ar, "lost", Noise(500'000));
  archive_slice_finish(ar);
  EXPECT_EQ(archive_commit(ar), AR_ERR_CHANGED);
  EXPECT_EQ(ar.Close(), AR_ERR_CHANGED);
  EXPECT_EQ(storage.Files(), Files());
}

CO_TEST(ReplacedArchive, ACommitNamesNothingThatACopyHasTakenAway) {
  const TestStorage storage;
  TestArchive ar(storage);
  BackUp(ar, ManyItems('a'));
  ASSERT_EQ(archive_commit(ar), 0);
  const Files before = storage.Files();
  ASSERT_EQ(archive_slice_create(ar, AR_SLICE_INCREMENTAL), 0);
  ASSERT_EQ(Put(ar, "large", Noise(20 << 20, 7)), 0);
  ar_io_write_queue_wait_empty(ar->io.get());
  ASSERT_GT(fs::file_size(storage.Path(ar.name)), before.begin()->second.size());
  CopyOver(storage, before);
  archive_slice_finish(ar);
  EXPECT_EQ(archive_commit(ar), AR_ERR_CHANGED);
  EXPECT_EQ(ar.Close(), AR_ERR_CHANGED);
  ar.Reopen(AR_MODE_READONLY);
  EXPECT_EQ(Shown(ar), ManyItems('a'));
}

CO_TEST(ReplacedArchive, AnotherThatIsCopiedOverAnOpenOneIsNotWrittenInto) {
  const Files other = BackedUp('b', {});
  for (const bool has_commit : {false, true}) {
    SCOPED_TRACE(has_commit);
    const TestStorage storage;
    TestArchive ar(storage);
    if (has_commit) {
      BackUp(ar, {{"first", "bytes"}});
      ASSERT_EQ(archive_commit(ar), 0);
    }
    CopyOver(storage, other);
    archive_slice_create(ar, AR_SLICE_FULL);
    Put(ar, "lost", Noise(100'000));
    archive_slice_finish(ar);
    EXPECT_EQ(archive_commit(ar), AR_ERR_CHANGED);
    EXPECT_EQ(ar.Close(), AR_ERR_CHANGED);
    EXPECT_TRUE(storage.Files() == other);
  }
}

CO_TEST(ReplacedArchive, OneThatNeverHadACommitDeletesNoOther) {
  const Files other = BackedUp('b', SplitAt(100'000));
  for (const auto put_there : {CopyOver, MoveOver}) {
    const TestStorage storage;
    TestArchive ar(storage);
    put_there(storage, other);
    ar.Abandon();
    EXPECT_EQ(storage.Files(), other);
  }
}

CO_TEST(ReplacedArchive, ARottenCopyIsNotReadFromTheCache) {
  for (const bool is_last_volume : {false, true}) {
    const TestStorage storage;
    TestArchive ar(storage, kCreate, SplitAt(300'000));
    BackUp(ar, ManyItems('a'));
    ASSERT_EQ(ar.Close(), 0);
    Files files = storage.Files();
    ASSERT_GT(files.size(), 1u);
    const std::string name = is_last_volume ? files.rbegin()->first : ar.name;
    // All but the pages that an open reads.
    files[name].replace(4096, 250'000, std::string(250'000, 'x'));
    const fs::file_time_type time = fs::last_write_time(storage.Path(name));
    MoveOver(storage, {{name, files[name]}});
    fs::last_write_time(storage.Path(name), time);
    if (ar.Open(storage, AR_MODE_READONLY) != 0) continue;
    EXPECT_NE(Shown(ar), ManyItems('a'));
  }
}

CO_TEST(ReplacedArchive, WhatItsOwnWriterHasLeftInTheCacheIsStillGood) {
  const TestStorage storage;
  FaultyDir watched(storage);
  TestArchive ar(watched.get(), kCreate, SplitAt(100'000));
  BackUp(ar, ManyItems('a'));
  ASSERT_EQ(ar.Close(), 0);
  ASSERT_EQ(ar.Open(watched.get(), AR_MODE_READONLY), 0);
  watched.calls.clear();
  EXPECT_EQ(Shown(ar), ManyItems('a'));
  EXPECT_THAT(watched.Trace({"read"}), testing::IsEmpty());
}

CO_TEST(ReplacedArchive, TheCopiesOfTwoAccountsShareNothing) {
  const TestSupport::StandIn service(R"({"accounts": {"alice": {}, "bob": {}}})");
  const Files files = BackedUp('a', {});
  std::map<std::string, ar_io_dir*> accounts = {{"alice", nullptr}, {"bob", nullptr}};
  for (auto& [account, dir] : accounts) {
    const std::string path = service.StoredPath(std::string("/1/") + TestArchive::kName, account);
    fs::create_directories(fs::path(path).parent_path());
    WriteFile(path, files.begin()->second);
    const auto certificate = service.ClientCertificate(R"({"account": ")" + account + "\"}");
    const std::string digest = service.Description()["gateway_digest"].asString();
    ASSERT_EQ(ar_io_open_orvel_dir(service.Gateway().HostPort, {certificate.Pem, {}, digest},
                                   nullptr, nullptr, "/1", &dir, nullptr),
              0);
  }
  const auto back_up = [](ar_io_dir* dir, const Contents& contents) {
    TestArchive ar(dir, AR_MODE_APPEND);
    BackUp(ar, contents);
  };
  {
    TestArchive of_alice(accounts["alice"], AR_MODE_APPEND);
    TestArchive of_bob(accounts["bob"], AR_MODE_APPEND);
    BackUp(of_alice, ManyItems('c'));
    BackUp(of_bob, ManyItems('d'));
    EXPECT_EQ(Shown(of_alice), ManyItems('c'));
    EXPECT_EQ(Shown(of_bob), ManyItems('d'));
  }
  back_up(accounts["alice"], {{"last", "of alice"}});
  EXPECT_EQ(Shown(TestArchive(accounts["bob"], AR_MODE_READONLY)), ManyItems('d'));
  for (const auto& [account, dir] : accounts) EXPECT_EQ(ar_io_dir_put(dir), 0);
}

}  // namespace
