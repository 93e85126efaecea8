#include "trelvik/network/account/account_server.h"

#include <gmock/gmock.h>

#include "trelvik/core/random/guid.h"
#include "trelvik/file/file_error.h"
#include "trelvik/network/account/certificates_folder.h"
#include "trelvik/network/account/errors.h"
#include "trelvik/network/http/errors.h"
#include "trelvik/network/testing/canned_transport.h"
#include "trelvik/network/testing/failures.h"

namespace Backup::Online {
namespace {

using testing::HasSubstr;
using TestSupport::Codes;
using TestSupport::CodesOf;

const Common::Credentials kLogin(u"alice", u"secret");

std::string Answer(const std::string& status, const std::string& data) {
  return "<!DOCTYPE RequestRPC><R><Status>" + status +
         "</Status><Description>why</Description><Data>" + data +
         "</Data></R><!DOCTYPE RequestRPC>";
}

std::string Redirect(const std::string& host, const std::string& port) {
  return Answer("ok", "<Host>" + host + "</Host><Port>" + port +
                          "</Port><Cipher>c</Cipher><AccountId>7</AccountId><BrandId>1</BrandId>"
                          "<BackupsAllowed>0</BackupsAllowed>");
}

class AccountClient : public testing::Test {
 protected:
  AccountServer& Answering(const std::string& body, int64_t status = 200) {
    auto transport = std::make_unique<TestSupport::CannedTransport>(status, body);
    transport_ = transport.get();
    server_ = CreateAccountServer(CreateRequestFactory(std::move(transport), "/rpc"));
    return *server_;
  }

  const Http::TransportRequest& Sent() const { return transport_->Requests.back(); }

