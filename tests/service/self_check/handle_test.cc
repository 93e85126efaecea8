#include <gmock/gmock.h>
#include <gtest/gtest-spi.h>

#include <filesystem>

#include "tests/support/command.h"
#include "tests/support/stand_in.h"
#include "tests/support/temp_dir.h"

namespace TestSupport {
namespace {

std::string StatusOf(const StandIn& service, const std::string& url) {
  const std::string options = "-s --noproxy '*' -o /dev/null -w '%{http_code}' --cacert ";
  return RunCommand("curl " + options + ShellQuote(service.Authority()) + " " + ShellQuote(url))
      .output;
}

TEST(StandIn, TakesFaultsTellsWhatItSawAndLeavesNothing) {
  std::string folder;
  {
    const StandIn service(R"({"accounts": {"alice": {"files": {"1/a": "it's text"}}}})");
    folder = service.Description()["folder"].asString();
    service.AddFault(R"({"request": "web", "nth": 2, "status": 503})");
    for (const char* status : {"200", "503", "200"}) {
      EXPECT_EQ(StatusOf(service, service.AddressOf("rest").Url), status);
    }
    EXPECT_THAT(service.Requests(), testing::ElementsAre("web", "web", "web"));
    EXPECT_EQ(service.Log("web")[1]["status"], 503);
    EXPECT_TRUE(service.WaitFor("rest.connections", 3));
    EXPECT_EQ(service.Counter("gateway.connections"), 0);
    EXPECT_THROW(service.Counter("gateway.conections"), std::runtime_error);
    EXPECT_EQ(ReadFile(service.StoredPath("/1/a")), "it's text");
    EXPECT_THAT(ReadFile(service.ClientCertificate().Pem), testing::HasSubstr("PRIVATE KEY"));
  }
  EXPECT_FALSE(std::filesystem::exists(folder));
}

TEST(StandIn, BreachFailsTheTest) {
  const auto ask_without_origin = [] {
    const StandIn service;
    StatusOf(service, service.AddressOf("rest").Url + "/api/1/accounts/?login=x");
  };
  EXPECT_NONFATAL_FAILURE(ask_without_origin(), "without an https origin");
}

TEST(StandIn, OwnNetworkHasPort443AndNames) {
  if (StandIn::RanInOwnNetwork()) return;
  const StandIn service(R"({"https_port": 443, "storage": [
      {"name": "gateway.example", "state": "silent"}, {"name": "gateway.example"}]})");
  EXPECT_EQ(StatusOf(service, "https://" + service.AddressOf("rest").Host), "200");
  EXPECT_EQ(RunCommand("getent ahosts gateway.example | grep -c STREAM").output, "2\n");
}

}  // namespace
}  // namespace TestSupport
