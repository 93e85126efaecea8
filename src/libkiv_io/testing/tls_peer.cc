#include "libkiv_io/testing/tls_peer.h"

#include <csignal>
#include <stdexcept>

#include "tests/support/command.h"

using TestSupport::ShellQuote;

void make_identity(const std::string& path, const std::string& name) {
  const std::string command =
      "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 2 -subj /CN=" +
      name + " -addext subjectAltName=DNS:" + name + ",IP:127.0.0.1 -keyout - 2>/dev/null >" +
      ShellQuote(path);
  if (TestSupport::RunCommand(command).status != 0) throw std::runtime_error("failed: " + command);
}

TlsPeer::TlsPeer(const std::string& identity, const std::string& options) {
  const std::string command = "exec " + ShellQuote(TestSupport::ProgramPath("tls_peer")) +
                              " identity=" + ShellQuote(identity) + " " + options;
  output_ = popen(command.c_str(), "re");
  if (!output_ || std::fscanf(output_, "%d %hu%*c", &pid_, &address_.port) != 2) {
    throw std::runtime_error("failed: " + command);
  }
}

TlsPeer::~TlsPeer() {
  kill(pid_, SIGKILL);
  pclose(output_);
}

std::string TlsPeer::report() {
  std::string text;
  for (int byte; (byte = std::fgetc(output_)) != EOF;) text += static_cast<char>(byte);
  return text;
}
