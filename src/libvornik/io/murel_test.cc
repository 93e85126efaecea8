#include "libvornik/murel.h"

#include <filesystem>
#include <numeric>

#include "libkiv_io/testing/captured_log.h"
#include "libkiv_io/testing/co_test.h"
#include "libkiv_stats/testing/text_of.h"
#include "libvornik/io/testing/owned_handles.h"
#include "tests/object_store/object_store.h"
#include "tests/support/temp_dir.h"

namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using TestSupport::ObjectStore;
using TestSupport::WriteFile;

// A location in the stand-in. At its end everything must have been given back.
struct Store {
  ~Store() {
    library.SetJudge([](const ObjectStore::Request&) { return ObjectStore::Fate(); });
    EXPECT_EQ(library.OpenSessions(), 0u);
    EXPECT_EQ(library.UnfreedBlocks(), 0u);
  }

  OwnedDir Open(uint32_t storage_type = 1) const {
    ar_io_dir* dir = nullptr;
    EXPECT_EQ(ar_io_open_murel_dir(storage_type, nullptr, 0, folder.Path(), &dir, nullptr), 0);
    return OwnedDir(dir);
  }

  // The next requests meet these fates, and the later ones are carried out.
  void Plan(std::vector<ObjectStore::Fate> fates) {
    library.SetJudge([this, fates, first = requests](const ObjectStore::Request&) {
      const size_t index = requests++ - first;
      return index < fates.size() ? fates[index] : ObjectStore::Fate();
    });
  }

  ObjectStore& library = ObjectStore::Load();
  const TestSupport::TempDir folder;
  size_t requests = 0;
};

int Stat(const OwnedDir& dir, const std::string& name, ar_error* error = nullptr) {
  kiv_stat status;
  return dir->ops.stat(dir.get(), name, 0, &status, error);
}

CO_TEST(ObjectStorage, WritesObjectsWholeAndReadsRanges) {
  Store store;
  OwnedDir dir = store.Open();
  EXPECT_EQ(dir->features, 0x82u);
  const OwnedFile file = OpenIn(dir, "object", 0x601);
  dir.reset();
  const ar_io_file_ops& ops = file->ops;
  kiv_stat status = {.size = 1};
  EXPECT_EQ(ops.stat(file.get(), &status, nullptr), -KIV_ERR_NOT_FOUND);
  EXPECT_EQ(status.size, 0u);

  char text[] = "abcdef";
  const std::vector<iovec> pieces = {{text + 4, 2}, {text, 4}};
  EXPECT_EQ(ops.pwrite(file.get(), 0, "a longer one", 12, 0, nullptr), 12);
  EXPECT_EQ(ops.pwritev(file.get(), 0, pieces, 0, nullptr), 6);
  EXPECT_EQ(ops.pwrite(file.get(), 0, "x", 1, 6, nullptr), -KIV_ERR_INVALID_PARAMS);
  EXPECT_EQ(TestSupport::ReadFile(store.folder / "object"), "efabcd");
  EXPECT_EQ(ops.preadv(file.get(), pieces, 1, nullptr), 5);
  EXPECT_STREQ(text, "bcddfa");

  uint64_t size = 0;
  EXPECT_EQ(ops.get_file_size(file.get(), &size, nullptr), -KIV_ERR_NOT_SUPPORTED);
  EXPECT_EQ(ops.trunc(file.get(), 0, nullptr), -KIV_ERR_NOT_SUPPORTED);
  EXPECT_EQ(ops.lock(file.get(), AR_LOCK_WRITE, nullptr), 0);
  const OwnedFile rival = OpenIn(store.Open(), "other", 0);
  EXPECT_EQ(ops.lock(rival.get(), AR_LOCK_WRITE, nullptr), -KIV_ERR_LOCKED);
  EXPECT_EQ(ops.lock(rival.get(), AR_LOCK_READ, nullptr), 0);
}

