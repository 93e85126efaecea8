#include "libvornik/archive/format/header.h"
#include "libvornik/archive/inspect/header_dump.h"
#include "libvornik/archive/inspect/page_dump.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/inspect.h"
#include "libvornik/testing/content.h"
#include "libvornik/trees/merge.h"
#include "tests/support/command.h"

namespace {

// What a call has printed, as Python's `json` reads it.
class Dump {
 public:
  explicit Dump(const std::function<int()>& call) {
    testing::internal::CaptureStdout();
    result = call();
    TestSupport::WriteFile(folder_ / "json", testing::internal::GetCapturedStdout());
  }

  // The value of an expression over `all`, the objects, `d`, the first, and `pages`, all of theirs.
  std::string operator()(const std::string& expression) const {
    const std::string script = R"(
import json, sys
text, all = open(sys.argv[1], encoding="utf-8").read().strip(), []
while text:
    value, end = json.JSONDecoder().raw_decode(text)
    all.append(value)
    text = text[end:].lstrip()
d = all[0] if all else None
pages = [page for volume in all for page in volume.get("pages", [])]
print(ascii(eval(sys.argv[2])), end=""))";
    using TestSupport::ShellQuote;
    return TestSupport::RunCommand("PATH=/usr/bin:$PATH python3 -I -c " + ShellQuote(script) + ' ' +
                                   ShellQuote(folder_ / "json") + ' ' + ShellQuote(expression) +
                                   " 2>&1")
        .output;
  }

  int result = 0;

 private:
  TestSupport::TempDir folder_;
};

// Pages of every type.
void Fill(archive* ar) {
  ASSERT_EQ(archive_set_meta(ar, AR_META_DESCRIPTION, "two\nlines, \"quoted\" \\ \xc3\xa4 \xc3"),
            0);
  archive_set_dedup(ar, true);
  BackUp(ar, {{"noise", Noise(300'000)}, {"text", Text(100'000)}});
  ASSERT_EQ(archive_commit(ar), 0);
  ASSERT_EQ(lsm_merge_all(*ar->maps->dedup), 0);
  ASSERT_EQ(archive_slice_create(ar, AR_SLICE_INCREMENTAL), 0);
}

Dump Headers(const TestStorage& storage, uint32_t volume = AR_ANY_VOLUME,
             uint64_t offset = AR_NO_OFFSET) {
  return Dump(
      [&] { return archive_dump_headers(storage, TestArchive::kName, volume, offset, nullptr); });
}

Dump Pages(const TestStorage& storage, const ar_dump_request& request, bool canceled = false) {
  return Dump([&] {
    if (!canceled) return archive_dump_all_pages(storage, TestArchive::kName, &request, nullptr);
    ar_io io;
    ar_io_set_dir(&io, storage, TestArchive::kName, AR_MODE_READONLY);
    ar_io_cancel(&io);
    const int result = archive_dump_all_pages(&io, &request);
    EXPECT_EQ(ar_io_fini(&io, nullptr), 0);
    return result;
  });
}

CO_TEST(Dumps, TheHeaderIsJsonOnEveryStorage) {
  for (const Storage kind : kAllStorages) {
    SCOPED_TRACE(kind);
    TestStorage storage(kind);
    Fill(TestArchive(storage));
    const Dump dump = Headers(storage);
    EXPECT_EQ(dump.result, 0);
    EXPECT_EQ(dump("d['meta']['description'], d['magic'], d['ver'], d['mode'], d['cur_sid'], "
                   "d['slices']['last']['items']['added'], d['space_usage']['user_size'], "
                   "len(d['lsm']), 'murel_history' in d"),
              std::string(R"(('two\nlines, "quoted" \\ \xe4 \xc3', 'ARCH', 8, 'append', 2, )") +
                  "2, 400000, 9, " + (kind == Storage::kObjects ? "True)" : "False)"));
  }
}

