#include "tests/network/service_test.h"
#include "tests/support/command.h"
#include "tests/support/temp_dir.h"
#include "trelvik/file/file_error.h"
#include "trelvik/file/memory_file.h"
#include "trelvik/network/registration/errors.h"
#include "trelvik/network/registration/registration_server.h"
#include "trelvik/network/registration/xml_rpc.h"

namespace TestSupport {
namespace {

using namespace OrvelStorage::RegServer;
using testing::HasSubstr;

constexpr char kCreate[] = "registration.CreateAccountCertificates";
constexpr char kAsk[] = "registration.GetDatacenterAddress";

std::unique_ptr<OrvelStorage::RegistrationServer> Connect(
    const Service& service, const std::string& ca_path,
    const Network::HttpProxySettings& proxy = {}) {
  const StandIn::Address address = service.AddressOf("registration");
  return OrvelStorage::ConnectToRegistrationServer(Common::Widen(address.Host), address.Port, proxy,
                                                   ca_path);
}

// The quicker of the two methods: it needs no key.
Common::Error Ask(const Service& service, const std::string& ca_path,
                  const Network::HttpProxySettings& proxy = {}) {
  return Thrown(
      [&] { Connect(service, ca_path, proxy)->GetDatacenterAddress(service.Account("cipher")); });
}

struct TwoFiles {
  Common::Error Fill(const Service& service, const Network::HttpProxySettings& proxy = {}) {
    return Thrown([&] {
      Connect(service, service.Authority(), proxy)
          ->CreateCertificates(service.Account("cipher"), {Files[0].get(), Files[1].get()});
    });
  }

  std::string Text(size_t index) const {
    const auto* text = static_cast<const char*>(Files[index]->GetData());
    return {text, text + Files[index]->Size()};
  }

