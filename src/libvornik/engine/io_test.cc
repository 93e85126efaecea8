// The engine as a whole.

#include "libvornik/engine/io.h"

#include <filesystem>
#include <sstream>

#include "libkiv_io/random.h"
#include "libkiv_io/testing/captured_log.h"
#include "libvornik/engine/testing/rig.h"
#include "libvornik/io/testing/pretended_share.h"
#include "libvornik/orvel.h"
#include "tests/object_store/object_store.h"
#include "tests/support/stand_in.h"

namespace {

using TestSupport::ObjectStore;

enum class Storage { kFolder, kService, kObjects };

struct Setup {
  const char* name;
  Storage storage;
  ar_mode mode;
  uint64_t split_size = 0;
  bool vectored = true;
};

void PrintTo(const Setup& setup, std::ostream* out) { *out << setup.name; }

OwnedDir Open(Storage storage, const std::string& location) {
  if (storage == Storage::kFolder) return OpenFolder(location);
  if (storage == Storage::kObjects) return OpenObjectStore(location);
  std::string host, certificate, digest;
  std::istringstream(location) >> host >> certificate >> digest;
  ar_io_dir* dir = nullptr;
  EXPECT_EQ(
      ar_io_open_orvel_dir(host, {certificate, {}, digest}, nullptr, nullptr, "/1", &dir, nullptr),
      0);
  return OwnedDir(dir);
}

// The same random runs in every process, and the version that each page has after them.
class Runs {
 public:
  explicit Runs(const Setup& setup) : setup_(setup) {}

  // Without an engine they are only reckoned.
  void Write(ar_io* io) {
    for (uint32_t version = 1; version <= 60; ++version) {
      const auto count = static_cast<uint32_t>(Draw(1, Draw(0, 1) ? 5 : 400));
      const uint64_t end = versions_.size();
      const uint64_t first = setup_.mode == AR_MODE_REWRITE && Draw(0, 1) ? Draw(0, end) : end;
      versions_.resize(std::max(end, first + count));
      std::fill_n(&versions_[first], count, version);
      const uint64_t probe = Draw(0, versions_.size() - 1);
      // A sync ends an object, so there it comes only last.
      const bool sync = Draw(0, 9) == 0 && setup_.storage != Storage::kObjects;
      if (io == nullptr) continue;
      ASSERT_EQ(WritePages(*io, first, count, version), 0);
      ASSERT_EQ(CheckRun(*io, probe), 0);
      ASSERT_EQ(sync ? ar_io_write_sync(io) : 0, 0);
    }
  }

  void CheckAll(ar_io& io) const {
    for (uint64_t first = 0; first < versions_.size(); first += LengthAt(first)) {
      ASSERT_EQ(CheckRun(io, first), 0) << first;
    }
  }

  uint64_t size() const { return versions_.size() * kPage; }

 private:
  uint64_t Draw(uint64_t low, uint64_t high) { return kiv_rand_range(random_, low, high); }
  uint32_t LengthAt(uint64_t first) const {
    uint32_t count = 1;
    while (first + count < versions_.size() && versions_[first + count] == versions_[first])
      ++count;
    return count;
  }
  int CheckRun(ar_io& io, uint64_t first) const {
    return CheckPages(io, first, LengthAt(first), versions_[first]);
  }