CO_TEST(ObjectStorage, DeletesAtTheCommitAndByPrefix) {
  Store store;
  const OwnedDir dir = store.Open();
  const ar_io_dir_ops& ops = dir->ops;
  EXPECT_EQ(ops.mkdir(dir.get(), "/", nullptr), 0);
  EXPECT_EQ(ops.mkdir(dir.get(), "sub", nullptr), -KIV_ERR_NOT_SUPPORTED);
  ar_io_dir* opened = nullptr;
  ASSERT_EQ(ops.open_dir(dir.get(), "sub", &opened, nullptr), 0);
  const OwnedDir sub(opened);
  for (const char* name : {"a", "b"}) {
    const OwnedFile file = OpenIn(sub, name, 0x601);
    EXPECT_EQ(file->ops.pwrite(file.get(), 0, "x", 1, 0, nullptr), 1);
  }

  EXPECT_EQ(ops.unlink_file(sub.get(), "a", nullptr), 0);
  EXPECT_EQ(ops.rmdir(dir.get(), "sub", 0, nullptr), 0);
  EXPECT_EQ(Stat(sub, "a"), 0);
  EXPECT_EQ(ops.unlink_commit(sub.get(), nullptr), 0);
  EXPECT_THAT(NamesIn(sub), ElementsAre("b"));
  for (const char* name : {"sub", "sub/"}) {
    store.library.SetJudge([](const ObjectStore::Request& request) {
      EXPECT_EQ(request.Name, "sub/") << "which would take \"sub2/a\", too";
      return ObjectStore::Fate();
    });
    EXPECT_EQ(ops.rmdir(dir.get(), name, 1, nullptr), 0);
  }
  store.Plan({});
  EXPECT_EQ(Stat(sub, "b"), -KIV_ERR_NOT_FOUND);
}

CO_TEST(ObjectStorage, AListingGoesThroughAllPagesOrFails) {
  Store store;
  const OwnedDir dir = store.Open();
  EXPECT_THAT(NamesIn(dir), ElementsAre());
  fs::create_directory(store.folder / "c");
  for (const char* name : {"a", "b", "c/x", "d", "e", "f", "g"}) WriteFile(store.folder / name, "");

  store.Plan({{.EmptyPage = true}, {}, {.EmptyPage = true}, {.EmptyPage = true}});
  EXPECT_THAT(NamesIn(dir), ElementsAre("a", "b", "c/", "d", "e", "f", "g"));
  store.Plan({{.UnendedName = true}});
  EXPECT_THAT(NamesIn(dir, -KIV_ERR_PROTOCOL), ElementsAre("a", "b"));
  store.Plan({{}, {.Fails = true}});
  EXPECT_THAT(NamesIn(dir, -KIV_ERR_SERVER), ElementsAre("a", "b", "c/"));
  store.Plan({{.EmptyPage = true}, {.Fails = true}});
  EXPECT_THAT(NamesIn(dir, -KIV_ERR_SERVER), ElementsAre());
}

CO_TEST(ObjectStorage, AFailureIsToldByItsStatusAndReplacesTheRecord) {
  Store store;
  const OwnedDir dir = store.Open();
  const std::pair<int, int> cases[] = {
      {307, -KIV_ERR_MOVED},         {412, -KIV_ERR_LOCKED},    {416, -KIV_ERR_INVALID_PARAMS},
      {403, -KIV_ERR_NOT_PERMITTED}, {404, -KIV_ERR_NOT_FOUND}, {501, -KIV_ERR_NOT_SUPPORTED},
      {500, -KIV_ERR_SERVER},        {502, -KIV_ERR_NET},       {0, -KIV_ERR_NET}};
  ar_error error;
  for (const auto& [status, result] : cases) {
    const CapturedLog log;
    store.Plan({{.Fails = true, .Status = static_cast<uint32_t>(status)}});
    EXPECT_EQ(Stat(dir, "a", &error), result) << status;
    EXPECT_EQ(error.code, status != 0 ? status : -1);
    EXPECT_EQ(error.kind, status != 0 ? AR_ERROR_KIND_HTTP : AR_ERROR_KIND_UNKNOWN);
    EXPECT_EQ(error.path, dir->path + "/a");
    EXPECT_THAT(log.Lines(),
                ElementsAre("ObjectStorage_StatObject(\"" + error.path + "\"): " + error.message));
  }

  const CapturedLog log;
  ar_io_dir* none = nullptr;
  store.Plan({{.Fails = true}, {.Fails = true}});
  EXPECT_EQ(dir->ops.open_dir(dir.get(), "sub", &none, nullptr), -KIV_ERR_NET);
  EXPECT_EQ(ar_io_open_murel_dir(1, nullptr, 0, "place", &none, &error), -KIV_ERR_INVALID_PARAMS);
  EXPECT_EQ(error.path, "place");
  store.library.Log("100%s");
  EXPECT_THAT(log.Lines(), ElementsAre(StartsWith("ObjectStorage_CreateSession: "), "100%s"));
}

