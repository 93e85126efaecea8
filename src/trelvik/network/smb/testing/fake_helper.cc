#include "trelvik/network/smb/testing/fake_helper.h"

#include <sys/stat.h>

#include <filesystem>
#include <sstream>

#include "tests/support/command.h"

namespace TestSupport {
namespace {

constexpr char kScript[] = R"(#!/bin/sh
cd "${0%/*}"
env > environment
input=$(cat; echo .)
input=${input%.}
call="$*${input:+ <$input}"
printf '%s\n' "$call" >> calls
play() {
  case $call in $1) printf %s "$2"; exit "$3";; esac
}
. ./answers
exit 1
)";

}  // namespace

FakeHelper::FakeHelper() {
  WriteFile(Path(), kScript);
  chmod(Path().c_str(), S_IRWXU);
  WriteFile(folder_ / "answers", "");
  WriteFile(folder_ / "calls", "");
  std::filesystem::create_directory(folder_ / "mounts");
}

void FakeHelper::Answer(std::string_view calls, std::string_view output, int status) {
  answers_.insert(0, "play " + ShellQuote(calls) + ' ' + ShellQuote(output) + ' ' +
                         std::to_string(status) + '\n');
  WriteFile(folder_ / "answers", answers_);
}

Lines FakeHelper::TakeCalls() {
  std::istringstream record(ReadFile(folder_ / "calls"));
  WriteFile(folder_ / "calls", "");
  Lines calls;
  for (std::string call; std::getline(record, call);) calls.push_back(call);
  return calls;
}

Lines FakeHelper::MountPoints() const {
  Lines paths;
  for (const auto& entry : std::filesystem::directory_iterator(folder_ / "mounts")) {
    paths.push_back(entry.path());
  }
  return paths;
}

LinuxEx::SmbMachine FakeHelper::Machine() const {
  return {
      .Helper = LinuxEx::VelsmbBin(Path()), .MountPrefix = folder_ / "mounts/", .QueryDnsInfo = [] {
        return SmbSuppDetails::DnsInfo{.Servers = {"ns1", "ns2"}};
      }};
}

}  // namespace TestSupport
