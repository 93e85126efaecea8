#include "trelvik/network/registration/xml_rpc.h"

#include <gtest/gtest.h>

#include "trelvik/network/registration/errors.h"
#include "trelvik/network/registration/utils.h"
#include "trelvik/network/testing/failures.h"

namespace XmlRpc {
namespace {

namespace Utils = OrvelStorage::RegServer::Utils;

TEST(XmlRpc, ParametersGoAsTheyAreButCannotBreakOutOfTheirElement) {
  EXPECT_EQ(
      FormatCall({"M", {"YQ==", "</base64>"}}),
      R"(<?xml version="1.0" encoding="UTF-8"?><methodCall><methodName>M</methodName><params>)"
      "<param><value><base64>YQ==</base64></value></param>"
      "<param><value><base64>&lt;/base64&gt;</base64></value></param></params></methodCall>");
}

TEST(XmlRpc, ATextThatIsNotUtf8SpoilsOnlyItself) {
  const MethodResponse response = ParseResponse(
      "<methodResponse><fault><value><struct>"
      "<member><name>faultString</name><value>tr\xE8s \x85</value></member>"
      "<member><name>faultCode</name><value> <i4>22</i4> </value></member>"
      "</struct></value></fault></methodResponse>");
  ASSERT_TRUE(response.IsFault);
  EXPECT_EQ(Utils::CheckServerResponse(response.Result).Code(),
            OrvelStorage::RegServer::kCertificatesLimitExceeded);

  const std::string& text = response.Result.Items.at(0).Text;
  EXPECT_EQ(text, "tr\xE8s \x85");
  EXPECT_EQ(TestSupport::CodesThrown([&] { Utils::DecodeUtf8(text); }),
            TestSupport::Codes{OrvelStorage::RegServer::kCannotConvertFromUtf8});
}

}  // namespace
}  // namespace XmlRpc
