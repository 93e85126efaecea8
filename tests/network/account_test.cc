#include "tests/network/service_test.h"
#include "trelvik/file/file_error.h"
#include "trelvik/network/account/account_server.h"
#include "trelvik/network/account/errors.h"
#include "trelvik/network/http/curl_transport.h"
#include "trelvik/network/rest/server.h"

namespace TestSupport {
namespace {

using namespace Backup::Online;

std::unique_ptr<AccountServer> Connect(const Service& service) {
  const Http::Curl::TransportFactory factory(Sorn::GetCurlOptionCustomCert(service.Authority()));
  return CreateAccountServer(CreateRequestFactory(
      factory.Create(service.Server("rest"), Common::Credentials()), "/api/1/rpc"));
}

TEST(Account, APasswordOrATokenLeadsToTheRegistrationServer) {
  const Service service(R"({"accounts": {"alice": {"login": "<\u00e9&>@example.com"}}})");
  const auto server = Connect(service);
  UserToken by_password;
  UserToken by_token;
  ASSERT_EQ(CodesOf(server->GetRedirect({u"<\u00E9&>@example.com", u"secret"}, u"", by_password)),
            Codes{});
  ASSERT_EQ(CodesOf(server->GetRedirectByJwt(Common::Widen(service.Account("token")), 0, by_token)),
            Codes{});
  for (const UserToken& token : {by_password, by_token}) {
    EXPECT_EQ(token.Host, Common::Widen(service.AddressOf("registration").Host));
    EXPECT_EQ(token.Port, service.AddressOf("registration").Port);
    EXPECT_EQ(token.Cipher, Common::Widen(service.Account("cipher")));
    EXPECT_FALSE(token.BackupsDenied);
  }
}

TEST(Account, AWrongPasswordAWrongKeyAndAnAbsentServerAreToldApart) {
  const Service service;
  const auto server = Connect(service);
  EXPECT_EQ(CodesOf(server->IsValidAccount(kAlice)), Codes{});
  EXPECT_EQ(CodesOf(server->IsValidAccount({kAlice.UserName, u"wrong"})),
            (Codes{kFileAccessDenied, kBadCredentials}));

  service.Tell("configure", R"({"account_key": "another"})");
  EXPECT_TRUE(server->IsValidAccount(kAlice));
  setenv("TARVION_ACCOUNT_KEY", "another", 1);
  EXPECT_EQ(CodesOf(server->IsValidAccount(kAlice)), Codes{});

  service.Tell("stop");
  EXPECT_EQ(CodesOf(server->IsValidAccount(kAlice)),
            (Codes{kCannotConnectToServer, Http::kTransferFailed, Http::kCurlCannotConnect}));
}

TEST(Account, SubaccountsCanBeChangedAndReadBack) {
  const Service service;
  const std::unique_ptr<UserAccount> account = Connect(service)->GetUserAccount(kAlice);
  EXPECT_EQ(CodesOf(account->SetDesc(1, {u"a & b", u"\u00FC"})), Codes{});
  EXPECT_EQ(CodesOf(account->SetStorageSize(1, (3 << 20) + 1)), Codes{});

  Subaccount active;
  ASSERT_EQ(CodesOf(account->GetActiveSubaccount(u"machine-1", active)), Codes{});
  EXPECT_EQ(active.Desc.Name, u"a & b");
  EXPECT_EQ(active.Desc.Description, u"\u00FC");
  EXPECT_EQ(active.CurrentStorageSize, 3u << 20);
  std::vector<Subaccount> all;
  ASSERT_EQ(CodesOf(account->GetAllSubaccounts(all)), Codes{});
  EXPECT_EQ(all.at(0).Desc.Name, u"a & b");
  EXPECT_EQ(CodesOf(account->SetDesc(9, {})),
            (Codes{kCannotSetDescription, kSubaccountAbsent, kRequestFailed}));
}

TEST(Account, EveryOtherActionIsUnderstoodAndFailsUnderItsOwnCode) {
  const Service service;
  const auto server = Connect(service);
  const auto account = server->GetUserAccount(kAlice);
  Common::String host;
  uint32_t port = 0;
  Common::String cipher;
  std::string token;
  const auto try_all = [&] {
    return Codes{account->GetRedirect(1, host, port, cipher).Code(),
                 account->GetAccessToken(1, token).Code(),
                 account->StartMovingToCloud(1).Code(),
                 account->FinishMovingToCloud(1).Code(),
                 account->SetStorageSize(1, 0).Code(),
                 server->GetAccessToken(kAlice, token).Code()};
  };
  EXPECT_THAT(try_all(), testing::Each(Common::ErrorCode()));
  EXPECT_THAT(service.Requests(),
              testing::ElementsAre("GetRedirect", "GetMachineToken", "StartMovingToCloud",
                                   "FinishMovingToCloud", "UpdateStorageSize", "GetMachineToken"));
  for (const Json::Value& request : service.Log()) EXPECT_EQ(request["data"]["Subaccount"], "1");
  EXPECT_EQ(port, service.AddressOf("registration").Port);
  EXPECT_EQ(token, service.Account("token"));

  service.SetFaults(R"([{"code": "InternalError"}])");
  EXPECT_EQ(try_all(), (Codes{kCannotGetRedirect, kCannotGetAccessToken, kCannotStartMovingToCloud,
                              kCannotFinishMovingToCloud, kCannotSetStorageSize, kInternalError}));
}

TEST(Account, AListedInstanceIsOverItsQuota) {
  const std::string guid = "01234567-89ab-cdef-0123-456789abcdef";
  const Service service(R"({"accounts": {"alice": {"exceeded_instances": [")" + guid + "\"]}}}");
  EXPECT_EQ(CodesOf(Connect(service)->CheckQuota(kAlice, {Core::ToGuid(guid)}, "storage")),
            Codes{kQuotaExceeded});
}

}  // namespace
}  // namespace TestSupport
