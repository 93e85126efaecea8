#include "trelvik/bridge/certificate.h"

#include <gtest/gtest.h>

#include "tests/support/command.h"
#include "trelvik/bridge/testing/load_pem.h"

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
uint32_t CodeThrownBy(Action action) {
  try {
    action();
  } catch (const Common::Error& error) {
    return error.Code().Value();
  }
  return 0;
}

TEST(LoadCertificate, WantsACertificateWithItsOwnKeyInEitherOrder) {
  const Pems good = Issue("/CN=1#a");
  const Pems locked = Issue("/CN=1#a", "-passout pass:secret");
  const std::pair<std::string, uint32_t> cases[] = {
      {good.certificate + good.key, 0},
      {good.key + good.certificate, 0},
      {"", 0x303EB},
      {good.key, 0x303EB},
      {good.certificate, 0x303F0},
      {locked.certificate + good.key, 0x303F0},
      {locked.certificate + locked.key, 0x303F0},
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
    EXPECT_EQ(CodeThrownBy([&] { ExtractInfoFromCert(*certificate); }), 0x4000E) << subject;
  }
}

}  // namespace
}  // namespace OrvelStorage
