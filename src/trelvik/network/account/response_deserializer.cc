#include "trelvik/network/account/response_deserializer.h"

#include <limits>

#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/numbers.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/network/account/errors.h"
#include "trelvik/network/account/protocol.h"
#include "trelvik/network/xml_text.h"

namespace Backup::Online {
namespace {

using Element = xml_parser::tag;

Common::Error ParseFailure(Common::LineTag tag) {
  return {tag, kCannotParseResponse, TEXT_ERROR_OAL_FAILED_PARSE_RESPONSE};
}

// The server may put its document type anywhere, also where XML has no place for it.
std::string WithoutDocumentType(std::string_view text) {
  constexpr std::string_view kDocumentType = XmlFakeTag;
  std::string rest;
  for (const char byte : text) {
    rest += byte;
    if (rest.ends_with(kDocumentType)) rest.resize(rest.size() - kDocumentType.size());
  }
  return rest;
}

const Element& GetChild(const Element& parent, std::string_view name) {
  if (const Element* child = parent.findTag(name)) return *child;
  throw Common::Error(LINE_TAG, kInvalidXml,
                      Core::FormatString("Can't get \"{0}\" XML tag!", name));
}

const Common::String& ChildText(const Element& parent, std::string_view name) {
  return GetChild(parent, name).Text.front();
}

const Common::String& RequiredText(const Element& parent, std::string_view name) {
  const Common::String& text = ChildText(parent, name);
  if (text.empty()) throw ParseFailure(LINE_TAG);
  return text;
}

uint64_t RequiredNumber(const Element& parent, std::string_view name) {
  uint64_t number = 0;
  if (!TextToNumber(number, ChildText(parent, name))) throw ParseFailure(LINE_TAG);
  return number;
}

ResponseStatus ReadStatus(const Element& parent) {
  return {Network::TextOf(GetChild(parent, XmlStatusTag)),
          Network::TextOf(GetChild(parent, XmlDescriptionTag))};
}

ResponseStatus GetStatusForRoot(const Element& root) {
  const auto [status, description] = ReadStatus(root);
  if (status.empty() || description.empty()) {
    throw Common::Error(LINE_TAG, kInvalidXml, TEXT_ERROR_INVALID_XML_FORMAT);
  }
  return {status, ResponseStatus::AdjustDescription(status, description)};
}

Common::DateTime ConvertToTime(Common::StringView text) {
  constexpr uint64_t kNever = std::numeric_limits<uint64_t>::max();
  const uint64_t seconds = ConvertToNumber(text);
  if (seconds == kNever) return Common::DateTime::GetMaxSupportedDateTime();
  return {Common::DateTimeKind::Utc, static_cast<int64_t>(seconds)};
}

Subaccount ReadSubaccount(const Element& entry) {
  const Element* blocked = entry.findTag(XmlBlockedTag);
  return {.Id = ConvertToNumber(ChildText(entry, XmlSCIdTag)),
          .Desc = {ChildText(entry, XmlNameTag), ChildText(entry, XmlDescriptionTag)},
          .CurrentStorageSize = ConvertToNumber(ChildText(entry, XmlCurrentStorageSizeTag))
                                << kStorageUnitShift,
          .Expire = ConvertToTime(ChildText(entry, XmlExpireTag)),
          .LastModifiedTime = ConvertToTime(ChildText(entry, XmlLastModifiedTimeTag)),
          .Blocked = blocked != nullptr && IsTrue(blocked->Text.front())};
}

}  // namespace

void ResponseDeserializer::Parse(std::string_view text) {
  try {
    const std::unique_ptr<Element> root = Network::ParseXml(WithoutDocumentType(text), kInvalidXml);
    status_ = GetStatusForRoot(*root);
    if (HasResult(status_)) ParseData(GetChild(*root, XmlDataTag));
  } catch (const Common::Error& cause) {
    throw ParseFailure(LINE_TAG).SetCause(cause);
  }
}

void SubaccountDeserializer::ParseData(const Element& data) {
  for (const auto& entry : GetChild(data, XmlSubaccountsTag).Children) {
    subaccounts_.push_back(ReadSubaccount(*entry));
  }
}

void UpdateSubaccountDeserializer::ParseData(const Element& data) {
  for (const auto& entry : GetChild(data, XmlSubaccountsTag).Children) {
    statuses_.push_back({ConvertToNumber(ChildText(*entry, XmlSCIdTag)), ReadStatus(*entry)});
  }
}

void SimpleStringDeserializer::ParseData(const Element& data) {
  text_ = Network::TextOf(GetChild(data, result_tag_));
}

void GetRedirectVer2Deserializer::ParseData(const Element& data) {
  token_.Host = RequiredText(data, XmlHostTag);
  token_.Port = static_cast<uint32_t>(RequiredNumber(data, XmlPortTag));
  token_.Cipher = RequiredText(data, XmlCipherTag);
  token_.AccountId = RequiredNumber(data, XmlAccountIdTag);
  token_.BrandId = RequiredNumber(data, XmlBrandIdTag);
  token_.BackupsDenied = RequiredNumber(data, XmlBackupsAllowedTag) == 0;
}

void BadRequestDeserializer::ParseData(const Element& data) {
  reason_ = Common::ConvertToUtf8(RequiredText(data, XmlReasonTag));
}

void QuotaStringListDeserializer::ParseData(const Element& data) {
  const Element* list = data.findTag(XmlInstancesTag);
  if (list == nullptr) return;
  for (const auto& instance : list->Children) {
    if (const Element* id = instance->findTag(XmlSCIdTag)) {
      instances_.push_back(Network::TextOf(*id));
    }
  }
}

uint64_t ConvertToNumber(Common::StringView text) {
  uint64_t number = 0;
  if (text.empty() || TextToNumber(number, text)) return number;
  throw Common::Error(
      LINE_TAG, kInternalError,
      Core::FormatString(u"Internal error. Value '{0}' cannot be converted to a number.", text));
}

bool IsTrue(Common::StringView text) { return !text.empty() && text.front() != u'0'; }

}  // namespace Backup::Online
