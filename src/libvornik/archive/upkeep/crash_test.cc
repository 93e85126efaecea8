// Whenever a writer stops, the archive is its last confirmed commit or one that was under way.
//
// TRELVIK_CRASH_ROUNDS=20 makes each test twenty times as long, and TRELVIK_SEED gives other runs.
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <set>
#include <sstream>
#include <thread>

#include "libkiv_io/testing/captured_log.h"
#include "libvornik/archive/testing/busy_writer.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/validate.h"
#include "libvornik/encryption.h"
#include "libvornik/engine/io.h"
#include "libvornik/inspect.h"
#include "libvornik/testing/content.h"
#include "libvornik/testing/faulty_dir.h"
#include "libvornik/testing/volatile_disk.h"
#include "tests/object_store/object_store.h"
#include "tests/support/command.h"

namespace {

using testing::AssertionFailure;
using testing::AssertionResult;
using testing::AssertionSuccess;

uint64_t Setting(const char* variable, uint64_t otherwise) {
  const char* text = std::getenv(variable);
  return text != nullptr ? std::stoull(text) : otherwise;
}
uint64_t Rounds() { return Setting("TRELVIK_CRASH_ROUNDS", 1); }
uint64_t FirstSeed() { return Setting("TRELVIK_SEED", 1); }

struct ExportSource : private VolatileDisk, TestArchive {
  ExportSource() : VolatileDisk(kLocal, UINT64_MAX), TestArchive(dir()) { FillExportSource(get()); }
};

// One archive through the lives of its writers, and what it may show after each.
class Witness {
 public:
  static constexpr const char* kNoArchive = "no archive";

  Witness(archive* source, BusyWriter::Work work, uint64_t split_size)
      : source_(source), work_(work), split_size_(split_size) {}

  void Hear(const std::string& picture, bool confirmed) {
    if (listener) return listener(picture, confirmed);
    if (confirmed) {
      EXPECT_THAT(possible_, testing::Contains(picture));
      possible_.clear();
    }
    possible_.insert(picture);
  }

  // Opens the archive, works and closes it. Gives the first failure, after which nothing more is
  // committed. What a writer has read stands only if the storage is not `failing` by then.
  int Live(ar_io_dir* dir, ar_mode mode, uint64_t seed, int steps,
           const std::function<bool()>& failing) {
    TestArchive ar;
    ar.configure = [&](archive* unopened) {
      archive_set_split_size(unopened, split_size_);
      archive_set_punch_hole_thresholds(unopened, seed % 2 * 100, 0, 4096);
      // The open then writes a checkpoint.
      archive_io_enable_support_for_ro_volumes(unopened, mode == AR_MODE_APPEND && seed % 3 == 0);
    };
    EmptyPageCache();
    if (const int result = ar.Open(dir, mode | AR_OPEN_CREATE)) return result;
    if (const int result = UseCipher(ar)) {
      ar.Abandon();
      return result;
    }
    const std::string found = Picture(ar);
    BusyWriter writer(ar, source_, work_, seed, [this](auto&&... told) { Hear(told...); });
    int result = failing() ? AR_ERR_IO : 0;
    // The writer is about to build on it, so from here on it must last.
    if (result == 0 && !ar->io->delete_on_close) Hear(found, true);
    for (; steps != 0 && result == 0; --steps) result = writer.Step();
    if (result == 0 || result == AR_ERR_NO_SPACE) return ar.Close();
    ar.Abandon();
    return result;
  }

  // The archive shows one of the pictures, and is valid. What a crash before the first commit has
  // left is deleted.
  AssertionResult IsWhole(ar_io_dir* dir) const {
    TestArchive ar;
    EmptyPageCache();
    const int opened = ar.Open(dir, AR_MODE_READONLY);
    // An empty file opens, as an archive that nobody has created.
    const bool is_none = opened == AR_ERR_CORRUPTED || opened == AR_ERR_FILE_NOT_FOUND ||
                         (opened == 0 && archive_get_ctime(ar) == 0);
    if (opened != 0 && !is_none) return AssertionFailure() << "the open gives " << opened;
    if (!is_none && UseCipher(ar) != 0) return AssertionFailure() << "the key is lost";
    const std::string picture = is_none ? kNoArchive : Picture(ar);
    const int validated = is_none ? 0 : Validate(ar);
    const int closed = opened == 0 ? ar.Close() : archive_delete(dir, ar.name, nullptr);
    if (!possible_.contains(picture)) {
      return AssertionFailure() << "it shows\n"
                                << picture << "\nand not one of\n"
                                << testing::PrintToString(possible_);
    }
    if (validated != 0) return AssertionFailure() << "validation gives " << validated;
    return closed == 0 ? AssertionSuccess() : AssertionFailure() << "the close gives " << closed;
  }

