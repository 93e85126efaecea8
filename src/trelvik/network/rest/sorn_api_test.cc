#include "trelvik/network/rest/sorn_api.h"

#include <gmock/gmock.h>

#include "trelvik/network/rest/check_code.h"
#include "trelvik/network/rest/errors.h"
#include "trelvik/network/rest/server.h"
#include "trelvik/network/testing/canned_transport.h"
#include "trelvik/network/testing/failures.h"

namespace Sorn {
namespace {

using TestSupport::Codes;
using TestSupport::CodesOf;
using TestSupport::CodesThrown;

SornApi Answering(const std::string& body, int64_t status = 200) {
  return SornApi(std::make_unique<TestSupport::CannedTransport>(status, body));
}

Common::Error Check(int64_t status, const std::string& body) {
  return TestSupport::Thrown([&] { CheckCode({.Body = body, .Status = status}, LINE_TAG); });
}

TEST(FixUri, MakesAUrlOfWhatWasTyped) {
  EXPECT_EQ(FixUri(" abc/\t"), "https://abc");
  EXPECT_EQ(FixUri("abc\\"), "https://abc");
  EXPECT_EQ(FixUri("http://abc//"), "http://abc/");
  EXPECT_EQ(FixUri(""), "https://");
}

TEST(CheckCode, EachRefusalHasItsCodeAndAText) {
  const struct {
    int64_t status;
    const char* body;
    Common::ErrorCode code;
    const char* text;
  } cases[] = {
      {400, "", kServiceFailure, "answered with HTTP status 400.$"},
      {403, "", kForbidden, "no right to back up, or it may not"},
      {404, "", kServiceFailure, "not found"},
      {423, "", kAccountDisabled, "disabled"},
      {429, "", kServiceFailure, "overloaded at the moment .*429.* Try again later"},
      {502, "", kServiceFailure, "overloaded at the moment .*502.* Try again later"},
      {503, "", kServiceFailure, "unavailable"},
      {401, "{}", kUnauthorized, "did not accept the login"},
      {401, R"({"error": {"code": 1037}})", kUnauthorized, "one-time code"},
      {401, R"({"error": {"code": "1037", "message": "m"}})", kUnauthorized, "1037: m"},
  };
  for (const auto& test : cases) {
    const Common::Error error = Check(test.status, test.body);
    ASSERT_EQ(CodesOf(error), Codes{test.code}) << test.status;
    EXPECT_EQ(error.Head()->GetNumber("StatusCode"), static_cast<uint64_t>(test.status));
    EXPECT_THAT(TestSupport::TextOf(error), testing::ContainsRegex(test.text));
  }
  EXPECT_FALSE(Check(399, ""));
  EXPECT_EQ(CodesOf(Check(401, "<html>")), Codes{kJsonParseError});
  EXPECT_THAT(TestSupport::TextOf(Check(401, "<html>")),
              testing::HasSubstr("Line 1, Column 1 Syntax error"));
  EXPECT_EQ(CodesOf(Check(401, "[]")), (Codes{kUnexpectedResponse, kJsonParseError}));
  EXPECT_EQ(Check(401, "[]").Head()->GetAString("Response"), "2 bytes of type unknown");
}

TEST(SornApi, OnlyTheNumber1037InA401AsksForACode) {
  constexpr char kAsks[] = R"({"error": {"code": 1037}} // a comment)";
  EXPECT_TRUE(Answering(kAsks, 401).IsTOTPEnabled());
  EXPECT_FALSE(Answering(kAsks, 403).IsTOTPEnabled());
  for (const char* body : {R"({"error": {"code": "1037"}})", R"({"error": {"code": -1}})",
                           R"({"error": {"code": []}})", R"({"error": 1037})", "[]"}) {
    EXPECT_FALSE(Answering(body, 401).IsTOTPEnabled()) << body;
  }
  EXPECT_EQ(CodesThrown([] { Answering("<html>", 401).IsTOTPEnabled(); }), Codes{kJsonParseError});
}

TEST(SornApi, TheRegionalServerIsNeverEmptyAndHttpsUnlessItSaysOtherwise) {
  const auto server = [](const std::string& url) {
    return Answering(R"({"server_url": )" + url + '}').GetRegionalServer("a");
  };
  EXPECT_EQ(server(R"("dc.example")"), "https://dc.example");
  EXPECT_EQ(server(R"("http://dc.example/")"), "http://dc.example/");
  EXPECT_EQ(CodesThrown([&] { server("null"); }), Codes{kUnexpectedResponse});
  EXPECT_EQ(CodesThrown([&] { server("{}"); }), Codes{kJsonParseError});
}

TEST(SornApi, AnAnswerOfTheWrongShapeIsAnErrorOfOurs) {
  for (const std::string& body :
       {std::string(), std::string("7"), std::string("{}"), std::string("[1]"),
        std::string(R"([{"port": "443"}])"), std::string(R"([{"port": -1}])"),
        std::string(R"([{"host": []}])"), std::string(100000, '['),
        "[]" + std::string(4 << 20, ' ')}) {
    EXPECT_EQ(CodesThrown([&] { Answering(body).GetHosts(); }), Codes{kJsonParseError})
        << body.substr(0, 20);
  }
  EXPECT_TRUE(Answering("null").GetHosts().empty());
  EXPECT_EQ(CodesThrown([] { Answering("[]").GetJWTTokenFromRegToken("t"); }),
            Codes{kJsonParseError});

  const auto verify = [](const char* body) {
    return CodesThrown([&] { Answering(body).SendTOTP("1", {}); });
  };
  EXPECT_EQ(verify("[]"), Codes{kJsonParseError});
  EXPECT_EQ(verify("{}"), Codes{kUnexpectedResponse});
  EXPECT_EQ(verify(R"({"valid": "true"})"), Codes{kUnexpectedResponse});
  EXPECT_EQ(verify(R"({"valid": false})"), Codes{kInvalidOneTimeCode});
}

TEST(SornApi, OnlyTheLowerCaseBearerIsRespelled) {
  const auto type = [](const std::string& name) {
    return Answering(R"({"token_type": ")" + name + "\"}").GetJWTTokenFromRegToken("t").TokenType;
  };
  EXPECT_EQ(type("bearer"), "Bearer");
  EXPECT_EQ(type("BEARER"), "BEARER");
}

}  // namespace
}  // namespace Sorn
