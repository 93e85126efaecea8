#include "trelvik/bridge/client.h"

#include <gtest/gtest.h>

#include <vector>

#include "libkiv_io/error.h"
#include "tests/support/stand_in.h"
#include "tests/support/temp_dir.h"
#include "trelvik/bridge/runtime/runtime.h"
#include "trelvik/bridge/storage/errors.h"
#include "trelvik/bridge/testing/load_pem.h"
#include "trelvik/core/testing/error_codes.h"
#include "trelvik/file/file_error.h"
#include "trelvik/file/utils.h"
#include "trelvik/network/errors.h"

namespace OrvelStorage {
namespace {

using namespace std::string_view_literals;

using Reason = Client::CertificateStorage::RenewReason;

// What a test's certificate storage hands out, and what it was asked.
struct Script {
  std::string first_pem;
  std::string renewed_pem;  // empty: renewing fails
  EndpointConfig moved_to;
  std::vector<Reason> renewals;
};

class ScriptedStorage : public Client::CertificateStorage {
 public:
  explicit ScriptedStorage(Script& script) : script_(script) {}

  std::unique_ptr<Network::CertificateObject> Get() override { return LoadPem(script_.first_pem); }

  std::unique_ptr<Network::CertificateObject> Renew(Reason reason) override {
    script_.renewals.push_back(reason);
    return LoadPem(script_.renewed_pem);
  }

  std::shared_ptr<EndpointConfig> GetVuzEndpoint(bool refresh) override {
    return std::make_shared<EndpointConfig>(refresh ? script_.moved_to : EndpointConfig());
  }

 private:
  Script& script_;
};

class StorageClient : public testing::Test {
 protected:
  std::string Pem(const std::string& kind) {
    return TestSupport::ReadFile(service_.ClientCertificate(R"({"kind": ")" + kind + "\"}").Pem);
  }

  std::unique_ptr<rio_dir> OpenHome(uint32_t port = 0) {
    const Settings settings{.AttemptTimeout = 60'000,
                            .MetadataTimeoutCap = metadata_timeout_,
                            .CaPath = service_.Authority()};
    return Client::Make(service_.Gateway().Host, port != 0 ? port : service_.Gateway().Port,
                        {.Brand = 1}, std::make_unique<ScriptedStorage>(script_), settings)
        ->OpenHome();
  }

