#include "trelvik/network/account/envelope.h"

#include <gmock/gmock.h>

#include <cstdlib>

#include "tests/support/command.h"

namespace Backup::Online {
namespace {

using testing::HasSubstr;

TEST(Envelope, ARedirectRequestByteForByte) {
  unsetenv("TARVION_ACCOUNT_KEY");
  RequestDataSet data = GetCommonRequestData({u"alice@example.com", u"secret"});
  data.emplace("Version", "2");
  data.emplace("Subaccount", "0");
  EXPECT_EQ(PrepareRpcRequest("GetRedirect", data), R"(<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE RequestRPC>
<RequestRPC version="2.0">
<Action>GetRedirect</Action>
<Sign>cd970879550dcfb6451aa206e77f55de</Sign>
<Data><Account>alice@example.com</Account>
<BrandId>1</BrandId>
<Client>KWD11 Agent</Client>
<EmailAddress>alice@example.com</EmailAddress>
<Password>5ebe2294ecd0e0f08eab7690d2a6ee69</Password>
<Subaccount>0</Subaccount>
<Version>2</Version>
</Data>
</RequestRPC>
)");
}

TEST(Envelope, NestedValuesAreOrderedWithoutCaseEscapedAndSignedAsTheyAre) {
  setenv("TARVION_ACCOUNT_KEY", "other", 1);
  const RequestDataSet inner{{"b", "<&>"}, {"A", "1"}, {"B", "comes too late"}, {"C", ""}};
  const std::string request = PrepareRpcRequest("Act", {XmlTagValuePair("Outer", inner)});
  unsetenv("TARVION_ACCOUNT_KEY");

  EXPECT_THAT(request,
              HasSubstr("<Data><Outer><A>1</A>\n<b>&lt;&amp;&gt;</b>\n<C></C>\n</Outer>\n</Data>"));
  const std::string digest = TestSupport::RunCommand("printf 'other#Act#1#<&>#' | md5sum").output;
  EXPECT_THAT(request, HasSubstr("<Sign>" + digest.substr(0, 32) + "</Sign>"));
}

TEST(Envelope, AMarkedPasswordIsADigestAlready) {
  const auto sent = [](std::u16string_view password) {
    return GetCommonRequestData({u"a", password}).rbegin()->GetSignatureString();
  };
  EXPECT_EQ(sent(u"\3\3xyz"), "#xyz");
  EXPECT_EQ(sent({u"\0\0xyz", 5}), "#xyz");
  EXPECT_EQ(sent(u""), "#d41d8cd98f00b204e9800998ecf8427e");
  EXPECT_THAT(sent(u"\3\3"), testing::SizeIs(33));
}

}  // namespace
}  // namespace Backup::Online