CO_TEST(Dumps, FindAnOlderHeaderAndNoneInOtherFiles) {
  TestStorage storage;
  EXPECT_EQ(Headers(storage).result, AR_ERR_FILE_NOT_FOUND);
  for (const std::string& bytes : {std::string(), Noise(10'000)}) {
    TestSupport::WriteFile(storage.Path(TestArchive::kName), bytes);
    EXPECT_EQ(Headers(storage).result, AR_ERR_CORRUPTED);
  }
  EXPECT_EQ(Pages(storage, {.flags = 0x7f})("[page['offset'] for page in pages]"), "[0, 4096]");
  std::string filter_page(AR_PAGE_SIZE, '\0');
  filter_page[1] = AR_PAGE_GOLOMB;
  TestSupport::WriteFile(storage.Path(TestArchive::kName), filter_page);
  EXPECT_EQ(Pages(storage, {.flags = AR_DUMP_FILTERS})("list(pages[0])"), "['golomb']");

  TestSupport::WriteFile(storage.Path(TestArchive::kName), "");
  Fill(TestArchive(storage));
  EXPECT_EQ(Headers(storage, 0, 100'000)("d['offset'], d['cur_sid']"), "(0, 0)");
}

CO_TEST(Dumps, ThePagesAreJsonWithAnyFlags) {
  TestStorage storage;
  Fill(TestArchive(storage, AR_MODE_APPEND | AR_OPEN_CREATE, SplitAt(200 << 10)));
  const auto files = storage.Files();
  ASSERT_EQ(files.size(), 2);
  std::size_t bytes = 0;
  for (const auto& [name, content] : files) bytes += content.size();

  const std::string every_page = std::to_string(bytes / AR_PAGE_SIZE);
  const std::tuple<uint32_t, const char*, std::string> cases[] = {
      {1, "[v['volume'] for v in all], len(pages)", "([0, 1], " + every_page + ")"},
      {0x7f, "len(pages), len({p['type'] for p in pages} & {1, 2, 3, 5, 255})",
       "(" + every_page + ", 5)"},
      {2, "{tuple(p) for p in pages}, pages[0]['ci']['hdr_offs']", "({('ci',)}, 0)"},
      {4, "{('lsm' in p['header'], p['header']['magic']) for p in pages}", "{(False, 'ARCH')}"},
      {8, "{('lsm' in p['header'], p['header']['magic']) for p in pages}", "{(True, 'ARCH')}"},
      {16, "len(pages) > 0", "True"},
      {32, "sum(p['segment']['plain_size'] for p in pages)", "400000"},
  };
  for (const auto& [flags, expression, value] : cases) {
    const Dump dump = Pages(storage, {.last_volume = UINT32_MAX, .flags = flags});
    EXPECT_EQ(dump.result, 0);
    EXPECT_EQ(dump(expression), value) << flags;
  }

  ar_progress progress;
  EXPECT_EQ(Pages(storage, {&progress, 1, 1, 4096, 9000, 1})("[p['offset'] for p in pages]"),
            "[4096, 8192]");
  EXPECT_EQ(progress.bytes_read, 8192);
  EXPECT_EQ(progress.permille, 1000);
  EXPECT_EQ(Pages(storage, {nullptr, 0, 0, UINT64_MAX, 2, 1})("pages"), "[]");
  EXPECT_EQ(Pages(storage, {.flags = 1}, true).result, AR_ERR_CANCELED);
  for (const ar_dump_request& wrong :
       {ar_dump_request{}, {nullptr, 1, 0, 0, 0, 1}, {nullptr, 0, 1, 4096, 0, 1}}) {
    EXPECT_EQ(Pages(storage, wrong).result, AR_ERR_INVALID_PARAMS);
  }
}

CO_TEST(Dumps, ADamagedHeaderIsStillJson) {
  TestStorage storage;
  Fill(TestArchive(storage));
  const std::string offset = Headers(storage)("d['offset']");
  const std::string file = storage.Files()[TestArchive::kName].substr(std::stoull(offset));
  const auto whole =
      archive_hdr_from_buf({reinterpret_cast<const uint8_t*>(file.data()), file.size()});
  ASSERT_GT(whole.size(), AR_HDR_FIXED_SIZE);
  EXPECT_EQ(archive_hdr_parse_fixed(whole).size, whole.size());

  kiv_rng generator{1};
  constexpr int kRounds = 2000;
  const Dump dump([&] {
    for (int round = 0; round < kRounds; ++round) {
      std::vector<uint8_t> stream = whole;
      for (int i = 0; i < 8; ++i) {
        stream[kiv_rand_range(generator, 4, stream.size() - 1)] = kiv_random(generator);
      }
      archive_hdr_print(0, "", 0, stream);
    }
    return 0;
  });
  EXPECT_EQ(dump("len(all)"), std::to_string(kRounds));
}

TEST(Dumps, TheHistoryListsTheDaysOfGrowth) {
  const auto print = [](uint64_t yesterday, uint64_t today) {
    murel_history history{.day = 20'000};
    history.sizes[1] = yesterday;
    const std::vector<uint8_t> item = murel2bq(history, history.day * 86'400'000, today);
    ar_hdr_items items;
    items[AR_HDR_HISTORY] = item;
    return Dump([&] { return archive_hdr_print(0, "", 0, hdr_join({}, items)); });
  };
  EXPECT_EQ(print(0x1000, 0x3000)("[list(day.values()) for day in d['murel_history']]"),
            "[['03-10-24', '0x1000', '0x1000'], ['04-10-24', '0x3000', '0x2000']]");
  const Dump shrunk = print(0x3000, 0x1000);
  EXPECT_EQ(shrunk.result, AR_ERR_CORRUPTED);
  EXPECT_EQ(shrunk("len(d['murel_history'])"), "1");
}

TEST(Dumps, AHeaderIsTakenFromPagesOnlyIfItIsWhole) {
  const auto size_taken = [](uint32_t claimed, std::size_t pages) {
    std::vector<uint8_t> bytes(pages * AR_PAGE_SIZE);
    hdr_fixed_to_disk({.size = claimed}, std::span(bytes).subspan(AR_PAGE_HEADER_SIZE));
    return archive_hdr_from_buf(bytes).size();
  };
  EXPECT_EQ(size_taken(5000, 2), 5000);
  EXPECT_EQ(size_taken(5000, 1), 0);
  EXPECT_EQ(size_taken(1023, 1), 0);
  EXPECT_EQ(size_taken(UINT32_MAX, 1), 0);
}

CO_TEST(Dumps, AHeaderGivesAnEngineItsVolumes) {
  std::vector<uint8_t> table(2 * AR_VOL_ENTRY_SIZE);
  const ar_vol second(1, 1 << 20);
  vol_to_disk(&second, &table[AR_VOL_ENTRY_SIZE]);
  ar_hdr_items items;
  items[AR_HDR_VOLUMES] = table;
  const std::vector<uint8_t> stream = hdr_join({}, items);

  const TestStorage storage;
  ar_io io;
  ar_io_set_dir(&io, storage, TestArchive::kName, AR_MODE_READONLY);
  EXPECT_EQ(archive_hdr_parse_volumes(&io, std::span(stream).first(stream.size() - 4)),
            AR_ERR_CORRUPTED);
  EXPECT_EQ(archive_hdr_parse_volumes(&io, stream), 0);
  EXPECT_EQ(vol_last(&io)->start, second.start);
  EXPECT_EQ(ar_io_fini(&io, nullptr), 0);
}

}  // namespace
