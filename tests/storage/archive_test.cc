// Backups on the service, after one that has ended badly.

#include "libvornik/archive.h"

#include "libkiv_io/format.h"
#include "liborvel_client/connect/retry.h"
#include "libvornik/item_list.h"
#include "libvornik/orvel.h"
#include "libvornik/pages/cache.h"
#include "libvornik/slice.h"
#include "libvornik/stream.h"
#include "libvornik/upkeep.h"
#include "tests/storage/testing/storage_test_base.h"

namespace {

constexpr char kName[] = "test.qmrf";
constexpr char kPath[] = "1/test.qmrf";
constexpr char kNoPunching[] = R"([{"request": "punch_holes", "code": "0x0098005D"}])";

int First(int result, int later) { return result != 0 ? result : later; }

// All but the fixtures run in a coroutine.
class OpenArchive {
 public:
  // By itself it punches holes once `least_unused` bytes could go.
  OpenArchive(orvel_client* client, uint32_t mode, const char* name = kName,
              uint64_t least_unused = 0) {
    EXPECT_EQ(ar_io_open_orvel_dir_cl(client, "/1", &dir_, nullptr), 0);
    archive_set_punch_hole_thresholds(ar_, 0, least_unused, 0);
    result_ = archive_open(ar_, dir_, name, mode, nullptr);
  }
  OpenArchive(const OpenArchive&) = delete;
  OpenArchive& operator=(const OpenArchive&) = delete;
  ~OpenArchive() {
    if (archive_is_opened(ar_)) Close();
    archive_free(ar_);
    ar_io_dir_put(dir_);
  }

  int result() const { return result_; }
  int Close() { return archive_close(ar_, nullptr); }
  operator archive*() const { return ar_; }

 private:
  archive* ar_ = archive_alloc();
  ar_io_dir* dir_ = nullptr;
  int result_ = 0;
};

int Write(archive* ar, const std::string& data, const std::string& name = "data") {
  ar_item* item = nullptr;
  constexpr int kFlags = KIV_O_RDWR | KIV_O_CREAT | KIV_O_TRUNC;
  if (int result = archive_item_open(ar, name, 0, kFlags, &item)) return result;
  ar_stream* stream = nullptr;
  int result = archive_item_get_write_stream(item, 0, &stream);
  if (result == 0) {
    result = archive_stream_write(stream, 0, data.data(), data.size(), 0);
    result = First(result, archive_stream_close(stream));
  }
  if (result == 0) result = archive_item_complete(item);
  return First(result, archive_item_close(item));
}

int BackUp(archive* ar, const std::string& data) {
  const int begun = archive_slice_unfinished(ar) ? archive_slice_cleanup(ar)
                                                 : archive_slice_create(ar, AR_SLICE_FULL);
  if (begun != 0) return begun;
  if (int result = Write(ar, data)) return result;
  if (int result = archive_slice_finish(ar)) return result;
  return archive_commit(ar);
}

// What the slice holds from `offset` on, read from the service; a failure is a text.
std::string Restore(archive* ar, uint32_t slice_id, uint64_t offset, size_t size) {
  ar_page_cache_purge(ar_get_global_page_cache());
  ar_item_list list{.slice_id = slice_id};
  std::string data(size, '\0');
  int result = ar_item_list_start(ar, &list);
  if (result > 0) {
    ar_item* item = archive_item_open_by_info(ar, &list.item);
    result = archive_item_read_simple(item, 0, offset, data.data(), data.size());
    archive_item_close(item);
  }
  ar_item_list_release(&list);
  return result == static_cast<int>(size) ? data : "failure " + std::to_string(result);
}

int Validate(archive* ar) {
  return First(archive_validate_trees(0, ar, nullptr),
               archive_validate_segments(0, ar, 0, nullptr));
}

class Backups : public StorageTest {
 protected:
  static constexpr uint64_t kQuota = 24 * kMiB;

  // Opens the archive, works on it and closes it.
  int Use(uint32_t mode, const std::function<int(archive*)>& work) {
    return In([&] {
      OpenArchive ar(client_, mode);
      if (ar.result() != 0) return ar.result();
      const int result = work(ar);
      return First(result, ar.Close());
    });
  }
  int AddBackup(const std::string& data) {
    return Use(AR_MODE_APPEND | AR_OPEN_CREATE, [&](archive* ar) { return BackUp(ar, data); });
  }

  void StartWithQuota(uint64_t quota) {
    Start(kiv_format(R"({"accounts": {"alice": {"quota": %lu}}})", quota));
  }

