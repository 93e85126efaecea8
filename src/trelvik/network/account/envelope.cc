#include "trelvik/network/account/envelope.h"

#include <openssl/evp.h>
#include <openssl/md5.h>

#include "trelvik/core/host/environment.h"
#include "trelvik/core/secret.h"
#include "trelvik/core/text/ascii.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/network/account/protocol.h"
#include "trelvik/network/certificates/hex.h"
#include "trelvik/network/certificates/ssl_errors.h"
#include "trelvik/network/xml_text.h"

namespace Backup::Online {
namespace {

constexpr char XmlRequestHeader[] =
    "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
    "<!DOCTYPE RequestRPC>\n"
    "<RequestRPC version=\"2.0\">\n";
constexpr char XmlRequestFooter[] = "</RequestRPC>\n";
constexpr char SingFieldsDelimiter = '#';

std::string OnlineBackupSignKey() {
  const Common::String chosen = Common::GetEnvVariable(u"TARVION_ACCOUNT_KEY");
  return chosen.empty() ? "signkey09" : Common::ConvertToUtf8(chosen);
}

// In lower-case hexadecimal. Wipes the text: each one that is hashed here is a secret.
std::string GetMD5Hash(std::string text) {
  const Common::WipeOnExit wipe(text);
  uint8_t digest[MD5_DIGEST_LENGTH];
  if (EVP_Digest(text.data(), text.size(), digest, nullptr, EVP_md5(), nullptr) != 1) {
    throw Network::SslFailure("Failed to compute an MD5 digest!");
  }
  return Common::ToLowerAscii(Network::ByteToStr(digest));
}

std::string PasswordForm(Common::StringView password) {
  constexpr size_t kMarkLength = 2;
  const bool is_hashed = password.size() > kMarkLength && password[0] == password[1] &&
                         (password[0] == u'\3' || password[0] == u'\0');
  if (is_hashed) return Common::ConvertToUtf8(password.substr(kMarkLength));
  return GetMD5Hash(Common::ConvertToUtf8(password));
}

}  // namespace

XmlTagValuePair::XmlTagValuePair(std::string tag, std::string value)
    : tag_(std::move(tag)), value_(std::move(value)) {}

XmlTagValuePair::XmlTagValuePair(std::string tag, const RequestDataSet& children)
    : tag_(std::move(tag)), children_(children.begin(), children.end()), is_set_(true) {}

bool XmlTagValuePair::operator<(const XmlTagValuePair& other) const {
  return Common::ToLowerAscii(tag_) < Common::ToLowerAscii(other.tag_);
}

std::string XmlTagValuePair::GetDeserializedString() const {
  std::string content = Network::XmlEscape(value_);
  for (const XmlTagValuePair& child : children_) content += child.GetDeserializedString();
  return '<' + tag_ + '>' + content + "</" + tag_ + ">\n";
}

std::string XmlTagValuePair::GetSignatureString() const {
  if (!is_set_) return SingFieldsDelimiter + value_;
  std::string values;
  for (const XmlTagValuePair& child : children_) values += child.GetSignatureString();
  return values;
}

std::string PrepareRpcRequest(const std::string& action, const RequestDataSet& data) {
  const XmlTagValuePair action_element(XmlActionTag, action);
  const XmlTagValuePair data_element(XmlDataTag, data);
  const XmlTagValuePair sign_element(
      XmlSignTag, GetMD5Hash(OnlineBackupSignKey() + action_element.GetSignatureString() +
                             data_element.GetSignatureString()));
  return XmlRequestHeader + action_element.GetDeserializedString() +
         sign_element.GetDeserializedString() + data_element.GetDeserializedString() +
         XmlRequestFooter;
}

RequestDataSet GetCommonRequestData(const Common::Credentials& credentials) {
  const std::string user = Common::ConvertToUtf8(credentials.UserName);
  return {{XmlBrandIdTag, BrandId},
          {XmlClientTag, ClientName},
          {XmlEmailAddressTag, user},
          {XmlAccountTag, user},
          {XmlPasswordTag, PasswordForm(credentials.Password)}};
}

}  // namespace Backup::Online
