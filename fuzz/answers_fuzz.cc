// What the service's servers and the SMB helper can answer. Whatever it is, a reader gives a result
// or throws one of our errors.

#include <cstdint>
#include <memory>
#include <string>

#include "trelvik/network/account/response_deserializer.h"
#include "trelvik/network/http/header_line.h"
#include "trelvik/network/registration/xml_rpc.h"
#include "trelvik/network/rest/sorn_api.h"
#include "trelvik/network/smb/answers.h"
#include "trelvik/network/testing/canned_transport.h"
#include "trelvik/network/testing/failures.h"

namespace {

using TestSupport::Thrown;

void AskRestApi(int64_t status, const std::string& body) {
  Sorn::SornApi api(std::make_unique<TestSupport::CannedTransport>(status, body));
  Thrown([&] { api.GetRegionalServer("login"); });
  Thrown([&] { api.GetJWTTokenFromRegToken("token"); });
  Thrown([&] { api.IsTOTPEnabled(); });
  Thrown([&] { api.SendTOTP("code", {}); });
  Thrown([&] { api.GetHosts(); });
}

template <class Deserializer>
void ReadAccountAnswer(const std::string& document, Deserializer deserializer) {
  Thrown([&] { deserializer.Parse(document); });
  deserializer.GetStatus(LINE_TAG);
}

void ReadAccountAnswers(const std::string& document) {
  using namespace Backup::Online;
  ReadAccountAnswer(document, SubaccountDeserializer());
  ReadAccountAnswer(document, UpdateSubaccountDeserializer());
  ReadAccountAnswer(document, SimpleStringDeserializer("Token"));
  ReadAccountAnswer(document, GetRedirectVer2Deserializer());
  ReadAccountAnswer(document, BadRequestDeserializer());
  ReadAccountAnswer(document, QuotaStringListDeserializer());
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string bytes(data, data + size);
  for (const int64_t status : {200, 401}) AskRestApi(status, bytes);

  ReadAccountAnswers(bytes);
  Thrown([&] { XmlRpc::ParseResponse(bytes); });
  // The frames let short inputs reach what they hold.
  for (const std::string status : {"OK", "BadRequest"}) {
    ReadAccountAnswers("<R><Status>" + status + "</Status><Description>d</Description><Data>" +
                       bytes + "</Data></R>");
  }
  Thrown([&] {
    XmlRpc::ParseResponse("<methodResponse><params><param><value>" + bytes +
                          "</value></param></params></methodResponse>");
  });

  Http::HeaderMap headers;
  Http::StoreHeaderLine(bytes, headers);
  LinuxEx::ParseAddressLine(bytes);
  LinuxEx::ParseHostLine(bytes);
  LinuxEx::ParseShareLine(bytes);
  return 0;
}
