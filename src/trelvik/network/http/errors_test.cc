#include "trelvik/network/http/errors.h"

#include <gmock/gmock.h>

#include "trelvik/network/testing/failures.h"

namespace Http {
namespace {

TEST(HttpErrors, AStatusErrorTellsWhereWhatAndWhy) {
  const TransportRequest request{.Path = "/rpc", .Query = {{"not", "shown"}}};
  TransportResult result{.Headers = {{"content-type", "text/html; a=b"}},
                         .Body = "details",
                         .Status = 418,
                         .Server = {"https://h", 8443}};

  const Common::Error teapot = CreateError(request, result);
  EXPECT_EQ(teapot.Code(), kOtherStatusAnswer);
  EXPECT_THAT(TestSupport::TextOf(teapot),
              testing::ContainsRegex("https://h:8443/rpc.*418.* 7 bytes of type text/html\\.$"));
  EXPECT_EQ(teapot.Head()->GetNumber("status"), 418u);

  result.Status = 502;
  result.Server.Port = ServerAddress::kUnknownPort;
  const Common::Error gateway = CreateError(request, result);
  EXPECT_EQ(gateway.Code(), kBadGatewayAnswer);
  EXPECT_EQ(gateway.Head()->GetAString("uri"), "https://h/rpc");
}

}  // namespace
}  // namespace Http