  TestSupport::StandIn service_{
      R"({"accounts": {"alice": {"quota": 1048576, "files": {"1/old": "backup"}}}})"};
  Script script_{Pem("good")};
  uint32_t metadata_timeout_ = 60'000;
  Vornik::Runtime runtime_;
};

TEST_F(StorageClient, AFileIsAppendedToAndReadInPiecesOfAnySize) {
  service_.Tell("change_account", R"({"account": "alice", "quota": 104857600})");
  script_.first_pem = Pem("good");
  const auto file = OpenHome()->OpenDir(u"1")->Create(u"old", lock_mode::whole_file, nullptr);
  ASSERT_NE(file, nullptr);
  EXPECT_EQ(service_.Tell("files")["1/old"]["locks"][0].asInt(), 2);

  std::string content = "backup";
  for (int i = 0; content.size() < (10 << 20); ++i) content += std::to_string(i);
  file->Write(content.data() + 6, content.size() - 6);
  file->Flush();
  EXPECT_TRUE(TestSupport::ReadFile(service_.StoredPath("/1/old")) == content);
  EXPECT_EQ(file->Size(), content.size());

  std::string read(content.size() + 1, '\0');
  size_t at = 0;
  for (const size_t size : {1, 100, 9 << 20, 7, 2 << 20}) {
    size_t done = 0;
    file->Read(read.data() + at, std::min(size, read.size() - at), done);
    at += done;
  }
  EXPECT_FALSE(file->HasError());
  EXPECT_TRUE(read.substr(0, at) == content);
}

TEST_F(StorageClient, AFailedWriteSticksToTheFile) {
  const auto file = OpenHome()->OpenDir(u"1")->Create(u"new", lock_mode::whole_file, nullptr);
  service_.AddFault(R"({"request": "append", "code": "0x0098005D"})");
  file->Write("x", 1);
  file->Flush();
  file->Seek(0);
  EXPECT_EQ(file->last_error.Code(), kFileQuotaViolation);
  EXPECT_EQ(file->last_error.Cause().Code(), Common::ErrorCode(kBridgeErrorModule, KIV_ERR_QUOTA));
}

TEST_F(StorageClient, AMissingEntryIsToldFromAListingThatFailed) {
  metadata_timeout_ = 3000;
  const auto home = OpenHome();
  EXPECT_EQ(home->GetIterator(u"1")->FileType(), file_type::directory);
  EXPECT_EQ(home->OpenDir(u"2"), nullptr);
  EXPECT_EQ(home->last_error.Code(), kFileNotFound);

  service_.AddFault(R"({"request": "dirlist", "do": "silence"})");
  EXPECT_EQ(home->OpenDir(u"2"), nullptr);
  EXPECT_EQ(home->last_error.Code(), kFileNetworkTimeout);
}

TEST_F(StorageClient, AWholeTreeCanBeRemoved) {
  const auto home = OpenHome();
  const auto dir = home->OpenDir(u"1");
  for (const char16_t name : u"abcdef"sv) {
    EXPECT_TRUE(dir->Create({&name, 1}, lock_mode::byte_ranges, nullptr));
  }
  dir->RemoveDir(u".");
  EXPECT_EQ(dir->last_error.Code(), kFileRemoveError);
  const auto again = dir->OpenRIODir();
  ASSERT_TRUE(again);
  EXPECT_EQ(again->FullPath(), u"/1");
  EXPECT_TRUE(home->ResolveSymLinks(nullptr, 0).Dir);
  EXPECT_FALSE(RemoveDirRecursive(*home, /*keep_top=*/true));
  EXPECT_EQ(service_.Tell("files").size(), 0u);
}

TEST_F(StorageClient, ANameDoesNotEndAtAZero) {
  const auto home = OpenHome();
  const auto dir = home->OpenDir(u"1");
  const auto name = u"old\0junk"sv;
  dir->Remove(name);
  EXPECT_EQ(dir->last_error.Code(), kFileRemoveError);
  dir->Rename(name, u"new");
  EXPECT_EQ(dir->last_error.Code(), kFileRenameError);
  dir->Rename(u"old", u"new\0junk"sv);
  EXPECT_EQ(dir->last_error.Code(), kFileRenameError);
  EXPECT_FALSE(dir->OpenI(name, lock_mode::byte_ranges));
  EXPECT_EQ(dir->last_error.Code(), kFileOpenError);
  EXPECT_FALSE(dir->Create(name, lock_mode::byte_ranges, nullptr));
  EXPECT_FALSE(home->OpenDir(u"1\0junk"sv));
  EXPECT_EQ(service_.Tell("files").getMemberNames(), std::vector<std::string>{"1/old"});
}

TEST_F(StorageClient, SpaceBeyondTheLimitIsNegativeAndAFailureChangesNothing) {
  const auto home = OpenHome();
  service_.AddFault(R"({"request": "space_usage", "nth": 2, "code": "0x00980028"})");
  service_.Tell("change_account", R"({"account": "alice", "used": 3145722})");
  int64_t total = 1, free = 1, available = 1;
  for (const auto code : {Common::ErrorCode(), kCannotGetDriveSize}) {
    home->GetDriveSize(total, free, available);
    EXPECT_EQ(home->last_error.Code(), code);
    EXPECT_EQ(std::tuple(total, free, available), std::tuple(3 << 20, 0, -(2 << 20)));
  }
}

TEST_F(StorageClient, ARefusedCertificateIsRenewed) {
  script_ = {Pem("revoked"), Pem("good")};
  EXPECT_FALSE(OpenHome()->GetIterator()->HasError());
  EXPECT_EQ(script_.renewals, std::vector{Reason::Revoked});
}

TEST_F(StorageClient, WithoutARenewalTheErrorSaysWhyOneWasNeeded) {
  const std::tuple<const char*, Reason, kiv_err> cases[] = {
      {"revoked", Reason::Revoked, KIV_ERR_SSL_CERT_REVOKED},
      {"expired", Reason::Expired, KIV_ERR_SSL_CERT_EXPIRED},
      {"stranger", Reason::NotTrusted, KIV_ERR_SSL_CERT_UNTRUSTED}};
  for (const auto& [kind, reason, number] : cases) {
    script_ = {Pem(kind)};
    const Common::Error error = OpenHome()->GetIterator()->TakeError();
    EXPECT_EQ(error.Code(), kFileAccessDenied) << kind;
    EXPECT_EQ(error.Cause().Code(), Common::ErrorCode(kBridgeErrorModule, number));
    EXPECT_EQ(script_.renewals, std::vector{reason});
  }
}

TEST_F(StorageClient, FollowsAFrontEndThatHasMoved) {
  script_.moved_to = {service_.Gateway().Host, service_.Gateway().Port};
  EXPECT_FALSE(OpenHome(/*port=*/1)->GetIterator()->HasError());
}

TEST_F(StorageClient, IsNotMadeWithoutACertificate) {
  script_.first_pem.clear();
  try {
    OpenHome();
    ADD_FAILURE();
  } catch (const Common::Error& error) {
    EXPECT_EQ(error.Code(), kFileInvalidUsage);
    EXPECT_EQ(error.Cause().Code(), Network::kCannotLoadCertificate);
  }
}

}  // namespace
}  // namespace OrvelStorage
