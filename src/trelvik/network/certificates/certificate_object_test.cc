#include "trelvik/network/certificates/certificate_object.h"

#include <gmock/gmock.h>
#include <openssl/pem.h>

#include "tests/support/command.h"
#include "tests/support/temp_dir.h"
#include "trelvik/file/memory_file.h"
#include "trelvik/network/certificates/certificate_object_impl.h"
#include "trelvik/network/certificates/certificate_time.h"
#include "trelvik/network/certificates/file_bio.h"
#include "trelvik/network/certificates/hex.h"
#include "trelvik/network/errors.h"
#include "trelvik/network/testing/failures.h"

namespace Network {
namespace {

using testing::ElementsAre;
using TestSupport::Codes;
using TestSupport::CodesThrown;
using Bytes = std::vector<uint8_t>;

// The certificate and all that is known about it come from the openssl command.
class Certificate : public testing::Test {
 protected:
  Certificate() {
    OpenSsl(
        "req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout key.pem -out cert.pem"
        " -days 10 -subj '/O=Org/CN=1#alice' -addext nsComment=hello"
        " -addext subjectAltName=DNS:a.example,IP:127.0.0.1,DNS:b.example");
    der_ = ToBytes(OpenSsl("x509 -in cert.pem -outform DER"));
    key_ = KeyData::CreateFromRawData(ToBytes(OpenSsl("ec -in key.pem -outform DER")),
                                      KeyData::KeyType::Ec);
  }

  static Bytes ToBytes(std::string_view text) { return {text.begin(), text.end()}; }

  std::string OpenSsl(const std::string& arguments) const {
    const auto result = TestSupport::RunCommand("cd " + TestSupport::ShellQuote(dir_.Path()) +
                                                " && openssl " + arguments + " 2>/dev/null");
    EXPECT_EQ(result.status, 0) << arguments;
    return result.output;
  }

  std::string File(const char* name) const { return TestSupport::ReadFile(dir_ / name); }