  // Two backups, and a third that has met the quota, filled the account to its last byte, and could
  // not clean up.
  void FillAccount() {
    StartWithQuota(kQuota);
    ASSERT_EQ(AddBackup(first_), 0);
    ASSERT_EQ(AddBackup(second_), 0);
    service_->SetFaults(kNoPunching);
    ASSERT_EQ(AddBackup(RandomBytes(2 * kQuota, 3)), AR_ERR_NO_SPACE);
    service_->SetFaults("[]");
    const uint64_t stored = service_->Tell("files")[kPath]["ondisk_size"].asUInt64();
    service_->Tell("change_account", kiv_format(R"({"used": %lu})", kQuota - stored));
  }

  const std::string first_ = RandomBytes(8 * kMiB, 1);
  const std::string second_ = RandomBytes(4 * kMiB, 2);
};

IN_BOTH_VERSIONS(BackupsInBoth, Backups);

TEST_P(BackupsInBoth, AFullAccountCanBeEmptied) {
  FillAccount();
  EXPECT_EQ(Use(AR_MODE_APPEND, [](archive* ar) { return archive_slice_rm(ar, 1, nullptr); }), 0);
  EXPECT_EQ(AddBackup(first_), 0);
  EXPECT_EQ(Use(AR_MODE_READONLY, Validate), 0);
}

TEST_P(BackupsInBoth, AnOversizedBackupLeavesTheOthersTheirRoom) {
  StartWithQuota(kQuota);
  ASSERT_EQ(AddBackup(first_), 0);
  ASSERT_EQ(AddBackup(RandomBytes(2 * kQuota, 3)), AR_ERR_NO_SPACE);
  EXPECT_EQ(In([&] {
              OpenArchive other(client_, AR_MODE_APPEND | AR_OPEN_CREATE, "other.qmrf");
              const int result = BackUp(other, second_);
              return First(result, other.Close());
            }),
            0);
  EXPECT_EQ(Use(AR_MODE_READONLY, Validate), 0);
}

// Each night a few of many small files change, which leaves superseded index pages behind.
TEST_P(BackupsInBoth, AnAccountFullOfSmallBackupsCanBeEmptied) {
  constexpr int kFiles = 3000;
  StartWithQuota(8 * kMiB);
  const auto back_up = [&](int night) {
    return In([&] {
      OpenArchive ar(client_, AR_MODE_APPEND | AR_OPEN_CREATE, kName, UINT64_MAX);
      int result = ar.result();
      if (result == 0) {
        result = archive_slice_create(ar, night == 0 ? AR_SLICE_FULL : AR_SLICE_INCREMENTAL);
      }
      for (int file = night % 10; file < kFiles && result == 0; file += night == 0 ? 1 : 10) {
        result = Write(ar, std::to_string(night), std::to_string(file) + std::string(100, 'x'));
      }
      if (result == 0) result = archive_slice_finish(ar);
      return archive_is_opened(ar) ? First(result, ar.Close()) : result;
    });
  };
  int nights = 0;
  // Else the pages would go before it comes to that.
  service_->SetFaults(kNoPunching);
  while (nights < 100 && back_up(nights) == 0) ++nights;
  service_->SetFaults("[]");
  ASSERT_LT(nights, 100);
  EXPECT_EQ(Use(AR_MODE_APPEND, [](archive* ar) { return archive_slice_rm(ar, 1, nullptr); }), 0);
  EXPECT_EQ(back_up(nights), 0);
  EXPECT_EQ(Use(AR_MODE_APPEND, archive_punch_holes), 0);
  EXPECT_EQ(Use(AR_MODE_READONLY, Validate), 0);
}

TEST_P(BackupsInBoth, ARestoreGoesOnWhileAFullAccountGetsItsTailBack) {
  FillAccount();
  orvel_client* writer = NewClient();
  orvel_client* reader = NewClient();
  In([&] {
    OpenArchive restore(reader, AR_MODE_READONLY);
    ASSERT_EQ(restore.result(), 0);
    EXPECT_EQ(Restore(restore, 2, 0, kMiB), second_.substr(0, kMiB));
    {
      OpenArchive ar(writer, AR_MODE_APPEND);
      ASSERT_EQ(ar.result(), 0);
      // Version 1 punches nothing while there is a reader.
      const int expected = version_ == kOrvelProtoV1 ? AR_ERR_NO_SPACE : 0;
      EXPECT_EQ(BackUp(ar, "more"), expected);
      EXPECT_EQ(ar.Close(), expected);
    }
    EXPECT_TRUE(Restore(restore, 2, kMiB, 3 * kMiB) == second_.substr(kMiB));
  });
}

TEST_P(BackupsInBoth, AWriterKilledAfterPunchingTheTailLeavesTheLastCommit) {
  FillAccount();
  const char* write = version_ == kOrvelProtoV1 ? "append" : "pwrite";
  service_->SetFaults(kiv_format(R"([{"request": "%s", "code": "0x0098005D"}])", write));
  EXPECT_EQ(AddBackup("more"), AR_ERR_NO_SPACE);
  EXPECT_GE(Count("punch_holes"), 1);
  service_->SetFaults("[]");
  EXPECT_EQ(Use(AR_MODE_READONLY, Validate), 0);
  EXPECT_EQ(Use(AR_MODE_READONLY,
                [&](archive* ar) {
                  EXPECT_EQ(archive_get_slice_cnt(ar), 2);
                  EXPECT_TRUE(Restore(ar, 1, 0, first_.size()) == first_);
                  return 0;
                }),
            0);
}

// When the open asks again depends on the account; a dead writer's lock lives for up to a minute.
TEST_F(Backups, AnOpenAsksOnceMoreAfterTheLockOfAKilledWriterHasLapsed) {
  Start();
  In([&] {
    ar_io_dir* dir = nullptr;
    ASSERT_EQ(ar_io_open_orvel_dir_cl(client_, "/1", &dir, nullptr), 0);
    const uint32_t patience_ms = ar_io_orvel_get_dir_timeout(dir)[AR_ORVEL_OPEN];
    ar_io_dir_put(dir);
    for (client_->retry_seed = 0; client_->retry_seed < 1000; ++client_->retry_seed) {
      uint32_t asks_at_ms = 0;
      for (int attempt = 1; asks_at_ms <= 60'000; ++attempt)
        asks_at_ms += orvel_retry_pause_ms(*client_, attempt, -KIV_ERR_LOCKED);
      ASSERT_LT(asks_at_ms, patience_ms);
    }
  });
}

TEST_P(BackupsInBoth, ACloseBehindTheCallersDeadlineGivesTheLockBack) {
  Start();
  In([&] {
    OpenArchive ar(client_, AR_MODE_APPEND | AR_OPEN_CREATE);
    EXPECT_EQ(BackUp(ar, "data"), 0);
    kiv_co_ctx_set_timeout_(1);
    kiv_co_sleep(5);
    EXPECT_EQ(ar.Close(), 0);
  });
  EXPECT_EQ(Locks(kPath), "");
  EXPECT_EQ(AddBackup("more"), 0);
}

// A new archive that gets no commit takes its file away again.
TEST_P(BackupsInBoth, AFirstBackupWhoseLockHasLapsedDeletesNoOthers) {
  Start();
  orvel_client* late = NewClient();
  orvel_client* other = NewClient();
  In([&] {
    OpenArchive ar(late, AR_MODE_APPEND | AR_OPEN_CREATE);
    ASSERT_EQ(ar.result(), 0);
    service_->Tell("expire_locks");
    EXPECT_EQ(BackUp(OpenArchive(other, AR_MODE_APPEND | AR_OPEN_CREATE), first_), 0);
    EXPECT_NE(BackUp(ar, second_), 0);
  });
  EXPECT_EQ(Use(AR_MODE_READONLY, Validate), 0);
}

TEST_P(BackupsInBoth, ACallersDeadlineEndsNoCallOnAnOpenArchive) {
  Start();
  In([&] {
    OpenArchive ar(client_, AR_MODE_APPEND | AR_OPEN_CREATE);
    EXPECT_EQ(BackUp(ar, first_), 0);
    kiv_co_ctx_set_timeout_(1);
    kiv_co_sleep(5);
    EXPECT_EQ(BackUp(ar, second_), 0);
    EXPECT_EQ(archive_slice_rm(ar, 1, nullptr), 0);
    EXPECT_GE(Count("punch_holes"), 1);
    EXPECT_TRUE(Restore(ar, 2, 0, second_.size()) == second_);
  });
}

TEST_P(BackupsInBoth, ACertificateRevokedInTheMiddleIsNamed) {
  Start();
  orvel_file* file = Open("/1/a");
  ASSERT_EQ(Append(file, "first"), 0);
  ASSERT_EQ(Sync(file), 0);
  service_->Tell("revoke", kiv_format(R"({"certificate": "%s"})", certificate_.c_str()));
  service_->Tell("drop_connections");
  const Stopwatch watch;
  Append(file, "second");
  EXPECT_EQ(Sync(file), -KIV_ERR_SSL_CERT_REVOKED);
  EXPECT_EQ(TryOpen("/1/b", kCreate), -KIV_ERR_SSL_CERT_REVOKED);
  EXPECT_LT(watch.Seconds(), 15);
}

// Under version 1, which is what clients use unless told otherwise, a lock lapses while the
// network, or the process, is away for a minute.
class Lapsed : public Backups {
 protected:
  // Restores the first backup, whose second half it reads after the lock has lapsed.
  // Without a lock, a read is refused with `code`.
  void RestoreAround(const std::function<void(archive*)>& meanwhile, const std::string& second_half,
                     const char* code = "0x00980411") {
    Start(kiv_format(R"({"gateway": {"locked_reads": "%s"}})", code));
    ASSERT_EQ(AddBackup(first_), 0);
    ASSERT_EQ(AddBackup(second_), 0);
    orvel_client* writer = client_;
    orvel_client* reader = restoring_ = NewClient();
    client_ = writer;
    In([&] {
      OpenArchive restore(reader, AR_MODE_READONLY);
      ASSERT_EQ(restore.result(), 0);
      const size_t half = first_.size() / 2;
      EXPECT_TRUE(Restore(restore, 1, 0, half) == first_.substr(0, half));
      service_->Tell("expire_locks");
      meanwhile(restore);
      EXPECT_TRUE(Restore(restore, 1, half, half) == second_half);
    });
  }

  int RemoveFirstBackup() {
    OpenArchive ar(client_, AR_MODE_APPEND);
    return archive_slice_rm(ar, 1, nullptr);
  }

  orvel_client* restoring_ = nullptr;
};

TEST_F(Lapsed, ARestoreWhoseLockHasLapsedGoesOn) {
  for (const char* code : {"0x00980411", "0x00980068"}) {
    int64_t opens = 0;
    RestoreAround([&](archive*) { opens = Count("open"); }, first_.substr(first_.size() / 2), code);
    EXPECT_EQ(Count("open"), opens + 1) << "the reads that fail together share one";
  }
}

TEST_F(Lapsed, ARestoreEndsIfItsBytesMayHaveBeenPunched) {
  const auto remove = [&](archive*) {
    EXPECT_EQ(RemoveFirstBackup(), 0);
    EXPECT_GE(Count("punch_holes"), 1);
  };
  RestoreAround(remove, "failure " + std::to_string(AR_ERR_CHANGED));
}

// The gateway serves the sleeper's reads all the same, and another's bytes are no damage.
TEST_F(Lapsed, ARestoreThatHasSleptSaysThatTheArchiveHasChanged) {
  const auto replace = [&](archive*) {
    service_->Tell("configure", R"({"gateway": {"locked_reads": false}})");
    EXPECT_EQ(RemoveFirstBackup(), 0);
    restoring_->session.settings.slept_ms = 66'000;
  };
  RestoreAround(replace, "failure " + std::to_string(AR_ERR_CHANGED));
}

// What a client may read does not show which of its handles have a lock.
TEST_F(Lapsed, ARestoreAndARemovalMayShareAClient) {
  Start();
  client_->session.settings.lock_renewal_ms = 100;
  ASSERT_EQ(AddBackup(first_), 0);
  ASSERT_EQ(AddBackup(second_), 0);
  In([&] {
    OpenArchive restore(client_, AR_MODE_READONLY);
    ASSERT_EQ(restore.result(), 0);
    service_->Tell("expire_locks");
    while (ClientLog().find("Failed to renew the lock") == std::string::npos) kiv_co_sleep(10);
    EXPECT_EQ(RemoveFirstBackup(), 0);
    EXPECT_EQ(Restore(restore, 1, 0, first_.size()), "failure " + std::to_string(AR_ERR_CHANGED));
  });
}

// While holes are punched, nobody else can open the file.
TEST_F(Lapsed, ACancellationEndsTheWaitForAWriterWhoPunches) {
  std::optional<Stopwatch> since_cancellation;
  kiv_co_ref removal;
  kiv_co_ref cancellation;
  const auto remove = [&](archive* restore) {
    service_->SetFaults(R"([{"request": "punch_holes", "hold": true}])");
    removal = kiv_co_create(nullptr, [&] { return RemoveFirstBackup(); });
    while (service_->Counter("held") == 0) kiv_co_sleep(10);
    const int64_t opens = Count("open");
    cancellation = kiv_co_create(nullptr, [&, opens, restore] {
      while (Count("open") == opens) kiv_co_sleep(10);
      since_cancellation.emplace();
      return archive_cancel(restore);
    });
  };
  RestoreAround(remove, "failure " + std::to_string(AR_ERR_CANCELED));
  EXPECT_LT(since_cancellation->Seconds(), 5);
  service_->Tell("release");
  EXPECT_EQ(In([&] { return kiv_co_join(cancellation), kiv_co_join(removal); }), 0);
}

}  // namespace
