#include "trelvik/network/registration/utils.h"

#include "trelvik/core/markup/format_message.h"
#include "trelvik/core/text/numbers.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/network/registration/errors.h"
#include "trelvik/network/sockets/host_text.h"

namespace OrvelStorage::RegServer::Utils {
namespace {

struct KnownFault {
  uint64_t FaultCode;
  Common::ErrorCode Code;
  TextFromMessageFile Text;
};

constexpr KnownFault kKnownFaults[] = {
    {22, kCertificatesLimitExceeded, TEXT_ERROR_ORVELSTORAGE_CERTIFICATES_LIMIT_EXCEEDED},
    {80, kCallFailed, TEXT_ERROR_ORVELSTORAGE_DATABASE_QUERY_FAILED},
    {81, kCallFailed, TEXT_ERROR_ORVELSTORAGE_DATABASE_CONNECT_FAILED},
    {82, kCallFailed, TEXT_ERROR_ORVELSTORAGE_ERROR_IN_DATABASE},
    {83, kCallFailed, TEXT_ERROR_ORVELSTORAGE_USER_ID_NOT_FOUND_IN_DATABASE},
};

const KnownFault* FindKnownFault(const XmlRpc::Value& fault) {
  const XmlRpc::Value* member = fault.FindMember("faultCode", XmlRpc::Value::Type::Integer);
  uint64_t code = 0;
  if (member == nullptr || !TextToNumber(code, member->Text)) return nullptr;
  for (const KnownFault& known : kKnownFaults) {
    if (known.FaultCode == code) return &known;
  }
  return nullptr;
}

Common::String Fill(TextFromMessageFile pattern, std::string_view argument) {
  Fdisk::FormatMessage message(GetTextFromMessageFile(pattern));
  return (message << Common::ConvertFromUtf8(argument)).Text();
}

}  // namespace

Common::String DecodeUtf8(std::string_view text) {
  Common::String decoded;
  if (!Common::ConvertFromUtf8(decoded, text)) {
    throw Common::Error(LINE_TAG, kCannotConvertFromUtf8,
                        TEXT_ERROR_ORVELSTORAGE_FAILED_TO_CONVERT_FROM_UTF8);
  }
  return decoded;
}

Common::Error CreateUnexpectedResponseFormat(Common::LineTag tag, std::string_view method) {
  return {tag, kUnexpectedResponseFormat,
          Fill(TEXT_ERROR_ORVELSTORAGE_UNEXPECTED_RESPONSE_FORMAT, method)};
}

Common::Error FormatServerError(Common::LineTag tag, std::string_view fault_string) {
  return {tag, kCallFailed, Fill(TEXT_ERROR_ORVELSTORAGE_REGSRV_CALL_FAILED, fault_string)};
}

Common::Error CheckServerResponse(const XmlRpc::Value& fault) {
  if (const KnownFault* known = FindKnownFault(fault)) return {LINE_TAG, known->Code, known->Text};
  if (const XmlRpc::Value* text = fault.FindMember("faultString", XmlRpc::Value::Type::String)) {
    return FormatServerError(LINE_TAG, text->Text);
  }
  throw Common::Error(LINE_TAG, XmlRpc::kNotConforming, "The XML-RPC fault has no faultString.");
}

std::string MakeConnectionKey(const Endpoint& endpoint) {
  // No host, path or login holds a zero byte.
  constexpr char kSeparator = '\0';
  const Network::HttpProxySettings& proxy = endpoint.Proxy;
  const std::string route = Network::JoinHostAndPort(endpoint.Address, endpoint.Port) + kSeparator +
                            endpoint.CaPath + kSeparator +
                            Network::JoinHostAndPort(proxy.Host, proxy.Port) + kSeparator +
                            proxy.User + kSeparator;
  std::string key;
  key.reserve(route.size() + proxy.Password.size());
  key += route;
  key += proxy.Password;
  return key;
}

}  // namespace OrvelStorage::RegServer::Utils
