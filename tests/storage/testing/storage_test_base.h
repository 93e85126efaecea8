#pragma once

#include <gmock/gmock.h>

#include <chrono>
#include <future>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "libkiv_io/error.h"
#include "libkiv_io/testing/co_test.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/remote_api.h"
#include "tests/support/stand_in.h"
#include "tests/support/temp_dir.h"

inline constexpr size_t kKiB = 1 << 10;
inline constexpr size_t kMiB = 1 << 20;
inline constexpr int kCreate = kOrvelOpenWrite | kOrvelOpenCreate;

// Longer than anything takes that works.
inline constexpr uint32_t kPatienceMs = 120'000;

// The same bytes for the same seed.
std::string RandomBytes(size_t size, unsigned seed = 1);

class Stopwatch {
 public:
  double Seconds() const { return std::chrono::duration<double>(Clock::now() - start_).count(); }

 private:
  using Clock = std::chrono::steady_clock;
  Clock::time_point start_ = Clock::now();
};

// A stand-in gateway and a client of it. Tests run on a plain thread, and enter the runtime for
// each call. Files and clients are released when the test ends; a failed test prints the client's
// log.
class StorageTest : public testing::Test {
 protected:
  using Names = std::vector<std::string>;

  struct ClientOptions {
    std::string host;                // The gateway's, if empty.
    std::string certificate = "{}";  // As for StandIn::ClientCertificate.
    std::string token;               // In place of the certificate.
  };

  StorageTest();
  ~StorageTest() override;

  // Starts the service, ending an earlier one, and makes `client_` a client of it.
  // TRELVIK_SEED moves the places at which random faults strike.
  void Start(std::string_view scenario = "{}");

  // Makes `client_` a new client; the earlier one stays usable.
  orvel_client* NewClient(const ClientOptions& options);
  orvel_client* NewClient() { return NewClient(ClientOptions()); }

  // Starts with the files 1/a, 1/b and 2/c. `gateway` holds members of that part of the scenario.
  void StartWithFiles(const std::string& gateway = "", const char* common_name = "1#alice");

  // Has the clients give up a close soon after its deadline.
  void ShortenCloseGrace();

  // Runs `call` in a coroutine, under a deadline.
  auto In(auto call, uint32_t deadline_ms = kPatienceMs) {
    return run_in(process_, [&] {
      kiv_co_ctx_set_timeout_(deadline_ms);
      return call();
    });
  }

  int Connect(uint32_t deadline_ms = kPatienceMs);
  // The names in a directory, sorted; a failure is one name that tells it.
  Names List(const std::string& path);
  // Fails the test, by an exception, if the file cannot be opened.
  orvel_file* Open(const std::string& path, int mode = kCreate);
  int TryOpen(const std::string& path, int mode, uint32_t deadline_ms = kPatienceMs);
  int Close(orvel_file* file, uint32_t deadline_ms = kPatienceMs);
  // Appends in pieces, and returns 0 or the first failure.
  int Append(orvel_file* file, std::string_view data, uint32_t deadline_ms = kPatienceMs);
  int Sync(orvel_file* file, uint32_t deadline_ms = kPatienceMs);
  int Delete(const std::string& path);
  int Rename(const std::string& from, const std::string& to);
  // What was read; a failure is a text that tells it.
  std::string Read(orvel_file* file, uint64_t offset, int size);
  static std::string Failure(int error) { return "failure " + std::to_string(error); }

  std::string Stored(const std::string& path) const {
    return TestSupport::ReadFile(service_->StoredPath(path));
  }
  int64_t Count(const std::string& what) const { return service_->Counter("gateway." + what); }
  // The lock levels of a file of the account, such as "1/a", as a text like "01".
  std::string Locks(const std::string& name) const;

  std::string ClientLog();
  // Whether the condition comes true within the patience.
  static bool Eventually(const std::function<bool()>& condition);

  RunningProcess process_;
  std::optional<TestSupport::StandIn> service_;
  orvel_client* client_ = nullptr;
  std::string certificate_;  // The path of the newest client's, for revoking it.
  unsigned version_ = 0;     // The one that new clients insist on, if any.

 private:
  void ReleaseAll();

  std::mutex mutex_;
  std::string log_;
  std::vector<orvel_client*> clients_;
  std::vector<orvel_file*> files_;
};

// Makes `Suite` a suite of TEST_P over `Fixture`, whose cases run under each version of the
// protocol.
#define IN_BOTH_VERSIONS(Suite, Fixture)                                           \
  struct Suite : Fixture, testing::WithParamInterface<unsigned> {                  \
    Suite() { version_ = GetParam(); }                                             \
  };                                                                               \
  INSTANTIATE_TEST_SUITE_P(, Suite, testing::Values(kOrvelProtoV1, kOrvelProtoV2), \
                           [](const auto& each) { return "v" + std::to_string(each.param); })

// The same with clients that insist on version 2.
class Version2Test : public StorageTest {
 protected:
  Version2Test() { version_ = kOrvelProtoV2; }

  // The client's session, for changing its times and chances.
  msr_session& Session() const { return client_->session; }
  // The gateway ends all sessions and their links.
  void LoseSession() const { service_->Tell("forget_sessions"); }
};

// Runs `call` on a thread of its own.
auto Meanwhile(auto call) { return std::async(std::launch::async, std::move(call)); }