  const Setup setup_;
  kiv_rng random_{15};
  std::vector<uint32_t> versions_;
};

void ReadRuns(const Setup& setup, const std::string& location) {
  Runs runs(setup);
  runs.Write(nullptr);
  Engine io(Open(setup.storage, location).get(), AR_MODE_READONLY);
  ar_io_set_split_size(&io, setup.split_size);
  vol_preallocate(&io, runs.size());
  io.file_size = runs.size();
  runs.CheckAll(io);
}

void WriteRuns(const Setup& setup, const std::string& location) {
  FaultyDir dir(Open(setup.storage, location).get());
  dir.vectored = setup.vectored;
  Engine io(dir.get(), setup.mode);
  ar_io_set_split_size(&io, setup.split_size);
  Runs runs(setup);
  runs.Write(&io);
  ASSERT_EQ(ar_io_write_sync(&io), 0);
  runs.CheckAll(io);
  EXPECT_GT(ar_io_get_bytes_read(&io), runs.size() / 2);
  RunInSecondProcess(location);
}

class EngineOn : public testing::TestWithParam<Setup> {};

TEST_P(EngineOn, RandomRunsComeBackAlsoInASecondProcessBesideTheWriter) {
  RunningProcess process;
  if (const auto location = FirstProcessSays()) {
    return run_in(process, [&] { ReadRuns(GetParam(), *location); });
  }
  const TestSupport::TempDir folder;
  std::string location = folder.Path();
  std::optional<TestSupport::StandIn> service;
  if (GetParam().storage == Storage::kService) {
    service.emplace(R"({"accounts": {"alice": {"files": {"1/other": ""}}}})");
    location = service->Gateway().HostPort + ' ' + service->ClientCertificate().Pem + ' ' +
               service->Description()["gateway_digest"].asString();
  }
  run_in(process, [&] {
    ar_set_global_page_cache_limit(1 << 20);
    WriteRuns(GetParam(), location);
    ar_reset_global_page_cache();  // Fatal unless every reference is back.
  });
}

INSTANTIATE_TEST_SUITE_P(
    , EngineOn,
    testing::Values(Setup{"Append", Storage::kFolder, AR_MODE_APPEND},
                    Setup{"Rewrite", Storage::kFolder, AR_MODE_REWRITE},
                    Setup{"Volumes", Storage::kFolder, AR_MODE_APPEND, 1 << 20},
                    Setup{"RewrittenVolumes", Storage::kFolder, AR_MODE_REWRITE, 1 << 20},
                    Setup{"NoVectoredSlots", Storage::kFolder, AR_MODE_REWRITE, 0, false},
                    Setup{"Service", Storage::kService, AR_MODE_APPEND},
                    Setup{"Objects", Storage::kObjects, AR_MODE_APPEND, 5 << 20}),
    testing::PrintToStringParamName());

CO_TEST(Engine, ASecondWriterIsRefusedAtOnceAndCreatingKeepsWhatIsThere) {
  const auto refused = [](const std::string& folder) {
    Engine second(OpenFolder(folder).get(), AR_MODE_APPEND);
    EXPECT_EQ(vol_open(&second, vol_first(&second), true, nullptr), AR_ERR_LOCKED);
  };
  if (const auto folder = FirstProcessSays()) {
    std::optional<PretendedShare> share;
    if (folder->ends_with("share")) share.emplace(*folder);
    return refused(*folder);
  }
  const TestSupport::TempDir root;
  for (const char* name : {"disk", "share"}) std::filesystem::create_directory(root / name);
  const PretendedShare share(root / "share");
  for (const std::string& folder : {root / "disk", root / "share"}) {
    TestSupport::WriteFile(folder + "/a.qmrf", "backup");
    Engine first(OpenFolder(folder).get(), AR_MODE_REWRITE);
    EXPECT_EQ(ar_io_reopen_enabled(&first), folder.ends_with("share"));
    ASSERT_EQ(vol_open(&first, vol_first(&first), true, nullptr), 0);
    refused(folder);
    RunInSecondProcess(folder);
    EXPECT_EQ(TestSupport::ReadFile(folder + "/a.qmrf"), "backup");
  }
}

CO_TEST(Engine, TheExclusiveLockTellsWhetherThereIsAReader) {
  Rig rig;
  rig.Fill(1);
  {
    Engine reader(rig.dir.get(), AR_MODE_READONLY, "a-0003.qmrf");
    EXPECT_EQ(reader.id, rig.io.id);
    ASSERT_EQ(ar_io_lock(&reader, AR_LOCK_READ, nullptr), 0);
    EXPECT_EQ(ar_io_lock(&rig.io, AR_LOCK_EXCLUSIVE, nullptr), AR_ERR_LOCKED);
  }
  EXPECT_EQ(ar_io_lock(&rig.io, AR_LOCK_EXCLUSIVE, nullptr), 0);
  EXPECT_EQ(rig.dir.Trace({"open"}).size(), 1u);
}

CO_TEST(Engine, AReaderOutwaitsAWriterWhoIsAloneForAMoment) {
  Rig rig;
  rig.Fill(1);
  const auto refuse = [&rig](int times) {
    rig.dir.judge = [=](const FaultyDir::Call& call) mutable {
      return FaultyDir::Fate{.error =
                                 call.op == "lock" && times-- > 0 ? KIV_ERR_LOCKED : KIV_ERR_OK};
    };
  };
  for (const auto& [mode, expected] :
       {std::pair(AR_MODE_READONLY, 0), {AR_MODE_APPEND, AR_ERR_LOCKED}}) {
    Engine late(rig.dir.get(), mode);
    refuse(3);
    ar_error error;
    EXPECT_EQ(vol_open(&late, vol_first(&late), false, &error), expected);
    EXPECT_EQ(error.kind != AR_ERROR_KIND_NONE, expected != 0);
  }
  Engine reader(rig.dir.get(), AR_MODE_READONLY);
  refuse(INT_MAX);
  EXPECT_EQ(vol_open(&reader, vol_first(&reader), false, nullptr), AR_ERR_LOCKED);
  rig.dir.judge = nullptr;
}

CO_TEST(Engine, AFileReplacedByAnotherArchiveServesNoOldPageAfterTheCheck) {
  Rig rig, other;
  rig.io.file_index = ar_file_page_index_invalidate(rig.io.file_index, {{'A'}, 1});
  WritePages(rig.io, 0, 3, 1);
  ASSERT_EQ(ar_io_fini(&rig.io, nullptr), 0);
  other.Fill(3);
  std::filesystem::copy_file(other.path, rig.path,
                             std::filesystem::copy_options::overwrite_existing);

  ar_io_init(&rig.io);
  ar_io_set_dir(&rig.io, rig.dir.get(), "a.qmrf", AR_MODE_READONLY);
  EXPECT_EQ(CheckPages(rig.io, 0, 3, 1), 0);
  rig.io.file_index = ar_file_page_index_invalidate(rig.io.file_index, {{'B'}, 1});
  EXPECT_EQ(CheckPages(rig.io, 0, 3), 0);
}

// Cancels once `work` is stuck, and expects that to end it and the engine within a second.
void ExpectCancellation(Rig& rig, const std::function<int()>& work,
                        const std::function<bool()>& is_stuck) {
  const kiv_co_ref waiter = kiv_co_create(nullptr, work);
  AwaitThat(is_stuck);
  ASSERT_FALSE(kiv_co_is_done(waiter));
  const uint64_t start = get_abs_time_ms();
  ar_io_cancel(&rig.io);
  EXPECT_EQ(kiv_co_join(waiter), AR_ERR_CANCELED);
  EXPECT_EQ(CheckPages(rig.io, 99, 1), AR_ERR_CANCELED);
  EXPECT_EQ(ar_io_fini(&rig.io, nullptr), 0);
  EXPECT_LT(get_abs_time_ms() - start, 1000u);
}

CO_TEST(Engine, CancellingEndsARateWait) {
  Rig writer;
  ar_io_set_write_rate_limit(&writer.io, 10);
  WritePages(writer.io, 0, 5);
  ExpectCancellation(
      writer, [&] { return ar_io_write_sync(&writer.io); },
      [&] { return writer.io.stats.write_requests == 2; });

  Rig reader;
  reader.Fill(5);
  ar_io_set_read_rate_limit(&reader.io, 10);
  ExpectCancellation(
      reader, [&] { return CheckPages(reader.io, 0, 5); },
      [&] { return reader.io.stats.read_requests == 2; });
  Engine next(reader.dir.get(), AR_MODE_READONLY);
  EXPECT_EQ(CheckPages(next, 0, 5), 0) << "another engine's cancellation came through the cache";
}

CO_TEST(Engine, CancellingEndsAReopenPause) {
  for (const char* op : {"write", "sync"}) {
    Rig rig(AR_MODE_APPEND, kShareFeatures);
    bool tried = false;
    rig.io.retry.timeout_ms = 600'000;
    rig.io.retry.check = [&] { return tried = true, AR_ERR_IO; };
    rig.dir.Nth(op, 1, {.error = KIV_ERR_NET});
    WritePages(rig.io, 0, 1);
    ExpectCancellation(
        rig, [&] { return ar_io_write_sync(&rig.io); }, [&] { return tried; });
  }
}

CO_TEST(Engine, CancellingEndsAStalledObjectRead) {
  Rig rig(AR_MODE_APPEND, {}, OpenObjectStore);
  rig.Fill(1);
  ObjectStore& store = ObjectStore::Load();
  store.SetJudge([](const ObjectStore::Request& request) {
    return ObjectStore::Fate{.Stalls = request.Operation.starts_with("Read")};
  });
  ExpectCancellation(
      rig, [&] { return CheckPages(rig.io, 0, 1); }, [&] { return store.Stalled() != 0; });
  store.SetJudge([](const auto&) { return ObjectStore::Fate(); });
}

CO_TEST(Engine, AStalledReadAndItsCancellationAreNothingToAnotherEngine) {
  Rig rig;
  rig.Fill(5);
  Engine other(rig.dir.get(), AR_MODE_READONLY);
  rig.dir.Nth("read", 1, {.held = true});
  const kiv_co_ref stalled = kiv_co_create(nullptr, [&] { return CheckPages(other, 0, 5); });
  AwaitThat([&] { return rig.dir.Holds(); });
  const kiv_co_ref neighbour = kiv_co_create(nullptr, [&] { return CheckPages(rig.io, 0, 5); });
  settle();
  ar_io_cancel(&other);
  EXPECT_EQ(kiv_co_join(stalled), AR_ERR_CANCELED);
  EXPECT_EQ(kiv_co_join(neighbour), 0);
}

CO_TEST(Engine, AnotherEnginesCheckLeavesThePagesThatWaitToBeWritten) {
  for (const uint8_t archive : {'A', 'B'}) {
    Rig rig(AR_MODE_REWRITE);
    rig.io.file_index = ar_file_page_index_invalidate(rig.io.file_index, {{'A'}, 1});
    rig.Fill(3);
    WritePages(rig.io, 0, 3, 1);
    Engine reader(rig.dir.get(), AR_MODE_READONLY);
    reader.file_index = ar_file_page_index_invalidate(reader.file_index, {{archive}, 2});
    EXPECT_EQ(CheckPages(rig.io, 0, 3, 1), 0) << "the storage's old pages were served";
  }
}

CO_TEST(Engine, DamageThatOneEngineIgnoresIsStillDamageToAnother) {
  Rig rig;
  rig.Fill(1);
  rig.Flip(100, 3);
  ar_page_ref held;
  ASSERT_EQ(ar_page_read(&rig.io, 0, 0, &held), 0);
  Engine lenient(rig.dir.get(), AR_MODE_READONLY);
  lenient.ignore_crc_errors = true;
  EXPECT_EQ(CheckPages(lenient, 0, 1), 1);
  EXPECT_EQ(ar_page_parse_header(held.get(), &rig.io), AR_ERR_CORRUPTED);
  EXPECT_EQ(ar_page_parse_header(held.get(), &lenient), 0);
  // Nor may what is decoded from it be found.
  EXPECT_FALSE(ar_page_cache_present(rig.io.file_index, 0));
  EXPECT_EQ(CheckPages(rig.io, 0, 1), AR_ERR_CORRUPTED);
  // What is refused here can still be had there.
  EXPECT_EQ(CheckPages(lenient, 0, 1), 1);
}

CO_TEST(Engine, TellsWhatItHasDone) {
  Rig rig;
  rig.Fill(3);
  EXPECT_EQ(CheckPages(rig.io, 0, 2), 0);
  WritePages(rig.io, 3, 1);
  const CapturedLog log;
  ar_io_dump(0, &rig.io);
  ar_io_stats_dump(0, &rig.io);
  ar_io_ra_dump(0, &rig.io);
  using testing::EndsWith;
  EXPECT_THAT(
      log.Lines(),
      testing::ElementsAre(
          EndsWith(": mode=append path=" + rig.io.path),
          EndsWith(": write.queue=4096, write.meta_queue=0, write.in_progress=0, "
                   "read.queue=0, file_sz=12288 (alloced 0), meta_area_end=0, "
                   "write.error=0"),
          testing::ContainsRegex(R"(: time=0d00:00:.. total req=3 \(rd=1 wr=1 sync=1\), )"
                                 R"(pgreq=7 \(rd=3 wr=4\) sync=[0-9]+\.[0-9] ms$)"),
          EndsWith(": pg cache hit=1 ra_hit=1 ra_pages=2 ra=50.00%"), EndsWith(": rd flow nr=1"),
          EndsWith(": rd flow       0 ->   12288 (  0) ra wnd 0")));
  EXPECT_EQ(ar_mode_from_string("rewrite"), AR_MODE_REWRITE);
  EXPECT_EQ(ar_mode_from_string("Rewrite"), AR_MODE_INVALID);
}

}  // namespace