  std::unique_ptr<AccountServer> server_;
  TestSupport::CannedTransport* transport_ = nullptr;
};

TEST_F(AccountClient, ARedirectFillsTheToken) {
  UserToken token;
  ASSERT_FALSE(Answering(Redirect("r\xC3\xA9g", "4294967297")).GetRedirectByJwt(u"j", 42, token));
  EXPECT_EQ(token.Host, u"r\u00E9g");
  EXPECT_EQ(token.Port, 1u);
  EXPECT_EQ(token.Cipher, u"c");
  EXPECT_EQ(token.AccountId, 7u);
  EXPECT_TRUE(token.BackupsDenied);
  EXPECT_THAT(Sent().Body,
              HasSubstr("<Data><AccountId>42</AccountId>\n<BrandId>1</BrandId>\n<JWT>j</JWT>\n"
                        "<Subaccount>0</Subaccount>\n<Version>2</Version>\n</Data>"));
  EXPECT_EQ(Sent().Headers, (Http::HeaderMap{{"Content-Type", "text/xml"},
                                             {"User-Agent", "Tarvion Backup/30119 (en-US;)"}}));

  ASSERT_FALSE(server_->GetRedirect({}, u"s", token));
  EXPECT_THAT(Sent().Body, HasSubstr("<Data><Client>KWD11 Agent</Client>\n<StorageId>s</"));
  EXPECT_EQ(CodesOf(server_->GetRedirectByJwt(u"", 0, token)),
            (Codes{kCannotGetRedirect, kFileAccessDenied}));
}

TEST_F(AccountClient, AFailedRedirectTellsWhyAndLeavesTheTokenAlone) {
  const std::string no_storage = "<Reason>storage_not_available</Reason>";
  const struct {
    int64_t status;
    std::string body;
    Codes reason;
  } cases[] = {
      {403, Redirect("h", "1"), {kBadCredentials, Http::kForbiddenAnswer}},
      {404, Answer("BadRequest", no_storage), {kStorageNotAvailable, Http::kNotFoundAnswer}},
      {404, Answer("badrequest", no_storage), {kRequestFailed, Http::kNotFoundAnswer}},
      {300, "", {kRequestFailed, Http::kOtherStatusAnswer}},
      {200, "not XML", {kCannotParseResponse, kInvalidXml}},
      {200, Redirect("h", "1") + std::string(4 << 20, ' '), {kCannotParseResponse, kInvalidXml}},
      {200, "<R><Status>OK</Status><Description/></R>", {kCannotParseResponse, kInvalidXml}},
      {200, Answer("OK", "<Host>h</Host>"), {kCannotParseResponse, kInvalidXml}},
      {200, Redirect("", "1"), {kCannotParseResponse, kCannotParseResponse}},
      {200, Redirect("h", "-1"), {kCannotParseResponse, kCannotParseResponse}},
      {200, Answer("BadCredentials", ""), {kFileAccessDenied, kBadCredentials}},
      {200, Answer("AccountAbsent", ""), {kFileAccessDenied, kAccountAbsent}},
      {200, Answer("badcredentials", ""), {kUndefinedStatus, kRequestFailed}},
      {200, Answer("DcNotFound", ""), {kIncorrectDataCenter, kRequestFailed}},
  };
  for (const auto& test : cases) {
    UserToken token{.Host = u"before"};
    const Common::Error error = Answering(test.body, test.status).GetRedirect(kLogin, u"", token);
    SCOPED_TRACE(test.body.substr(0, 200));
    EXPECT_EQ(error.Code(), kCannotGetRedirect);
    EXPECT_EQ(CodesOf(error.Cause()), test.reason);
    EXPECT_EQ(token.Host, u"before");
  }
}

TEST_F(AccountClient, TheServersWordsAreKeptButForBadCredentials) {
  const auto cause = [this](const char* status) {
    return TestSupport::TextOf(Answering(Answer(status, "")).IsValidAccount(kLogin).Cause());
  };
  EXPECT_EQ(cause("AccountAbsent"), "why");
  EXPECT_THAT(cause("Strange"), testing::ContainsRegex("Strange.*why"));
  EXPECT_THAT(cause("BadCredentials"), HasSubstr("did not accept the login"));
}

TEST_F(AccountClient, SubaccountsAreAppendedWithTheirSizesAndTimes) {
  const auto listing = [](const std::string& size) {
    return Answer("OK", "<Subaccounts><S><id>12h</id><CurrentStorageSize>" + size +
                            "</CurrentStorageSize><Name>n</Name><Description/>"
                            "<Expire>18446744073709551615</Expire><Blocked>false</Blocked>"
                            "<LastModifiedTime>86400</LastModifiedTime></S></Subaccounts>");
  };
  std::vector<Subaccount> list(1);
  ASSERT_FALSE(Answering(listing("3")).GetUserAccount(kLogin)->GetAllSubaccounts(list));
  ASSERT_EQ(list.size(), 2u);
  EXPECT_EQ(list[1].Id, 18u);
  EXPECT_EQ(list[1].Desc.Name, u"n");
  EXPECT_EQ(list[1].CurrentStorageSize, 3145728u);
  EXPECT_EQ(list[1].Expire - Common::DateTime::GetMaxSupportedDateTime(), 0);
  EXPECT_EQ(list[1].LastModifiedTime.GetSecondsSinceEpoch(), 86400);
  EXPECT_TRUE(list[1].Blocked) << "only a leading 0 is false";

  EXPECT_EQ(CodesOf(Answering(listing("1 2")).GetUserAccount(kLogin)->GetAllSubaccounts(list)),
            (Codes{kCannotGetSubaccounts, kCannotParseResponse, kInternalError}));
  EXPECT_EQ(list.size(), 2u);
}

TEST_F(AccountClient, AnEmptyListIsValidUnlessAnEntryWasDue) {
  const auto account = Answering(Answer("OK", "<Subaccounts/>")).GetUserAccount(kLogin);
  std::vector<Subaccount> list;
  Subaccount active;
  EXPECT_FALSE(account->GetAllSubaccounts(list));
  EXPECT_EQ(CodesOf(account->GetActiveSubaccount(u"m", active)),
            (Codes{kCannotGetActiveSubaccount, kNoSubaccountForMachine}));
  EXPECT_EQ(CodesOf(account->SetDesc(1, {})), (Codes{kCannotSetDescription, kCannotParseResponse}));
}

TEST_F(AccountClient, AQuotaIsExceededOnlyWhenTheServerSaysSo) {
  const std::string guid = "01234567-89AB-CDEF-0123-456789ABCDEF";
  const auto check = [&](const std::string& instances, int64_t status) {
    return CodesOf(Answering(Answer("OK", instances), status)
                       .CheckQuota(kLogin, {Common::Guid(), Core::ToGuid(guid)}, "kind"));
  };
  const std::string listed = "<Instances><I/><I><id/></I><I><id>" + guid + "</id></I></Instances>";
  EXPECT_EQ(check(listed, 200), Codes{kQuotaExceeded});
  EXPECT_EQ(check(listed, 500), Codes{});
  EXPECT_EQ(check("", 200), Codes{});
  EXPECT_EQ(check("<Instances><I><id>x</id></I></Instances>", 200),
            Codes{Core::kCannotConvertStringToGuid});
}

TEST(CertificatesFolder, IsTheProductsInTheBrandsFolder) {
  EXPECT_THAT(Common::ConvertToUtf8(Cfg::GetCertificatesDirPath()),
              testing::EndsWith("/Tarvion/Selvane/OnlineBackup"));
}

}  // namespace
}  // namespace Backup::Online
