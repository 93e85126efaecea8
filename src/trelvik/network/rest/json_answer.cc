#include "trelvik/network/rest/json_answer.h"

#include <json/reader.h>

#include <sstream>

#include "trelvik/core/text/format_string.h"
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
  // The reader spreads it over several lines.
  std::istringstream words{std::string(reason)};
  std::string in_one_line;
  for (std::string word; words >> word;) in_one_line += (in_one_line.empty() ? "" : " ") + word;
  return {tag, kJsonParseError, Core::FormatString(TEXT_SORN_API_ERROR_JSON_PARSE, in_one_line)};
}

Common::Error UnexpectedResponseError(Common::LineTag tag, Common::ErrorCode code,
                                      const Http::TransportResult& answer) {
  const TextFromMessageFile text = code == kInvalidOneTimeCode
                                       ? TEXT_SORN_API_ERROR_INVALID_2FA_CODE
                                       : TEXT_SORN_API_ERROR_UNEXPECTED_RESPONSE;
  return {tag, code, text, {{"Response", Http::DescribeBody(answer)}}};
}

}  // namespace Sorn
