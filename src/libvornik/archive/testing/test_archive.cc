#include "libvornik/archive/testing/test_archive.h"

#include <filesystem>
#include <sstream>

#include "libkiv_io/bug.h"
#include "libvornik/local.h"
#include "libvornik/murel.h"
#include "libvornik/orvel.h"
#include "libvornik/pages/cache.h"
#include "tests/object_store/object_store.h"
#include "tests/support/stand_in.h"

std::ostream& operator<<(std::ostream& out, Storage storage) {
  constexpr const char* kNames[] = {"folder", "service", "objects"};
  return out << kNames[static_cast<int>(storage)];
}

// An address has a line each for the kind and the folder, and for the service three more.
TestStorage::TestStorage(Storage kind) {
  address_ = std::to_string(static_cast<int>(kind)) + '\n';
  if (kind == Storage::kService) {
    service_ = std::make_unique<TestSupport::StandIn>();
    address_ += service_->StoredPath("/1") + '\n' + service_->Gateway().HostPort + '\n' +
                service_->ClientCertificate().Pem + '\n' +
                service_->Description()["gateway_digest"].asString();
  } else {
    temp_ = std::make_unique<TestSupport::TempDir>();
    address_ += temp_->Path();
  }
  Connect();
}

TestStorage::TestStorage(const std::string& address) : address_(address) { Connect(); }

TestStorage::~TestStorage() { EXPECT_EQ(ar_io_dir_put(dir_), 0); }

void TestStorage::Connect() {
  std::istringstream lines(address_);
  std::string kind, host, pem, digest;
  for (std::string* line : {&kind, &folder_, &host, &pem, &digest}) std::getline(lines, *line);
  kind_ = static_cast<Storage>(std::stoi(kind));
  int result = 0;
  if (kind_ == Storage::kFolder) {
    result = ar_io_open_local_dir(folder_, nullptr, &dir_, nullptr);
  } else if (kind_ == Storage::kService) {
    result = ar_io_open_orvel_dir(host, {pem, {}, digest}, nullptr, nullptr, "/1", &dir_, nullptr);
  } else {
    TestSupport::ObjectStore::Load();
    result = ar_io_open_murel_dir(1, nullptr, 0, folder_, &dir_, nullptr);
  }
  if (result != 0) kiv_fatal("can't open the test's storage: %d", result);
}

std::map<std::string, std::string> TestStorage::Files() const {
  std::map<std::string, std::string> files;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder_)) {
    if (!entry.is_regular_file()) continue;
    files[entry.path().lexically_relative(folder_)] = TestSupport::ReadFile(entry.path());
  }
  return files;
}

TestArchive::TestArchive(ar_io_dir* dir, uint32_t mode, Configure configure_each)
    : configure(std::move(configure_each)) {
  MustOpen(dir, mode);
}

TestArchive::~TestArchive() {
  if (ar_ == nullptr) return;
  if (archive_is_opened(ar_)) {
    EXPECT_EQ(Close(), 0);
  }
  archive_free(ar_);
}

int TestArchive::Open(ar_io_dir* dir, uint32_t mode, uint32_t volume, uint64_t offset) {
  if (ar_ != nullptr) archive_free(ar_);
  ar_ = archive_alloc();
  dir_ = dir;
  if (configure) configure(ar_);
  return archive_open_at(ar_, dir, name, mode, volume, offset, ar_error_init(&error));
}

void TestArchive::MustOpen(ar_io_dir* dir, uint32_t mode) {
  if (const int result = Open(dir, mode)) {
    ADD_FAILURE() << "can't open " << name << ": " << result << ' ' << error.message;
    kiv_bug();
  }
}

int TestArchive::Close() { return archive_close(ar_, ar_error_init(&error)); }

void TestArchive::Abandon() {
  archive_cancel(ar_);
  Close();
}

void TestArchive::Reopen(uint32_t mode) {
  if (archive_is_opened(ar_)) {
    EXPECT_EQ(Close(), 0);
  }
  EmptyPageCache();
  MustOpen(dir_, mode);
}

void EmptyPageCache() { ar_page_cache_purge(ar_get_global_page_cache()); }