  // A writer takes up the open slice or the export, commits and closes.
  AssertionResult GoesOn(ar_io_dir* dir, ar_mode mode, uint64_t seed) {
    TestArchive ar;
    ar.configure = SplitAt(split_size_);
    EmptyPageCache();
    int result = ar.Open(dir, mode | AR_OPEN_CREATE);
    if (result != 0) return AssertionFailure() << "the writable open gives " << result;
    if (UseCipher(ar) != 0) return AssertionFailure() << "the writer has no key";
    result =
        BusyWriter(ar, source_, work_, seed, [this](auto&&... told) { Hear(told...); }).Continue();
    const int closed = ar.Close();
    if (result == 0 && closed == 0) return IsWhole(dir);
    return AssertionFailure() << "going on gives " << result << ", and the close " << closed;
  }

  AssertionResult Recovers(ar_io_dir* dir, ar_mode mode, uint64_t seed) {
    const AssertionResult whole = IsWhole(dir);
    return whole ? GoesOn(dir, mode, seed) : whole;
  }

  // Hears in the witness's place.
  BusyWriter::Tell listener;
  bool encrypts = false;

 private:
  int UseCipher(archive* ar) const {
    if (!encrypts) return 0;
    archive_encr_set_engine(ar, get_openssl_engine());
    if (!ar->io->delete_on_close) return archive_encr_use_passwd(ar, "user", "secret", true);
    const int result = archive_encr_set_alg(ar, AR_ENCR_AES_256_GCM);
    return result != 0 ? result : archive_encr_set_passwd(ar, "user", "secret");
  }