CO_TEST(ObjectStorage, ACancelledRequestWaitsForItsAnswer) {
  Store store;
  WriteFile(store.folder / "a", "abc");
  const OwnedFile file = OpenIn(store.Open(), "a", 0);
  for (const bool goes_on : {false, true}) {
    store.Plan({{.Stalls = true, .IgnoresCancel = goes_on}});
    const size_t before = store.requests;
    const kiv_context_ref context = kiv_context_alloc(nullptr);
    const kiv_co_ref reader = spawn(
        [&] {
          char text[3];
          EXPECT_EQ(file->ops.pread(file.get(), text, 3, 0, nullptr),
                    goes_on ? 3 : -KIV_ERR_CANCELED);
          EXPECT_EQ(file->ops.pread(file.get(), text, 3, 0, nullptr), -KIV_ERR_CANCELED);
        },
        context.get());
    while (store.library.Stalled() == 0) kiv_co_sleep(1);
    kiv_context_cancel(context.get());
    kiv_co_join(reader);
    EXPECT_EQ(store.requests - before, 1u);
  }
}

CO_TEST(ObjectStorage, ARequestThatAnothersCancellationEndsIsSentAgain) {
  Store store;
  WriteFile(store.folder / "a", "abc");
  const OwnedDir dir = store.Open();
  const kiv_context_ref context = kiv_context_alloc(nullptr);
  store.Plan({{.Stalls = true}, {.Stalls = true}});
  const auto read = [&](int expected) {
    return [&, expected] {
      char text[3];
      const OwnedFile file = OpenIn(dir, "a", 0);
      EXPECT_EQ(file->ops.pread(file.get(), text, 3, 0, nullptr), expected);
    };
  };
  const kiv_co_ref cancelled = spawn(read(-KIV_ERR_CANCELED), context.get());
  const kiv_co_ref neighbour = spawn(read(3));
  while (store.library.Stalled() < 2) kiv_co_sleep(1);
  kiv_context_cancel(context.get());
  kiv_co_join(cancelled);
  kiv_co_join(neighbour);
}

CO_TEST(ObjectStorage, EachArchiveOfADirectoryHasALockOfItsOwn) {
  Store store;
  const OwnedDir dir = store.Open();
  OwnedFile writer = OpenIn(dir, "a/.lock", 0);
  const OwnedFile reader = OpenIn(dir, "a/.lock", 0), neighbour = OpenIn(dir, "b/.lock", 0);
  const OwnedFile outsider = OpenIn(store.Open(), "a/.lock", 0);
  const auto lock = [](const OwnedFile& file, ar_lock_kind kind) {
    return file->ops.lock(file.get(), kind, nullptr);
  };
  EXPECT_EQ(lock(writer, AR_LOCK_WRITE), 0);
  EXPECT_EQ(lock(reader, AR_LOCK_WRITE), -KIV_ERR_LOCKED);
  EXPECT_EQ(lock(reader, AR_LOCK_READ), 0);
  EXPECT_EQ(lock(writer, AR_LOCK_EXCLUSIVE), -KIV_ERR_LOCKED);
  EXPECT_EQ(lock(reader, AR_LOCK_NONE), 0);
  EXPECT_EQ(lock(neighbour, AR_LOCK_READ), 0);
  EXPECT_EQ(lock(outsider, AR_LOCK_WRITE), -KIV_ERR_LOCKED);

  // What an outsider refuses changes nothing, and what could not be given up is given up later.
  EXPECT_EQ(lock(outsider, AR_LOCK_READ), 0);
  EXPECT_EQ(lock(writer, AR_LOCK_EXCLUSIVE), -KIV_ERR_LOCKED);
  store.Plan({{.Fails = true}});
  EXPECT_EQ(lock(writer, AR_LOCK_NONE), -KIV_ERR_SERVER);
  EXPECT_EQ(lock(outsider, AR_LOCK_WRITE), -KIV_ERR_LOCKED);
  writer.reset();
  EXPECT_EQ(lock(outsider, AR_LOCK_WRITE), 0);
  EXPECT_EQ(lock(outsider, AR_LOCK_EXCLUSIVE), -KIV_ERR_LOCKED) << "the neighbour still reads";

  // Nor does a writer who was cancelled keep others out.
  EXPECT_EQ(lock(outsider, AR_LOCK_NONE), 0);
  writer = OpenIn(dir, "a/.lock", 0);
  EXPECT_EQ(lock(writer, AR_LOCK_WRITE), 0);
  const kiv_context_ref context = kiv_context_alloc(nullptr);
  kiv_context_cancel(context.get());
  kiv_co_join(spawn([&] { writer.reset(); }, context.get()));
  EXPECT_EQ(lock(outsider, AR_LOCK_WRITE), 0);
}

