#include "trelvik/logging/control/control_socket.h"

#include <ctime>
#include <filesystem>
#include <thread>

#include "trelvik/logging/testing/fixtures.h"

namespace Logging::Testing {
namespace {

using namespace std::literals;
using Clock = std::chrono::steady_clock;

std::string Frame(const std::string& text) {
  return "Log-mcsg"s + static_cast<char>(text.size()) + "\0\0\0"s + text;
}

Pipe Connect() { return Pipe::Connect(ControlSocketName(), DeadlineAfter(60s)).value(); }

// All that comes back until the connection ends.
std::string Exchange(const std::string& request) {
  Pipe client = Connect();
  client.Send(request);
  std::string reply;
  for (std::string piece; !(piece = client.Receive(100)).empty();) reply += piece;
  return reply;
}

TEST(ControlSocket, OneFramedAnswerForEachSoundRequest) {
  if (RanInOwnProcess()) return;
  const Initialize logging({.ControlPipe = true});
  Say(nullptr, "creates the default channel");
  const std::string list =
      Frame("name=debugger,type=debugger,enabled=1,level=INFORMATION,default=1\0"s);
  const std::string unsupported = Frame("Error: unsupported command\0"s);
  const std::pair<std::string, std::string> cases[] = {
      {Frame("list\0"s), list},
      {Frame("list"), list},
      {"sixteen bytes of" + Frame("list\0ignored"s), list},
      {Frame("list" + std::string(251, ' ')), list},
      {Frame(""), unsupported},
      {Frame("\0"s), unsupported},
      {"Nop--Nop" + Frame("list"), ""},
      {"Log-mcsg\0\1\0\0list"s + std::string(252, ' '), ""},
      {Frame("list").substr(0, 14), ""},
  };
  for (const auto& [request, reply] : cases) EXPECT_EQ(Exchange(request), reply) << request;

  for (int i = 0; i < 5; ++i) Connect().Send(Frame("list"));
  EXPECT_EQ(Exchange(Frame("list")), list) << "after clients that left before their answer";
}

TEST(ControlSocket, AClientThatTricklesForEverHoldsTheNextUpForSecondsOnly) {
  if (RanInOwnProcess()) return;
  const Initialize logging({.ControlPipe = true});
  Pipe trickler = Connect();
  std::thread trickle([&] {
    for (int i = 0; i < 600 && trickler.Send("x"); ++i) std::this_thread::sleep_for(100ms);
  });
  const auto start = Clock::now();
  EXPECT_EQ(Exchange(Frame("default")), Frame("name=debugger\0"s));
  EXPECT_LT(Clock::now() - start, 10s) << "three seconds, and room for a busy machine";
  trickle.join();
}

TEST(ControlSocket, ASilentClientDoesNotDelayTheEnd) {
  if (RanInOwnProcess()) return;
  std::optional<Initialize> logging(InitConfig{.ControlPipe = true});
  const Pipe silent = Connect();
  std::this_thread::sleep_for(100ms);
  const auto start = Clock::now();
  logging.reset();
  EXPECT_LT(Clock::now() - start, 2500ms);
  EXPECT_FALSE(std::filesystem::exists(UnixPipe::PathOf(ControlSocketName())));
}

TEST(ControlSocket, ANameThatIsTakenLeavesTheWorkerIdle) {
  if (RanInOwnProcess()) return;
  const UnixPipe squatter(ControlSocketName());
  const Initialize logging({.ControlPipe = true});
  const std::clock_t before = std::clock();
  std::this_thread::sleep_for(300ms);
  EXPECT_LT(std::clock() - before, CLOCKS_PER_SEC / 20);
}

}  // namespace
}  // namespace Logging::Testing
