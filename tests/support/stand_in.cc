#include "tests/support/stand_in.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <json/reader.h>
#include <json/writer.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <stdexcept>
#include <system_error>

#include "tests/support/command.h"

namespace TestSupport {
namespace {

constexpr char kOwnNetworkVariable[] = "STAND_IN_OWN_NETWORK";
constexpr int kNoNamespaceStatus = 77;  // of the service's --isolate

using File = std::unique_ptr<FILE, int (*)(FILE*)>;

void Check(bool succeeded, const char* what) {
  if (!succeeded) throw std::system_error(errno, std::generic_category(), what);
}

// The shell command that runs the service's module, wherever the test stands.
std::string ServiceCommand(const std::string& arguments) {
  return "exec env PYTHONPATH=" + ShellQuote(STAND_IN_SOURCE_DIR) + " " +
         ShellQuote(STAND_IN_PYTHON) + " -P -S -m tests.service " + arguments;
}

std::string ToText(const Json::Value& value) {
  Json::StreamWriterBuilder builder;
  builder["indentation"] = "";
  return Json::writeString(builder, value);
}

Json::Value Object(const char* key, const Json::Value& value) {
  Json::Value object;
  object[key] = value;
  return object;
}

// What comes before `delimiter`, or before the end.
std::string ReadUntil(FILE* file, int delimiter) {
  std::string text;
  while (true) {
    const int c = getc(file);
    if (c == EOF && ferror(file) != 0 && errno == EINTR) {
      clearerr(file);
      continue;
    }
    if (c == EOF || c == delimiter) return text;
    text += static_cast<char>(c);
  }
}

pid_t Spawn(const std::string& command, int standard_output) {
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_adddup2(&actions, standard_output, STDOUT_FILENO);
  const char* arguments[] = {"/bin/sh", "-c", command.c_str(), nullptr};
  pid_t process = 0;
  const int error = posix_spawn(&process, arguments[0], &actions, nullptr,
                                const_cast<char**>(arguments), environ);
  posix_spawn_file_actions_destroy(&actions);
  if (error != 0) throw std::system_error(error, std::generic_category(), "posix_spawn");
  return process;
}

// Sends one line to the control socket, and returns the line that answers it.
std::string Exchange(const std::string& socket_path, const std::string& line) {
  const int descriptor = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
  Check(descriptor >= 0, "socket");
  const File file(fdopen(descriptor, "r"), fclose);
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  socket_path.copy(address.sun_path, sizeof address.sun_path - 1);
  Check(connect(descriptor, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0, "connect");
  Check(send(descriptor, line.data(), line.size(), MSG_NOSIGNAL) == std::ssize(line), "send");
  return ReadUntil(file.get(), '\n');
}

// Gives the running test the outcome of its twin in a network of its own.
void AdoptOutcome(const CommandResult& twin) {
  if (twin.status == kNoNamespaceStatus) GTEST_SKIP() << "no network namespace can be had here";
  EXPECT_EQ(twin.status, 0) << twin.output;
}

}  // namespace

Json::Value ParseJson(std::string_view text) {
  const std::unique_ptr<Json::CharReader> reader(Json::CharReaderBuilder().newCharReader());
  Json::Value value;
  std::string errors;
  if (!reader->parse(text.data(), text.data() + text.size(), &value, &errors)) {
    throw std::invalid_argument(errors + "in: " + std::string(text));
  }
  return value;
}

StandIn::StandIn(std::string_view scenario) {
  Json::Value settings = ParseJson(scenario);
  if (!settings.isMember("https_port")) settings["https_port"] = 0;

  int ends[2];
  Check(pipe2(ends, O_CLOEXEC) == 0, "pipe2");
  process_ = Spawn(ServiceCommand("--json " + ShellQuote(ToText(settings))), ends[1]);
  close(ends[1]);
  output_ = fdopen(ends[0], "r");

  const std::string line = ReadUntil(output_, '\n');
  if (line.empty()) throw std::runtime_error("the stand-in service did not start: " + Finish());
  description_ = ParseJson(line);
}

StandIn::~StandIn() {
  if (const std::string complaints = Finish(); !complaints.empty()) ADD_FAILURE() << complaints;
}

std::string StandIn::Finish() {
  kill(process_, SIGTERM);
  const std::string complaints = ReadUntil(output_, EOF);
  fclose(output_);
  int status = 0;
  while (waitpid(process_, &status, 0) < 0 && errno == EINTR) {
  }
  return complaints.empty() && status != 0 ? "it failed, see its standard error" : complaints;
}

bool StandIn::RanInOwnNetwork() {
  if (std::getenv(kOwnNetworkVariable) != nullptr) return false;
  const testing::TestInfo& test = *testing::UnitTest::GetInstance()->current_test_info();
  const std::string filter = std::string(test.test_suite_name()) + "." + test.name();
  const CommandResult result = RunCommand(
      ServiceCommand("--isolate env " + std::string(kOwnNetworkVariable) + "=1 " +
                     ShellQuote(std::filesystem::read_symlink("/proc/self/exe").string()) +
                     " --gtest_also_run_disabled_tests --gtest_filter=" + ShellQuote(filter)));
  AdoptOutcome(result);
  return true;
}

StandIn::Address StandIn::AddressOf(const std::string& server) const {
  const Json::Value& address = description_[server];
  if (!address.isObject()) throw std::invalid_argument("no server " + server);
  return {address["host"].asString(), static_cast<uint16_t>(address["port"].asUInt()),
          address["host_port"].asString(), address["url"].asString()};
}

std::string StandIn::Account(const std::string& key, const std::string& account) const {
  const Json::Value& value = description_["accounts"][account][key];
  if (value.isNull()) throw std::invalid_argument("no " + key + " of the account " + account);
  return value.asString();
}

std::string StandIn::StoredPath(const std::string& path, const std::string& account) const {
  return Account("folder", account) + path;
}

StandIn::Certificate StandIn::ClientCertificate(std::string_view options) const {
  const Json::Value paths = Tell("client_certificate", options);
  return {paths["pem"].asString(), paths["certificate"].asString(), paths["key"].asString(),
          paths["certificate_der"].asString(), paths["key_der"].asString()};
}

void StandIn::SetFaults(std::string_view faults) const {
  Call("set_faults", Object("faults", ParseJson(faults)));
}

void StandIn::AddFault(std::string_view fault) const {
  Call("add_fault", Object("fault", ParseJson(fault)));
}

Json::Value StandIn::Log(const std::string& request) const {
  return request.empty() ? Tell("log") : Call("log", Object("request", request));
}

std::vector<std::string> StandIn::Requests() const {
  std::vector<std::string> names;
  for (const Json::Value& record : Log()) names.push_back(record["request"].asString());
  return names;
}

int64_t StandIn::Counter(const std::string& name) const {
  return Call("counter", Object("name", name)).asInt64();
}

bool StandIn::WaitFor(const std::string& counter, int64_t at_least) const {
  Json::Value arguments = Object("counter", counter);
  arguments["at_least"] = at_least;
  return Call("wait_for", arguments).asBool();
}

Json::Value StandIn::Tell(const std::string& command, std::string_view arguments) const {
  return Call(command, ParseJson(arguments));
}

Json::Value StandIn::Call(const std::string& command, const Json::Value& arguments) const {
  Json::Value call = Object("command", command);
  call["arguments"] = arguments;
  const Json::Value answer =
      ParseJson(Exchange(description_["control"].asString(), ToText(call) + "\n"));
  if (answer.isMember("error"))
    throw std::runtime_error(command + ": " + answer["error"].asString());
  return answer["result"];
}

}  // namespace TestSupport