  archive* source_;
  BusyWriter::Work work_;
  uint64_t split_size_;
  std::set<std::string> possible_ = {kNoArchive};
};

AssertionResult WithEndOf(const CapturedLog& log, AssertionResult result) {
  if (result) return result;
  const std::vector<std::string> lines = log.Lines();
  for (size_t i = lines.size() - std::min<size_t>(lines.size(), 40); i < lines.size(); ++i) {
    result << '\n' << lines[i];
  }
  return result;
}

// Ends the lives of so many writers at a random call. Every third is only killed, and the power
// fails early in the life of the next.
AssertionResult SurvivesCuts(VolatileDisk& disk, Witness witness, std::span<const ar_mode> modes,
                             uint64_t seed, int lives) {
  std::mt19937_64 random(seed);
  bool killed = false;
  for (int life = 0; life < lives; ++life) {
    const CapturedLog log;
    const ar_mode mode = modes[random() % modes.size()];
    disk.has_reader = random() % 5 == 0;
    const auto calls = static_cast<int>(random() % (killed ? 6 : 90));
    killed = random() % 3 == 0;
    // Before a sync there is the most to lose.
    random() % 2 == 0 ? disk.DieInSyncAfter(calls) : disk.DieAfter(calls);
    const int result = witness.Live(disk.dir(), mode, random(), 6, [&] { return disk.dead(); });
    AssertionResult verdict = AssertionSuccess();
    if (result != 0 && !disk.dead()) verdict = AssertionFailure() << "the writer got " << result;

    killed ? disk.Revive() : disk.CutPower();
    disk.has_reader = false;
    if (verdict) verdict = witness.IsWhole(disk.dir());
    // On a copy, so that the next writer has to recover too.
    const VolatileDisk::State as_left = disk.state;
    if (verdict) verdict = Witness(witness).GoesOn(disk.dir(), mode, random());
    disk.state = as_left;
    if (!verdict) return WithEndOf(log, verdict << "\nseed " << seed << ", life " << life);
  }
  return AssertionSuccess();
}

constexpr ar_mode kAppend[] = {AR_MODE_APPEND};
constexpr ar_mode kRewrite[] = {AR_MODE_REWRITE};
constexpr ar_mode kBothModes[] = {AR_MODE_APPEND, AR_MODE_REWRITE};

void CutPowerInALoop(VolatileDisk::Kind kind, std::span<const ar_mode> modes) {
  const ExportSource source;
  for (uint64_t seed = FirstSeed(); seed < FirstSeed() + 4 * Rounds(); ++seed) {
    constexpr uint64_t kSplitSizes[] = {0, 16 << 10, 64 << 10, 256 << 10};
    VolatileDisk disk(kind, seed);
    const Witness witness(source, BusyWriter::kUpkeep, kSplitSizes[seed % 4]);
    ASSERT_TRUE(SurvivesCuts(disk, witness, modes, seed, 20));
  }
}

CO_TEST(ArchiveCrash, PowerCutsInAppendMode) { CutPowerInALoop(VolatileDisk::kLocal, kAppend); }
CO_TEST(ArchiveCrash, PowerCutsInRewriteMode) { CutPowerInALoop(VolatileDisk::kLocal, kRewrite); }
CO_TEST(ArchiveCrash, PowerCutsInChangingModes) {
  CutPowerInALoop(VolatileDisk::kLocal, kBothModes);
}
CO_TEST(ArchiveCrash, PowerCutsOnAnAppendOnlyStorage) {
  CutPowerInALoop(VolatileDisk::kAppendOnly, kAppend);
}

CO_TEST(ArchiveCrash, PowerCutsInAnEncryptedArchive) {
  const ExportSource source;
  for (uint64_t seed = FirstSeed(); seed < FirstSeed() + Rounds(); ++seed) {
    VolatileDisk disk(VolatileDisk::kLocal, seed);
    Witness witness(source, BusyWriter::kUpkeep, 256 << 10);
    witness.encrypts = true;
    ASSERT_TRUE(SurvivesCuts(disk, witness, kBothModes, seed, 10));
  }
}

// As a host does after a failed sync: it shows what was written until the power fails, and the next
// sync succeeds. False if there was nothing.
bool ForgetUnsynced(VolatileDisk& disk) {
  bool any = false;
  for (auto& [id, file] : disk.state.files) {
    any |= std::erase_if(file.unsynced, [](const VolatileDisk::Change& change) {
             return change.what == VolatileDisk::Change::kWrite;
           }) != 0;
  }
  return any;
}

// A close then gives back all that the last commit does not need, and which one that is may be in
// doubt: the host may have shown a commit page that it could not write.
CO_TEST(ArchiveCrash, PowerCutsOnAFullDisk) {
  const ExportSource source;
  for (uint64_t seed = FirstSeed(); seed < FirstSeed() + 4 * Rounds(); ++seed) {
    std::mt19937_64 random(seed);
    VolatileDisk disk(VolatileDisk::kLocal, seed);
    FaultyDir full(disk.dir());
    Witness witness(source, BusyWriter::kUpkeep, 0);
    for (int life = 0; life < 20; ++life) {
      SCOPED_TRACE(testing::Message() << "seed " << seed << ", life " << life);
      const CapturedLog log;
      int64_t room = life == 0 ? INT64_MAX : random() % 80;
      full.judge = [&](const FaultyDir::Call& call) -> FaultyDir::Fate {
        if (call.op == "punch" || call.op == "trunc") room = 30;
        if ((call.op != "write" && call.op != "sync") || --room > 0) return {};
        if (room == 0) disk.DieAfter(static_cast<int>(random() % 60));
        if (call.op == "sync" && !ForgetUnsynced(disk)) return {};
        return {.error = KIV_ERR_NO_SPACE};
      };
      witness.Live(full.get(), AR_MODE_APPEND, random(), 6, [&] { return room <= 0; });
      full.judge = nullptr;
      disk.CutPower();
      for (auto& [id, file] : disk.state.files) file.seen = file.durable;
      ASSERT_TRUE(WithEndOf(log, witness.IsWhole(disk.dir())));
    }
  }
}

// The proof that the tests above can fail.
CO_TEST(ArchiveCrash, PowerCutsDoDamageWithoutTheBarrierOrTheSyncOfNames) {
  const ExportSource source;
  for (const bool has_barrier : {false, true}) {
    bool survives = true;
    for (uint64_t seed = 1; seed <= 100 && survives; ++seed) {
      VolatileDisk disk(VolatileDisk::kLocal, seed);
      if (has_barrier) {
        disk.dir()->ops.sync = nullptr;
      } else {
        disk.dir()->features &= ~AR_IO_LOCAL;
      }
      survives = SurvivesCuts(disk, {source, BusyWriter::kBackups, 64 << 10}, kAppend, seed, 10);
    }
    EXPECT_FALSE(survives) << has_barrier;
  }
}

// The writer goes on to overwrite what the later commits need.
CO_TEST(ArchiveCrash, AReturnToAnOlderCommitLastsFromTheOpenOn) {
  for (uint64_t seed = 0; seed < 24; ++seed) {
    SCOPED_TRACE(seed);
    VolatileDisk disk(VolatileDisk::kLocal, seed);
    TestArchive ar(disk.dir(), AR_MODE_APPEND | AR_OPEN_CREATE);
    BackUp(ar, {{"a", Noise(100'000)}});
    ASSERT_EQ(archive_commit(ar), 0);
    const uint64_t end = archive_get_size(ar);
    const std::string older = Picture(ar);
    BackUp(ar, {{"b", Noise(100'000, 2)}});
    ASSERT_EQ(ar.Close(), 0);

    disk.has_reader = seed % 4 == 0;
    ASSERT_EQ(ar.Open(disk.dir(), kBothModes[seed % 2], 0, end), 0);
    BackUp(ar, {{"c", "text"}});
    disk.DieInSyncAfter(0);
    EXPECT_EQ(archive_commit(ar), AR_ERR_IO);
    ar.Abandon();
    disk.CutPower();
    ar.Reopen(AR_MODE_READONLY);
    EXPECT_EQ(Picture(ar), older);
    EXPECT_EQ(Validate(ar), 0);
  }
}

CO_TEST(ArchiveCrash, AReturnToAnOlderCommitTakesNothingFromAReader) {
  for (const ar_mode mode : kBothModes) {
    const TestStorage storage;
    TestArchive ar(storage, mode | AR_OPEN_CREATE);
    BackUp(ar, {{"a", Noise(100'000)}});
    ASSERT_EQ(archive_commit(ar), 0);
    const uint64_t end = archive_get_size(ar);
    // The later commit lies in a volume of its own, or in space that may be used again.
    if (mode == AR_MODE_APPEND) {
      ASSERT_EQ(archive_slice_start_chain(ar, AR_SLICE_FULL), 0);
    }
    BackUp(ar, {{"b", Noise(100'000, 2)}});
    ASSERT_EQ(ar.Close(), 0);

    const auto files = storage.Files();
    TestArchive reader(storage, AR_MODE_READONLY);
    ASSERT_EQ(ar.Open(storage, mode, 0, end), AR_ERR_LOCKED) << mode;
    EXPECT_TRUE(storage.Files() == files);
    ASSERT_EQ(reader.Close(), 0);
    ASSERT_EQ(ar.Open(storage, mode, 0, end), 0);
    EXPECT_EQ(reader.Open(storage, AR_MODE_READONLY), 0);
  }
}

CO_TEST(ArchiveCrash, AFileOfTheServiceMayEndAtAnyByte) {
  const TestStorage storage(Storage::kService);
  const std::string path = storage.Path(TestArchive::kName);
  // For each commit where it ends; an autocommit's picture stands under the next.
  std::map<uint64_t, std::vector<std::string>> told = {{0, {Witness::kNoArchive}}};
  std::vector<std::string> under_way;
  Witness first(nullptr, BusyWriter::kBackups, 0);
  first.listener = [&](const std::string& picture, bool confirmed) {
    under_way.push_back(picture);
    if (confirmed) told[std::filesystem::file_size(path)] = std::exchange(under_way, {});
  };
  ASSERT_EQ(first.Live(storage, AR_MODE_APPEND, FirstSeed(), 5, [] { return false; }), 0);
  const std::string whole = TestSupport::ReadFile(path);

  std::mt19937_64 random(FirstSeed());
  std::set<uint64_t> cuts;
  for (const auto& [end, pictures] : told) {
    if (end != 0) cuts.insert({end - 4096, end - 1, end, std::min(end + 1, whole.size())});
  }
  for (uint64_t count = 0; count < 10 * Rounds(); ++count) cuts.insert(random() % whole.size());
  for (const uint64_t cut : cuts) {
    const CapturedLog log;
    Witness witness(nullptr, BusyWriter::kBackups, 0);
    const auto next = told.upper_bound(cut);
    for (const bool confirmed : {false, true})
      witness.Hear(std::prev(next)->second.back(), confirmed);
    for (size_t i = 0; next != told.end() && i < next->second.size(); ++i) {
      witness.Hear(next->second[i], false);
    }
    TestSupport::WriteFile(path, whole.substr(0, cut));
    ASSERT_TRUE(WithEndOf(log, witness.Recovers(storage, AR_MODE_APPEND, cut))) << "cut at " << cut;
  }
}

// Lets the nth request of one writer's life fail, alone or with all after it. False if there were
// fewer. Its kind is added to `failed`.
bool FailARequest(archive* source, uint64_t seed, int nth, std::set<std::string>& failed) {
  using TestSupport::ObjectStore;
  const CapturedLog log;
  const TestStorage storage(Storage::kObjects);
  Witness witness(source, BusyWriter::kUpkeep, 256 << 10);
  std::atomic<int> requests = 0;
  const uint64_t variant = seed + nth;
  {
    const TestStorage session(storage.address());
    ObjectStore::Load().SetJudge([&](const ObjectStore::Request& request) {
      const bool is_nth = ++requests == nth;
      if (is_nth) failed.insert(request.Operation);
      return ObjectStore::Fate{.Fails = is_nth || (requests > nth && variant % 2 == 0),
                               .CarriedOut = is_nth && variant % 4 < 2};
    });
    const int result =
        witness.Live(session, AR_MODE_APPEND, seed, 9, [&] { return requests >= nth; });
    ObjectStore::Load().SetJudge(nullptr);
    EXPECT_TRUE(result == 0 || requests >= nth) << result;
  }
  EXPECT_TRUE(WithEndOf(log, witness.Recovers(storage, AR_MODE_APPEND, seed)))
      << "seed " << seed << ", request " << nth;
  return requests >= nth;
}

CO_TEST(ArchiveCrash, AnyRequestToObjectStorageMayFail) {
  const ExportSource source;
  std::set<std::string> failed;
  // Not every life gets as far as deleting objects; that of seed 4 does.
  for (uint64_t lives = 0; lives < Rounds() || !failed.contains("CommitDeleteObjects"); ++lives) {
    ASSERT_LT(lives, Rounds() + 20);
    for (int nth = 1; FailARequest(source, FirstSeed() + 3 + lives, nth, failed); ++nth) {
      ASSERT_FALSE(testing::Test::HasFailure());
    }
  }
}

constexpr uint64_t kVolumeOfTheKilled = 128 << 10;

ar_mode ModeOf(uint64_t seed) { return kBothModes[seed / 4 % 2]; }

// Prints what it is told, and is killed some time after its open.
void WriteUntilKilled(const char* address) {
  const ExportSource source;
  const TestStorage storage{std::string(address)};
  Witness witness(source, BusyWriter::kUpkeep, kVolumeOfTheKilled);
  std::once_flag doomed;
  witness.listener = [&](const std::string& picture, bool confirmed) {
    const std::string line = (confirmed ? "\n!" : "\n?") + picture + "$\n";
    EXPECT_EQ(write(STDOUT_FILENO, line.data(), line.size()), std::ssize(line));
    std::call_once(doomed, [] {
      std::thread([] {
        usleep(std::mt19937_64(FirstSeed())() % 150'000);
        kill(getpid(), SIGKILL);
      }).detach();
    });
  };
  FAIL() << witness.Live(storage, ModeOf(FirstSeed()), FirstSeed(), -1, [] { return false; });
}

CO_TEST(ArchiveCrash, AWriterMayBeKilled) {
  if (const char* address = std::getenv("TRELVIK_DOOMED_IN")) return WriteUntilKilled(address);

  const ExportSource source;
  const TestStorage storage;
  Witness witness(source, BusyWriter::kUpkeep, kVolumeOfTheKilled);
  for (uint64_t seed = FirstSeed(); seed < FirstSeed() + 12 * Rounds(); ++seed) {
    const std::string command = "TRELVIK_SEED=" + std::to_string(seed) +
                                " TRELVIK_DOOMED_IN=" + TestSupport::ShellQuote(storage.address()) +
                                " exec " +
                                TestSupport::ShellQuote(TestSupport::ProgramPath("vornik_test")) +
                                " --gtest_filter=ArchiveCrash.AWriterMayBeKilled 2>/dev/null";
    const auto [status, output] = TestSupport::RunCommand(command);
    ASSERT_EQ(status, 128 + SIGKILL) << output;
    ASSERT_THAT(output, testing::Not(testing::HasSubstr(": Failure")));
    std::istringstream lines(output);
    for (std::string line; std::getline(lines, line);) {
      if (line.ends_with('$')) witness.Hear(line.substr(1, line.size() - 2), line[0] == '!');
    }
    // Mostly it is the next one that is killed who has to recover.
    const CapturedLog log;
    ASSERT_TRUE(WithEndOf(log, seed % 3 == 0 ? witness.Recovers(storage, ModeOf(seed), seed)
                                             : witness.IsWhole(storage)))
        << "seed " << seed;
  }
}

}  // namespace
