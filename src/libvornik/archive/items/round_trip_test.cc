// Whole backups, read back by a process that has nothing but their files.
#include <filesystem>
#include <list>

#include "libkiv_io/process.h"
#include "libvornik/archive/segments/segments.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/open_item.h"
#include "libvornik/encryption.h"
#include "libvornik/engine/testing/rig.h"
#include "libvornik/testing/content.h"
#include "tests/support/stand_in.h"

namespace {

struct Variant {
  const char* label;
  Storage storage = Storage::kFolder;
  uint8_t compression = AR_COMPR_NORMAL;
  uint8_t cipher = AR_ENCR_NONE;
  uint64_t volume_size = 0;
  bool dedup = false;
  bool version2 = false;  // Of the service's protocol, with a gateway that loses its sessions.
};

void PrintTo(const Variant& variant, std::ostream* out) { *out << variant.label; }

constexpr Variant kVariants[] = {
    {.label = "Uncompressed", .compression = AR_COMPR_NONE},
    {.label = "LowCbc", .compression = AR_COMPR_LOW, .cipher = AR_ENCR_AES_128_CBC},
    {.label = "HighSmallVolumes", .compression = AR_COMPR_HIGH, .volume_size = 1 << 20},
    {.label = "UncompressedGcmDedup",
     .compression = AR_COMPR_NONE,
     .cipher = AR_ENCR_AES_256_GCM,
     .dedup = true},
    {.label = "Service", .storage = Storage::kService},
    {.label = "ServiceUncompressedCbc",
     .storage = Storage::kService,
     .compression = AR_COMPR_NONE,
     .cipher = AR_ENCR_AES_256_CBC},
    {.label = "ServiceVersion2", .storage = Storage::kService, .version2 = true},
    {.label = "Objects", .storage = Storage::kObjects},
    {.label = "ObjectsGcmDedup",
     .storage = Storage::kObjects,
     .cipher = AR_ENCR_AES_128_GCM,
     .dedup = true},
};

struct Sample {
  std::string name;
  uint8_t stream_id;
  std::string bytes;
};

constexpr std::size_t kPiece = 300'007;

// Pieces that are all zero are not written.
std::vector<Sample> Samples() {
  std::vector<Sample> samples;
  for (const std::size_t size : {0, 1, 65'535, 65'536, 524'289}) {
    samples.push_back({"telltale/" + std::to_string(size), 0, Text(size, size)});
  }
  samples.push_back({"telltale/noise", 0, Noise(20 << 20)});
  samples.push_back({"telltale/noise", 200, Text(700'000, 2)});
  samples.push_back({"telltale/text", 0, Text(20 << 20)});
  samples.push_back({"telltale/twin", 0, Noise(3 << 20)});
  const std::string gap(10 * kPiece, '\0');
  samples.push_back({"telltale/sparse", 0, gap + Noise(1000, 3) + gap + Text(kPiece, 4) + gap});
  return samples;
}

void Write(archive* ar, const Sample& sample) {
  const OpenItem item(ar, sample.name);
  {
    const OpenStream stream(item, OpenStream::kWrite, sample.stream_id);
    static const std::string zeros(kPiece, '\0');
    for (std::size_t at = 0; at < sample.bytes.size(); at += kPiece) {
      const auto piece = std::string_view(sample.bytes).substr(at, kPiece);
      if (zeros.starts_with(piece)) continue;
      ASSERT_EQ(stream.Write(at, piece), 0);
    }
    ASSERT_EQ(archive_stream_truncate(stream, sample.bytes.size()), 0);
  }
  ASSERT_EQ(archive_item_complete(item), 0);
}

void Check(archive* ar, const Sample& sample) {
  const OpenItem item(ar, sample.name, 1);
  const OpenStream stream(item, OpenStream::kRead, sample.stream_id);
  ASSERT_EQ(archive_stream_get_size(stream), sample.bytes.size());
  constexpr uint32_t kLengths[] = {1, 4097, 65'521, 13, 2'000'003, 524'287};
  for (std::size_t at = 0, turn = 0; at < sample.bytes.size(); ++turn) {
    const uint32_t length = kLengths[turn % std::size(kLengths)];
    ASSERT_TRUE(stream.Read(at, length) == sample.bytes.substr(at, length)) << sample.name << at;
    at += length;
  }
}

void WriteAll(const TestStorage& storage, const Variant& variant) {
  TestArchive ar(storage, AR_MODE_APPEND | AR_OPEN_CREATE,
                 variant.volume_size != 0 ? SplitAt(variant.volume_size) : nullptr);
  ASSERT_EQ(archive_set_compr_lvl(ar, variant.compression), 0);
  archive_set_dedup(ar, variant.dedup);
  if (variant.cipher != AR_ENCR_NONE) {
    archive_set_pbkdf2_iter_log2(10);
    archive_encr_set_engine(ar, get_openssl_engine());
    ASSERT_EQ(archive_encr_set_alg(ar, variant.cipher), 0);
    ASSERT_EQ(archive_encr_set_passwd(ar, "user", "password"), 0);
  }
  ASSERT_EQ(archive_slice_create(ar, AR_SLICE_FULL), 0);
  // Off the loop, which must go on renewing the lock on the service however long this takes.
  for (const Sample& sample : on_worker(kiv_pool::cpu, Samples)) Write(ar, sample);
  ASSERT_EQ(archive_slice_finish(ar), 0);
}

void CheckAll(const TestStorage& storage, const Variant& variant) {
  TestArchive ar(storage, AR_MODE_READONLY);
  if (variant.cipher != AR_ENCR_NONE) {
    archive_encr_set_engine(ar, get_openssl_engine());
    ASSERT_EQ(archive_encr_use_passwd(ar, "user", "password", true), 0);
  }
  for (const Sample& sample : on_worker(kiv_pool::cpu, Samples)) Check(ar, sample);
}

void UseVersion2(const TestStorage& storage) {
  storage.service().Tell(
      "configure", R"({"gateway": {"capabilities": {"proto_v2": true}, "durable_lag": 500000}})");
  storage.service().SetFaults(R"([{"server": "gateway", "request": "connect", "do": "forget",
                                   "times": 4, "after_bytes": [20000, 5000000]}])");
}

void RoundTrip(const Variant& variant) {
  if (const auto address = FirstProcessSays()) return CheckAll(TestStorage(*address), variant);

  const TestStorage elsewhere(variant.storage);
  std::string everything;
  {
    const TestStorage storage(variant.storage);
    if (variant.version2) {
      UseVersion2(storage);
      UseVersion2(elsewhere);
    }
    WriteAll(storage, variant);
    EXPECT_TRUE(!variant.version2 || storage.service().Counter("gateway.claim_write_opened") > 0);
    const auto files = storage.Files();
    EXPECT_TRUE(variant.volume_size == 0 || files.size() > (20 << 20) / variant.volume_size);
    for (const auto& [name, bytes] : files) {
      const std::filesystem::path path = elsewhere.Path(name);
      std::filesystem::create_directories(path.parent_path());
      TestSupport::WriteFile(path, bytes);
      everything += bytes;
    }
  }
  for (const char* marker : {"telltale", "of the text"}) {
    const bool found = everything.find(marker) != std::string::npos;
    if (variant.cipher != AR_ENCR_NONE || variant.compression == AR_COMPR_NONE) {
      EXPECT_EQ(found, variant.cipher == AR_ENCR_NONE) << marker;
    }
  }
  RunInSecondProcess(elsewhere.address());
}

class ItemRoundTrip : public testing::TestWithParam<Variant> {};

TEST_P(ItemRoundTrip, AnotherProcessReadsEveryByte) {
  RunningProcess process;
  run_in(process, [] { RoundTrip(GetParam()); });
}

INSTANTIATE_TEST_SUITE_P(, ItemRoundTrip, testing::ValuesIn(kVariants),
                         testing::PrintToStringParamName());

CO_TEST(ItemLoad, AThousandSmallFilesShareFortySegments) {
  ArchiveWithSlice ar;
  Contents files;
  for (int i = 1; i <= 1000; ++i) files[std::to_string(i)] = Noise(10 << 10, i);
  for (const auto& [name, bytes] : files) ASSERT_EQ(Put(ar, name, bytes), 0);
  ASSERT_EQ(archive_commit(ar), 0);
  EXPECT_EQ(ar->segments->stats().shared, 40);
  EXPECT_EQ(ar->segments->stats().own, 0);
  ar.Reopen(AR_MODE_READONLY);
  EXPECT_TRUE(Shown(ar) == files);
}

// Gives the largest size that the archive had.
uint64_t Rewrite(archive* ar, int times) {
  const std::string noise = Noise((8 << 20) + times);
  uint64_t largest = 0;
  for (int turn = 1; turn <= times; ++turn) {
    EXPECT_EQ(Put(ar, "a", std::string_view(noise).substr(turn, 8 << 20)), 0);
    EXPECT_EQ(archive_commit(ar), 0);
    largest = std::max(largest, archive_get_size(ar));
  }
  EXPECT_TRUE(Shown(ar)["a"] == noise.substr(times));
  return largest;
}

CO_TEST(ItemLoad, RewriteModeUsesItsSpaceAgain) {
  const TestStorage storage;
  TestArchive ar(storage, AR_MODE_REWRITE | AR_OPEN_CREATE);
  ASSERT_EQ(archive_set_compr_lvl(ar, AR_COMPR_NONE), 0);
  ASSERT_EQ(archive_slice_create(ar, AR_SLICE_FULL), 0);
  EXPECT_LT(Rewrite(ar, 50), 40 << 20);
  EXPECT_LT(std::filesystem::file_size(storage.Path(ar.name)), 40 << 20);
}

CO_TEST(ItemLoad, RewriteModeKeepsTheBytesOfAReaderInAnotherProcess) {
  if (const auto address = FirstProcessSays()) {
    const TestStorage storage(*address);
    Rewrite(TestArchive(storage, AR_MODE_REWRITE), 5);
    return;
  }
  const std::string old = Noise(8 << 20, 2);
  for (const uint64_t volume_size : {0, 3 << 20}) {
    const TestStorage storage;
    TestArchive ar(storage, AR_MODE_REWRITE | AR_OPEN_CREATE, SplitAt(volume_size));
    ASSERT_EQ(archive_slice_create(ar, AR_SLICE_FULL), 0);
    ASSERT_EQ(Put(ar, "a", old), 0);
    ar.Reopen(AR_MODE_READONLY);
    RunInSecondProcess(storage.address());
    EXPECT_TRUE(Shown(ar)["a"] == old) << volume_size;
  }
}

CO_TEST(ItemLoad, FourArchivesFinishUnderALowMemoryLimit) {
  archive_set_global_memory_limit(8 << 20);
  Contents files{{"large", Noise(24 << 20)}};
  for (int i = 1; i <= 100; ++i) files[std::to_string(i)] = Noise(30'000, i);
  std::vector<kiv_co_ref> writers;
  for (const Storage kind :
       {Storage::kFolder, Storage::kFolder, Storage::kFolder, Storage::kObjects}) {
    writers.push_back(spawn([&files, kind] {
      const TestStorage storage(kind);
      TestArchive ar(storage);
      ASSERT_EQ(archive_slice_create(ar, AR_SLICE_FULL), 0);
      // Together these alone hold more than the limit, and nobody closes them to make room.
      std::list<OpenItem> idle;
      for (int i = 0; i < 12; ++i) {
        const OpenItem& item = idle.emplace_back(ar, "idle" + std::to_string(i));
        ASSERT_EQ(OpenStream(item, OpenStream::kWrite).Write(0, Noise(400'000)), 0);
      }
      for (const auto& [name, bytes] : files) ASSERT_EQ(Put(ar, name, bytes), 0);
      ASSERT_EQ(archive_slice_finish(ar), 0);
      EXPECT_TRUE(Shown(ar) == files);
    }));
  }
  for (const kiv_co_ref& writer : writers) kiv_co_join(writer);
  archive_set_global_memory_limit(UINT64_MAX);
}

}  // namespace