  std::unique_ptr<Common::MemoryFile> Files[2] = {CreateMemoryFile(), CreateMemoryFile()};
};

TEST(Registration, ThroughTinyproxyEachFileGetsACertificateForTheOneNewKey) {
  const Service service(kTinyproxy);
  TwoFiles files;
  ASSERT_EQ(CodesOf(files.Fill(service, service.Proxy())), Codes{});
  EXPECT_NE(files.Text(0), files.Text(1));

  const TempDir dir;
  const auto openssl = [&](size_t index, const std::string& arguments) {
    WriteFile(dir / "file", files.Text(index));
    return RunCommand("openssl " + arguments + " < " + ShellQuote(dir / "file")).output;
  };
  const std::string public_key = openssl(0, "pkey -pubout");
  EXPECT_THAT(openssl(0, "pkey -noout -text"),
              testing::AllOf(HasSubstr("2048 bit"), HasSubstr("publicExponent: 65537")));
  for (const size_t index : {0, 1}) {
    EXPECT_THAT(files.Text(index), testing::StartsWith("-----BEGIN CERTIFICATE-----"));
    EXPECT_EQ(openssl(index, "verify -CAfile " + ShellQuote(service.Authority())), "stdin: OK\n");
    EXPECT_EQ(openssl(index, "x509 -noout -pubkey"), public_key);
    EXPECT_EQ(openssl(index, "pkey -pubout"), public_key);
  }
}

TEST(Registration, AnythingButTwoCertificatesIsRefusedWithoutARetry) {
  const Service service;
  int calls = 0;
  for (const std::string fault : {R"("certificates": 1)", R"("certificates": 3)",
                                  R"("certificate": "garbage")", R"("answer": {"result": "a"})"}) {
    service.SetFaults("[{" + fault + "}]");
    TwoFiles files;
    EXPECT_EQ(CodesOf(files.Fill(service)), Codes{kUnexpectedResponseFormat}) << fault;
    EXPECT_EQ(files.Text(0), "");
    EXPECT_EQ(service.Counter(kCreate), ++calls);
  }
}

TEST(Registration, AFileThatFailsGivesItsErrorAsTheCause) {
  const Service service;
  TwoFiles failed;
  failed.Files[1]->last_error = FileError(LINE_TAG, kFileAccessDenied);
  EXPECT_EQ(CodesOf(failed.Fill(service)), (Codes{kFileCreationFailed, kFileAccessDenied}));
  EXPECT_FALSE(failed.Files[1]->HasError());

  TwoFiles full;
  full.Files[0]->Seek(Common::MemoryFile::kMaxSize);
  EXPECT_EQ(full.Fill(service).Code(), kFileSavingFailed);
}

TEST(Registration, ACallGetsTenAttemptsEachOverANewConnection) {
  const Service service(R"({"faults": [{"code": 22}]})");
  EXPECT_EQ(CodesOf(Ask(service, service.Authority())),
            (Codes{kServerUnavailable, kCertificatesLimitExceeded}));
  EXPECT_EQ(service.Counter(kAsk), 10);
  EXPECT_EQ(service.Counter("registration.connections"), 10);

  service.SetFaults(R"([{"nth": 1, "times": 9, "do": "drop"}])");
  EXPECT_EQ(CodesOf(Ask(service, service.Authority())), Codes{});
  EXPECT_EQ(service.Counter(kAsk), 20);
}

TEST(Registration, TheLastFailureTellsWhatWentWrong) {
  const Service service;
  const std::pair<std::string, const char*> cases[] = {
      {R"("code": 83)", "does not know this account"},
      {R"("code": 5, "answer": {"faultString": "tr\u00e8s {0} mal"})", "tr\xC3\xA8s {0} mal"},
      {R"("status": 503)", "HTTP status 503"},
      {R"("status": 307, "headers": {"Location": "/"})", "HTTP status 307"},
      {R"("body": "<methodResponse")", "XML parsing error"},
      {R"("body": "<html/>")", "not an XML-RPC response"},
      {R"("body": "<methodResponse><params/></methodResponse>")", "no <param>"},
      {R"("body": "<methodResponse><fault><value/></fault></methodResponse>")", "no faultString"},
  };
  for (const auto& [fault, text] : cases) {
    service.SetFaults("[{" + fault + "}]");
    const Common::Error error = Ask(service, service.Authority());
    EXPECT_EQ(CodesOf(error), (Codes{kServerUnavailable, kCallFailed})) << fault;
    EXPECT_THAT(TextOf(error.Cause()), HasSubstr(text));
  }
}

TEST(Registration, AConnectionErrorNamesTheProxyButNotItsPassword) {
  const Service service(R"({"proxy": {"user": "carol", "password": "right"}})");
  Network::HttpProxySettings proxy = service.Proxy();
  proxy.Password = "wrong";
  const Common::Error cause = Ask(service, service.Authority(), proxy).Cause();
  ASSERT_EQ(CodesOf(cause), Codes{kCallFailed});
  EXPECT_EQ(cause.Head()->GetFieldList(), "address,port,proxyAddress,proxyPort,$module");
  EXPECT_THAT(TextOf(cause), HasSubstr("407"));
}

TEST(Registration, AnAddressBeyondAsciiIsTakenAsUtf8) {
  const Service service;
  // With the blank it is no host name, so that no resolver is asked.
  const auto server =
      OrvelStorage::ConnectToRegistrationServer(u"\u0131 x", 1, {}, service.Authority());
  const Common::Error cause = Thrown([&] { server->GetDatacenterAddress(""); }).Cause();
  ASSERT_EQ(CodesOf(cause), Codes{kCallFailed});
  EXPECT_EQ(cause.Head()->GetAString("address"), "\xC4\xB1 x");
}

TEST(Registration, TheNextClientTakesOverTheConnectionButNeverOneOfOtherTrust) {
  const Service service;
  setenv("https_proxy", "http://127.0.0.1:9", 1);
  service.SetFaults(R"([{"answer": {"result": "dc.\u00e9"}}])");
  EXPECT_EQ(Connect(service, service.Authority())->GetDatacenterAddress(service.Account("cipher")),
            u"dc.\u00E9");
  EXPECT_FALSE(Ask(service, service.Authority()));
  EXPECT_EQ(service.Counter("registration.connections"), 1);
  EXPECT_TRUE(Ask(service, service.StrangerAuthority()));
}

TEST(Registration, TheServerIsAlwaysVerified) {
  const Service service;
  const Codes untrusted = {kServerUnavailable, kCallFailed};
  EXPECT_THAT(CodesOf(Ask(service, "/nonexistent")),
              testing::ElementsAre(kServerUnavailable, XmlRpc::kSystemError, testing::_));
  TrustSystemWide(service.StrangerAuthority());
  EXPECT_EQ(CodesOf(Ask(service, "")), untrusted);
  EXPECT_EQ(service.Counter(kAsk), 0);
  TrustSystemWide(service.Authority());
  EXPECT_EQ(CodesOf(Ask(service, "")), Codes{});

  service.Tell("configure", R"({"certificates": {"registration": "wrong_name"}})");
  EXPECT_EQ(CodesOf(Ask(service, service.Authority())), untrusted);
}

}  // namespace
}  // namespace TestSupport
