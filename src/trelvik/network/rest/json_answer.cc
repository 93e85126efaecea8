#include "trelvik/network/rest/json_answer.h"

#include <json/reader.h>

#include "trelvik/core/texts.h"
#include "trelvik/network/document_size.h"
#include "trelvik/network/http/errors.h"
#include "trelvik/network/rest/errors.h"

namespace Sorn {

Json::Value ParseJson(std::string_view body) {
  if (body.size() > Network::kMaxDocumentSize) {
    throw JsonParseError(LINE_TAG, "The document is too long.");
  }
  Json::Reader reader;
  Json::Value document;
  try {
    if (reader.parse(body.data(), body.data() + body.size(), document, false)) return document;
  } catch (const Json::Exception& too_deep) {
    throw JsonParseError(LINE_TAG, too_deep.what());
  }
  throw JsonParseError(LINE_TAG, reader.getFormattedErrorMessages());
}

Common::Error JsonParseError(Common::LineTag tag, std::string_view reason) {
  return {tag, kJsonParseError, TEXT_SORN_API_ERROR_JSON_PARSE, {{"Reason", reason}}};
}

Common::Error UnexpectedResponseError(Common::LineTag tag, Common::ErrorCode code,
                                      const Http::TransportResult& answer) {
  const TextFromMessageFile text = code == kInvalidOneTimeCode
                                       ? TEXT_SORN_API_ERROR_INVALID_2FA_CODE
                                       : TEXT_SORN_API_ERROR_UNEXPECTED_RESPONSE;
  return {tag, code, text, {{"Response", Http::DescribeBody(answer)}}};
}

}  // namespace Sorn
