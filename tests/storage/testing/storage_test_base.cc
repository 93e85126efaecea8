#include "tests/storage/testing/storage_test_base.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iostream>
#include <stdexcept>
#include <thread>

#include "libkiv_io/format.h"
#include "libkiv_io/log.h"
#include "libkiv_io/random.h"

std::string RandomBytes(size_t size, unsigned seed) {
  kiv_rng generator;
  kiv_srandom(generator, seed);
  std::string bytes(size, '\0');
  for (size_t at = 0; at < size; at += sizeof(uint64_t)) {
    const uint64_t word = kiv_random(generator);
    std::memcpy(&bytes[at], &word, std::min(sizeof word, size - at));
  }
  return bytes;
}

StorageTest::StorageTest() {
  kiv_set_log_handler([this](int, std::string_view line) {
    const std::lock_guard lock(mutex_);
    log_.append(line).push_back('\n');
  });
}

StorageTest::~StorageTest() {
  ReleaseAll();
  service_.reset();
  kiv_set_log_handler(nullptr);
  constexpr size_t kShown = 6000;
  if (HasFailure()) std::cout << log_.substr(log_.size() - std::min(log_.size(), kShown));
}

void StorageTest::ReleaseAll() {
  if (!files_.empty()) {
    service_->Release();
    service_->SetFaults("[]");
    ShortenCloseGrace();
  }
  while (!files_.empty()) Close(files_.back(), 2000);
  for (orvel_client* client : std::exchange(clients_, {})) remote_orvel_client_put(client);
}

void StorageTest::Start(std::string_view scenario) {
  ReleaseAll();
  Json::Value settings = TestSupport::ParseJson(scenario);
  if (const char* seed = std::getenv("TRELVIK_SEED")) settings["seed"] = std::stoi(seed);
  service_.emplace(settings.toStyledString());
  NewClient();
}

void StorageTest::StartWithFiles(const std::string& gateway, const char* common_name) {
  Start(kiv_format(R"({"gateway": {%s}, "accounts": {"alice": {"common_name": "%s",
                       "files": {"1/a": "A", "1/b": "BB", "2/c": "CCC"}}}})",
                   gateway.c_str(), common_name));
}

orvel_client* StorageTest::NewClient(const ClientOptions& options) {
  client_ = clients_.emplace_back(remote_orvel_client_alloc(&process_));
  remote_orvel_client_set_host(client_,
                               options.host.empty() ? service_->Gateway().HostPort : options.host);
  remote_orvel_client_set_ca_file(client_, service_->Authority());
  remote_orvel_client_set_ident(client_, "storage test", 1, 2, 3);
  if (version_ != 0) remote_orvel_client_set_allowed_protos(client_, version_);
  if (options.token.empty()) {
    const auto certificate = service_->ClientCertificate(options.certificate);
    EXPECT_EQ(remote_orvel_client_load_auth_from_pem_file(client_, certificate.Pem), 0);
    certificate_ = certificate.CertificatePem;
  } else {
    remote_orvel_client_set_jwt(client_, options.token);
  }
  return client_;
}

void StorageTest::ShortenCloseGrace() {
  In([&] {
    for (orvel_client* client : clients_) client->session.settings.close_grace_ms = 200;
  });
}

int StorageTest::Connect(uint32_t deadline_ms) {
  return In([&] { return orvel_client_wait_connected(client_); }, deadline_ms);
}

StorageTest::Names StorageTest::List(const std::string& path) {
  return In([&] {
    Names names;
    orvel_dirlist list;
    int more = orvel_dirlist_start(client_, path, 0, &list);
    for (; more > 0; more = orvel_dirlist_next(&list)) names.push_back(list.name);
    orvel_dirlist_release(&list);
    std::ranges::sort(names);
    return more < 0 ? Names{Failure(more)} : names;
  });
}

int StorageTest::TryOpen(const std::string& path, int mode, uint32_t deadline_ms) {
  orvel_file* file = nullptr;
  const int result = In([&] { return orvel_file_open(client_, &file, path, mode); }, deadline_ms);
  if (result == 0) files_.push_back(file);
  return result;
}

orvel_file* StorageTest::Open(const std::string& path, int mode) {
  if (const int error = TryOpen(path, mode)) throw std::runtime_error(path + ": " + Failure(error));
  return files_.back();
}

int StorageTest::Close(orvel_file* file, uint32_t deadline_ms) {
  std::erase(files_, file);
  return In([&] { return orvel_file_close(file); }, deadline_ms);
}

int StorageTest::Append(orvel_file* file, std::string_view data, uint32_t deadline_ms) {
  constexpr size_t kPiece = 700'001;  // No sample ends where a piece does.
  return In(
      [&] {
        for (; !data.empty(); data.remove_prefix(std::min(data.size(), kPiece))) {
          const iovec piece = {const_cast<char*>(data.data()), std::min(data.size(), kPiece)};
          const int taken = orvel_file_append(file, &piece, 1);
          if (taken < 0) return taken;
          EXPECT_EQ(taken, piece.iov_len);
        }
        return 0;
      },
      deadline_ms);
}

int StorageTest::Sync(orvel_file* file, uint32_t deadline_ms) {
  return In([&] { return orvel_file_sync(file, 0); }, deadline_ms);
}

int StorageTest::Delete(const std::string& path) {
  return In([&] { return orvel_file_delete(client_, path); });
}

int StorageTest::Rename(const std::string& from, const std::string& to) {
  return In([&] { return orvel_file_rename(client_, from, to); });
}

std::string StorageTest::Read(orvel_file* file, uint64_t offset, int size) {
  std::string buffer(size, '?');
  const int count = In([&] { return orvel_file_pread(file, offset, size, buffer.data()); });
  return count < 0 ? Failure(count) : buffer.substr(0, count);
}

std::string StorageTest::Locks(const std::string& name) const {
  const Json::Value files = service_->Tell("files");
  std::string levels;
  for (const Json::Value& level : files[name]["locks"]) levels += level.asString();
  std::ranges::sort(levels);
  return levels;
}

std::string StorageTest::ClientLog() {
  const std::lock_guard lock(mutex_);
  return log_;
}

bool StorageTest::Eventually(const std::function<bool()>& condition) {
  for (const Stopwatch watch; !condition();
       std::this_thread::sleep_for(std::chrono::milliseconds(10))) {
    if (watch.Seconds() * 1000 > kPatienceMs) return false;
  }
  return true;
}