CO_TEST(ObjectStorage, PublishesTheLibrarysFigures) {
  Store store;
  kiv_stats_registry registry;
  ar_io_murel_set_stats_registry(&registry);
  const OwnedDir dir = store.Open();
  EXPECT_EQ(Stat(dir, "none"), -KIV_ERR_NOT_FOUND);
  EXPECT_THAT(TextOf(registry),
              AllOf(HasSubstr("vnk_murel_read_bytes_total 0\n"),
                    HasSubstr("vnk_murel_error_responses_total{code=\"404\"} 1\n"),
                    Not(HasSubstr("storage_class"))));

  store.Open(5);
  std::vector<uint64_t> figures(1460);
  std::iota(figures.begin(), figures.end(), 0);
  store.library.SetMetrics(figures);
  EXPECT_THAT(TextOf(registry),
              AllOf(HasSubstr("delete_bytes_bucket{le=\"2.0\",storage_class=\"regional\"} 1639\n"),
                    HasSubstr("vnk_murel_write_reqs_total 1459\n")));
  figures[1456] = 7;
  figures[1457] = 2000;
  store.library.SetMetrics(figures);
  EXPECT_THAT(TextOf(registry), AllOf(HasSubstr("vnk_murel_read_bytes_total 1456\n"),
                                      HasSubstr("vnk_murel_read_reqs_total 2000\n")));
  store.library.SetMetrics({});
  ar_io_murel_set_stats_registry(nullptr);
  EXPECT_EQ(TextOf(registry), "# EOF\n");
}

// Asks several times, also at once, and ends the program with what was logged as standard error.
[[noreturn]] void ExpectNoObjectStorage() {
  kiv_set_log_handler([](int, std::string_view line) { std::cerr << line << '\n'; });
  int refusals = 0;
  RunningProcess process;
  run_in(process, [&] {
    const auto open = [&] {
      ar_io_dir* dir = nullptr;
      refusals += ar_io_open_murel_dir(1, nullptr, 0, "/", &dir, nullptr) == -KIV_ERR_NOT_SUPPORTED;
    };
    const kiv_co_ref other = spawn(open);
    open();
    kiv_co_join(other);
    open();
  });
  _exit(refusals == 3 ? 0 : 1);
}

TEST(ObjectStorageDeathTest, IsNotSupportedWithoutAWholeLibrary) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(ExpectNoObjectStorage(), testing::ExitedWithCode(0),
              "^unable to load libmurel_client.so: [^\n]*No such file[^\n]*\n$");
  EXPECT_EXIT((ObjectStore::LoadIncomplete(), ExpectNoObjectStorage()), testing::ExitedWithCode(0),
              "^unable to load libmurel_client.so: [^\n]*ObjectStorage_GetMetrics\n$");
}

}  // namespace
