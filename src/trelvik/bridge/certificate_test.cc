#include "trelvik/bridge/certificate.h"

#include <gtest/gtest.h>

#include "tests/support/command.h"
#include "trelvik/bridge/testing/load_pem.h"
#include "trelvik/core/testing/error_codes.h"
#include "trelvik/file/file_error.h"
#include "trelvik/network/errors.h"

namespace OrvelStorage {
namespace {

struct Pems {
  std::string key;
  std::string certificate;
};

Pems Issue(const std::string& subject, const std::string& protection = "-nodes") {
  const std::string both =
      TestSupport::RunCommand(
          "openssl req -x509 -utf8 -newkey ec -pkeyopt ec_paramgen_curve:P-256 "
          "-keyout - 2>/dev/null " +
          protection + " -subj " + TestSupport::ShellQuote(subject))
          .output;
  const size_t seam = both.find("-----BEGIN CERTIFICATE");
  return {both.substr(0, seam), both.substr(seam)};
}

template <typename Action>
Common::ErrorCode CodeThrownBy(Action action) {
  try {
    action();
  } catch (const Common::Error& error) {
    return error.Code();
  }
  return {};
}

TEST(LoadCertificate, WantsACertificateWithItsOwnKeyInEitherOrder) {
  const Pems good = Issue("/CN=1#a");
  const Pems locked = Issue("/CN=1#a", "-passout pass:secret");
  const std::pair<std::string, Common::ErrorCode> cases[] = {
      {good.certificate + good.key, {}},
      {good.key + good.certificate, {}},
      {"", Network::kCannotLoadCertificate},
      {good.key, Network::kCannotLoadCertificate},
      {good.certificate, Network::kNoPrivateKey},
      {locked.certificate + good.key, Network::kNoPrivateKey},
      {locked.certificate + locked.key, Network::kNoPrivateKey},
  };
  for (const auto& c : cases)
    EXPECT_EQ(CodeThrownBy([&] { LoadPem(c.first); }), c.second) << c.first;
}

TEST(ExtractInfoFromCert, ReadsBrandUserAndEmail) {
  const Pems pems = Issue("/CN=9999#zoë#2::/emailAddress=z@example.com");
  const ClientInfo info = ExtractInfoFromCert(*LoadPem(pems.certificate + pems.key));
  EXPECT_EQ(info.Brand, 9999);
  EXPECT_EQ(info.User, "zoë#2");
  EXPECT_EQ(info.Email, "z@example.com");
}

TEST(ExtractInfoFromCert, RefusesOtherNames) {
  for (const char* subject : {"/O=none", "/CN=alice", "/CN=0#a", "/CN=10000#a", "/CN=1x#a",
                              "/CN=4294967297#a", "/CN=1#::"}) {
    const Pems pems = Issue(subject);
    const auto certificate = LoadPem(pems.certificate + pems.key);
    EXPECT_EQ(CodeThrownBy([&] { ExtractInfoFromCert(*certificate); }), kFileUnsupported)
        << subject;
  }
}

}  // namespace
}  // namespace OrvelStorage
