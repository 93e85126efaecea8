#include "libvornik/engine/testing/rig.h"

#include <cstdlib>
#include <cstring>
#include <fstream>

#include "libkiv_io/format.h"
#include "libvornik/base/big_endian.h"
#include "libvornik/local.h"
#include "libvornik/murel.h"
#include "tests/object_store/object_store.h"
#include "tests/support/command.h"

namespace {

constexpr char kMessageVariable[] = "TRELVIK_FIRST_PROCESS_SAYS";

std::vector<uint8_t> Payloads(uint64_t first, uint32_t count, uint32_t version) {
  std::vector<uint8_t> bytes(size_t{count} * AR_PAGE_PAYLOAD_SIZE);
  for (size_t i = 0; i < count; ++i) {
    uint8_t* payload = &bytes[i * AR_PAGE_PAYLOAD_SIZE];
    std::memset(payload, static_cast<int>((first + i + version) % 251), AR_PAGE_PAYLOAD_SIZE);
    store_be64(payload, first + i);
    store_be32(payload + AR_PAGE_PAYLOAD_SIZE - 4, version);
  }
  return bytes;
}

}  // namespace

OwnedDir OpenFolder(const std::string& path) {
  ar_io_dir* dir = nullptr;
  EXPECT_EQ(ar_io_open_local_dir(path, nullptr, &dir, nullptr), 0);
  return OwnedDir(dir);
}

OwnedDir OpenObjectStore(const std::string& path) {
  TestSupport::ObjectStore::Load();
  ar_io_dir* dir = nullptr;
  EXPECT_EQ(ar_io_open_murel_dir(1, nullptr, 0, path, &dir, nullptr), 0);
  return OwnedDir(dir);
}

int WritePages(ar_io& io, uint64_t first, uint32_t count, uint32_t version, uint8_t write_class) {
  const std::vector<uint8_t> bytes = Payloads(first, count, version);
  pagevec pages(&io);
  EXPECT_EQ(pagevec_from_buf(&pages, AR_PAGE_DATA, bytes.data(), bytes.size()), 0);
  return pagevec_write(&pages, first * kPage, write_class);
}

int CheckPages(ar_io& io, uint64_t first, uint32_t count, uint32_t version) {
  pagevec pages(&io);
  std::vector<uint8_t> bytes;
  if (int rc = pagevec_read(&pages, first * kPage, count * AR_PAGE_PAYLOAD_SIZE, 0)) return rc;
  if (int rc = pagevec_to_buf(&pages, AR_PAGE_DATA, &bytes)) return rc;
  return bytes == Payloads(first, count, version) ? 0 : 1;
}

Rig::Rig(ar_mode mode, std::optional<uint32_t> features, OwnedDir (*open)(const std::string&))
    : dir(open(folder.Path()).get()) {
  if (features) dir.get()->features = *features;
  ar_io_set_dir(&io, dir.get(), "a.qmrf", mode);
}

Rig::~Rig() {
  EXPECT_EQ(ar_io_fini(&io, nullptr), 0);
  EXPECT_EQ(io.cache->nr_locked, 0u);
  EXPECT_EQ(ar_io_write_queue_sz(), 0u);
}

void Rig::Fill(uint32_t count) {
  EXPECT_EQ(WritePages(io, 0, count), 0);
  EXPECT_EQ(ar_io_write_sync(&io), 0);
  ar_io_forget_pages(&io);
  dir.calls.clear();
}

std::vector<std::string> Rig::Requests(const std::string& op) const {
  std::vector<std::string> requests;
  for (const FaultyDir::Call& call : dir.calls) {
    if (call.op != op) continue;
    requests.push_back(std::to_string(call.offset / kPage) + '+' +
                       std::to_string(call.length / kPage));
  }
  return requests;
}

void Rig::Flip(uint64_t offset, uint8_t bits) const {
  std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
  const auto at = static_cast<std::streamoff>(offset);
  const int byte = file.seekg(at).get();
  EXPECT_TRUE(file.seekp(at).put(static_cast<char>(byte ^ bits)).flush());
}

void AwaitThat(const std::function<bool()>& condition) {
  for (int ms = 0; ms < 30'000 && !condition(); ++ms) kiv_co_sleep(1);
  EXPECT_TRUE(condition());
}

void RunInSecondProcess(const std::string& message) {
  using TestSupport::ShellQuote;
  const testing::TestInfo* test = testing::UnitTest::GetInstance()->current_test_info();
  const std::string command =
      kiv_format("%s=%s %s --gtest_filter=%s.%s", kMessageVariable, ShellQuote(message).c_str(),
                 ShellQuote(TestSupport::ProgramPath("vornik_test")).c_str(),
                 test->test_suite_name(), test->name());
  const auto result = kiv_co_filejob([&] { return TestSupport::RunCommand(command); });
  EXPECT_THAT(result.output, testing::HasSubstr("[  PASSED  ] 1 test"));
  EXPECT_EQ(result.status, 0);
}

std::optional<std::string> FirstProcessSays() {
  const char* message = std::getenv(kMessageVariable);
  return message != nullptr ? std::optional<std::string>(message) : std::nullopt;
}
