#include "trelvik/network/registration/api.h"

#include <openssl/err.h>

#include "trelvik/core/text/base64.h"
#include "trelvik/network/registration/key_pair.h"
#include "trelvik/network/registration/utils.h"

namespace OrvelStorage::RegServer {
namespace {

constexpr char kCreateAccountCertificates[] = "CreateAccountCertificates";
constexpr int kKeyBits = 2048;

// Null when the item is no certificate.
Network::X509Ptr ReadCertificate(const XmlRpc::Value& item) {
  if (item.Kind != XmlRpc::Value::Type::Base64) return nullptr;
  const auto der = Base64::Decode(item.Text);
  if (!der) return nullptr;
  Network::X509Ptr certificate = Network::DecodeCertificate(*der);
  // What OpenSSL has queued would be taken for the reason of some later failure.
  ERR_clear_error();
  return certificate;
}

}  // namespace

Common::String Api::GetDatacenterAddress(const std::string& text) {
  const XmlRpc::Value result = rpc_->Execute({"GetDatacenterAddress", {text}});
  if (result.Kind != XmlRpc::Value::Type::String) {
    throw Common::Error(LINE_TAG, XmlRpc::kNotConforming, "The XML-RPC result is not a string.");
  }
  return Utils::DecodeUtf8(result.Text);
}

void Api::CreateCertificates(const std::string& user_token, const std::vector<rio_file*>& files) {
  const Network::KeyPtr key = GenerateRSAKeyPair(kKeyBits);
  const std::string request = Base64::Encode(CreateCertificateSigningRequest(*key));
  const XmlRpc::Value result = rpc_->Execute({kCreateAccountCertificates, {user_token, request}});

  if (result.Kind != XmlRpc::Value::Type::Array || result.Items.size() != files.size()) {
    throw Utils::CreateUnexpectedResponseFormat(LINE_TAG, kCreateAccountCertificates);
  }
  for (size_t i = 0; i < files.size(); ++i) {
    const Network::X509Ptr certificate = ReadCertificate(result.Items[i]);
    if (!certificate) {
      throw Utils::CreateUnexpectedResponseFormat(LINE_TAG, kCreateAccountCertificates);
    }
    WriteBothToFile(*certificate, *key, *files[i]);
  }
}

}  // namespace OrvelStorage::RegServer