  TestSupport::TempDir dir_;
  Bytes der_;
  std::unique_ptr<KeyData> key_;
};

TEST_F(Certificate, TellsWhatTheCertificateSays) {
  const auto object = CreateCertificateObject(der_, *key_);
  EXPECT_EQ(object->Name(), u"/O=Org/CN=1#alice");
  EXPECT_EQ(object->GetSubject(), object->Name());
  EXPECT_EQ(object->GetIssuer(), object->Name());
  EXPECT_TRUE(object->IsSelfSigned());
  EXPECT_TRUE(object->IsTrusted());
  EXPECT_FALSE(object->IsExpired());
  EXPECT_THAT(object->GetSubjectDnsAltNames(), ElementsAre(u"a.example", u"b.example"));
  EXPECT_THAT(object->GetExtensions(), testing::Contains(ExtensionEntry{"nsComment", "hello"}));
  EXPECT_EQ(object->GetHash(),
            ToBytes(OpenSsl("x509 -in cert.pem -outform DER | openssl sha1 -binary")));

  const ValidityPeriod period = object->GetValidityPeriod();
  EXPECT_EQ(std::to_string(period.NotAfter / 1000) + '\n',
            OpenSsl("x509 -in cert.pem -noout -enddate | cut -d= -f2 | date -f - +%s"));
  EXPECT_LT(period.NotBefore, period.NotAfter);
  EXPECT_EQ(CodesThrown([&] { object->Path(); }), Codes{kNoCertificateLocation});
}

TEST_F(Certificate, ACloneGivesCertificateAndKeyBackButHasNoChain) {
  Bytes with_garbage = der_;
  with_garbage.push_back(7);
  auto object = CreateCertificateObject(with_garbage, *key_);
  object->AddExtraChainCertificate(der_);
  const auto chain = object->GetChainOfTrust();
  const auto clone = object->Clone();
  object.reset();

  EXPECT_EQ(clone->GetCertificate(FileType::Der), der_);
  EXPECT_EQ(clone->GetCertificate(FileType::Pem), ToBytes(File("cert.pem") + File("key.pem")));
  EXPECT_EQ(clone->GetPrivateKey()->Serialize(), key_->Serialize());
  EXPECT_TRUE(clone->GetChainOfTrust().empty());

  ASSERT_EQ(chain.size(), 1u);
  EXPECT_EQ(chain[0]->GetCertificate(FileType::Pem), ToBytes(File("cert.pem")));
  EXPECT_EQ(CodesThrown([&] { chain[0]->GetPrivateKey(); }), Codes{kNoPrivateKey});
}

TEST_F(Certificate, KeepsItsLocationAndWhatVerificationFound) {
  const CertificateObjectImpl object(DecodeCertificate(der_), nullptr, u"a/b.crt",
                                     X509_V_ERR_CERT_HAS_EXPIRED);
  EXPECT_EQ(object.Path(), u"file:///a/b.crt#" + Common::Widen(ByteToStr(object.GetHash())));
  EXPECT_TRUE(object.IsExpired());
  EXPECT_FALSE(object.IsTrusted());
}

TEST_F(Certificate, ANameWithAZeroByteDiscreditsAllNames) {
  const std::string_view name = "b.example";
  *std::search(der_.begin(), der_.end(), name.begin(), name.end()) = 0;
  EXPECT_TRUE(CreateCertificateObject(der_, *key_)->GetSubjectDnsAltNames().empty());
}

TEST_F(Certificate, WhatCannotBeDecodedIsAnError) {
  const Bytes garbage = {1, 2, 3};
  const auto create = [](const Bytes& der, std::span<const uint8_t> key, uint32_t type) {
    const auto data = KeyData::CreateFromRawData(key, KeyData::KeyType{type});
    return CodesThrown([&] { CreateCertificateObject(der, *data); });
  };
  EXPECT_EQ(create({}, key_->GetData(), 6), Codes{kSslError});
  EXPECT_EQ(create(garbage, key_->GetData(), 6), Codes{kSslError});
  EXPECT_EQ(create(der_, garbage, 6), Codes{kSslError});
  EXPECT_EQ(create(der_, key_->GetData(), 7), Codes{kUnknownKeyType});
}

TEST_F(Certificate, PemReadersWorkOnFileObjects) {
  std::string text = File("cert.pem") + File("key.pem");
  text.pop_back();  // A last line may lack its line feed.
  const auto file = CreateMemoryFile();
  file->Write(text.data(), text.size());
  file->Rewind();
  const BioPtr bio = File2Bio(*file);

  const X509Ptr certificate(PEM_read_bio_X509(bio.get(), nullptr, nullptr, nullptr));
  ASSERT_NE(certificate, nullptr);
  EXPECT_EQ(file->SeekRel(0), std::ssize(File("cert.pem")));

  file->Rewind();
  const KeyPtr key(PEM_read_bio_PrivateKey(bio.get(), nullptr, nullptr, nullptr));
  ASSERT_NE(key, nullptr);
  EXPECT_EQ(X509_check_private_key(certificate.get(), key.get()), 1);

  file->Truncate(std::ssize(File("cert.pem")));
  file->Rewind();
  EXPECT_EQ(PEM_read_bio_PrivateKey(bio.get(), nullptr, nullptr, nullptr), nullptr);
}

TEST(KeyData, TheStoredFormIsTheTypeAndTheBytes) {
  const auto key = KeyData::CreateFromRawData(Bytes{0x00, 0xAB, 0x0F}, KeyData::KeyType::Rsa);
  EXPECT_EQ(ByteToStr(key->Serialize()), "0100000000AB0F");
  EXPECT_EQ(KeyData::CreateFromRawData({}, KeyData::KeyType::Rsa), nullptr);
  EXPECT_EQ(EVP2KeyType(KeyType2EVP(KeyData::KeyType::RsaAlternative)), KeyData::KeyType::Rsa);
  EXPECT_EQ(CodesThrown([] { EVP2KeyType(EVP_PKEY_ED25519); }), Codes{kUnknownKeyType});
}

TEST(CertificateTime, BothKindsAreUtc) {
  const auto seconds = [](int type, std::string_view text) {
    const std::unique_ptr<ASN1_TIME, decltype(&ASN1_STRING_free)> time(ASN1_STRING_type_new(type),
                                                                       ASN1_STRING_free);
    ASN1_STRING_set(time.get(), text.data(), static_cast<int>(text.size()));
    return ConvertTime(*time) / 1000;
  };
  EXPECT_EQ(seconds(V_ASN1_UTCTIME, "491231235959Z"), 2524607999);
  EXPECT_EQ(seconds(V_ASN1_UTCTIME, "5001010000Z"), -631152000);
  EXPECT_EQ(seconds(V_ASN1_GENERALIZEDTIME, "99991231235959Z"), 253402300799);
  for (const char* malformed : {"20200101000", "202013010000Z", "2020010x0000Z"}) {
    EXPECT_EQ(CodesThrown([&] { seconds(V_ASN1_GENERALIZEDTIME, malformed); }),
              Codes{kGeneralFailure});
  }
  EXPECT_EQ(CodesThrown([&] { seconds(V_ASN1_IA5STRING, "200101000000Z"); }),
            Codes{kGeneralFailure});
}

}  // namespace
}  // namespace Network
