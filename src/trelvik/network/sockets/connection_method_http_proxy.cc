#include <algorithm>
#include <atomic>
#include <cerrno>
#include <charconv>
#include <chrono>

#include "trelvik/core/debug/trace.h"
#include "trelvik/core/secret.h"
#include "trelvik/core/text/base64.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/threads/timeout.h"
#include "trelvik/network/errors.h"
#include "trelvik/network/sockets/connection_method.h"
#include "trelvik/network/sockets/host_text.h"

namespace Network {
namespace {

constexpr std::string_view kAcceptedByHttp10 = "HTTP/1.0 200 ";
constexpr std::string_view kAcceptedByHttp11 = "HTTP/1.1 200 ";
constexpr size_t kStatusOffset = 9;
constexpr std::string_view kEndOfHeaders = "\r\n\r\n";

void Report(const char* text) { Common::Event(Common::EventLevel::Error, kErrorModule, 0, text); }

// A blank or a line end in the host would make a different request of the line.
bool FitsRequestLine(std::string_view host) {
  return !host.empty() &&
         std::none_of(host.begin(), host.end(), [](unsigned char byte) { return byte <= ' '; });
}

bool SendProxyConnectRequest(StreamSocket& stream, const std::string& host, uint32_t port,
                             const std::string& authorization) {
  if (!FitsRequestLine(host)) return false;
  const std::string target = JoinHostAndPort(host, port);
  return stream.Send("CONNECT " + target + " HTTP/1.1\r\nHost: " + target + "\r\n", authorization,
                     "\r\n");
}

// `refusal` gets the status of an answer that says no.
bool ReceiveAcceptance(StreamSocket& stream, unsigned& refusal) {
  std::string status(kAcceptedByHttp11.size(), '\0');
  status.resize(stream.Receive(status));
  if (status == kAcceptedByHttp10 || status == kAcceptedByHttp11) return true;
  if (status.starts_with("HTTP/1.") && status.size() == kAcceptedByHttp11.size()) {
    std::from_chars(&status[kStatusOffset], &status.back(), refusal);
  }
  return false;
}

// Reads byte by byte, since what follows the headers belongs to the tunnel. A cancel ends only a
// wait, so `timed_out` is what ends headers that never pause.
bool SkipHeaders(StreamSocket& stream, const std::atomic<bool>& timed_out) {
  std::string window(kEndOfHeaders.size(), '\0');
  while (window != kEndOfHeaders) {
    std::rotate(window.begin(), window.begin() + 1, window.end());
    if (timed_out || stream.Receive({&window.back(), 1}) != 1) return false;
  }
  return true;
}

bool WaitForProxyConnectResponse(StreamSocket& stream, const std::atomic<bool>& timed_out,
                                 unsigned& refusal) {
  if (!ReceiveAcceptance(stream, refusal)) {
    Report("Http proxy responed with error");
    return false;
  }
  if (!SkipHeaders(stream, timed_out)) {
    Report("Http proxy closed connection before sending a complete response to CONNECT.");
    return false;
  }
  return true;
}

// The header line with its end; empty without a user.
std::string AuthorizationLine(const HttpProxySettings& settings) {
  if (settings.User.empty()) return {};
  std::string login = settings.User + ':' + settings.Password;
  const Common::WipeOnExit wipe(login);
  return "Proxy-Authorization: Basic " + Base64::Encode(login) + "\r\n";
}

class ConnectionOverHttpProxy final : public ConnectionEstablishmentMethod {
 public:
  ConnectionOverHttpProxy(std::vector<Socket::Address> proxies, std::string authorization)
      : proxies_(std::move(proxies)), authorization_(std::move(authorization)) {}
  ~ConnectionOverHttpProxy() override { Common::Wipe(authorization_); }

  Common::Error ConnectTo(const Socket::Address& address, uint32_t timeout_ms,
                          std::unique_ptr<StreamSocket>& stream) const override {
    return ConnectTo(address.ToString(), address.GetPort(), timeout_ms, stream);
  }

  Common::Error ConnectTo(const std::string& host, uint32_t port, uint32_t timeout_ms,
                          std::unique_ptr<StreamSocket>& stream) const override {
    using std::chrono::steady_clock;
    steady_clock::time_point deadline;
    std::unique_ptr<StreamSocket> tunnel;
    const size_t first = reached_;
    for (size_t i = 0; !tunnel; ++i) {
      const size_t next = (first + i) % proxies_.size();
      deadline = steady_clock::now() + std::chrono::milliseconds(timeout_ms);
      const Common::Error error = direct_->ConnectTo(proxies_[next], timeout_ms, tunnel);
      if (!error) {
        reached_ = next;
      } else if (i + 1 == proxies_.size()) {
        return error;
      }
    }

    const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - steady_clock::now());
    if (left.count() <= 0) {
      return {LINE_TAG,
              kCannotConnect,
              "Connecting to the proxy has timed out",
              {{"connectError", ETIMEDOUT}}};
    }
    unsigned refusal = 0;
    if (!OpenTunnel(*tunnel, host, port, static_cast<uint32_t>(left.count()), refusal)) {
      return {LINE_TAG,
              kCannotConnect,
              Core::FormatString(u"Failed to issue http proxy CONNECT to {0}", host),
              {{"proxyStatus", refusal}}};
    }
    stream = std::move(tunnel);
    return Common::Success;
  }

 private:
  bool OpenTunnel(StreamSocket& stream, const std::string& host, uint32_t port, uint32_t timeout_ms,
                  unsigned& refusal) const {
    std::atomic<bool> timed_out = false;
    const auto cancel = [&] {
      Report("Http proxy communication timed out");
      timed_out = true;
      stream.Cancel();
    };
    Common::Timeout timer(cancel, timeout_ms, Common::Timeout::Mode::Asynchronous);
    const bool accepted = SendProxyConnectRequest(stream, host, port, authorization_) &&
                          WaitForProxyConnectResponse(stream, timed_out, refusal);
    timer.Stop();
    // A timer that fired after the answer has left its cancel pending: the stream is of no use.
    return accepted && !timed_out;
  }

  const std::unique_ptr<ConnectionEstablishmentMethod> direct_ = MakeDirectConnection();
  const std::vector<Socket::Address> proxies_;
  mutable std::atomic<size_t> reached_ = 0;  // the index of the proxy's address that works
  std::string authorization_;
};

}  // namespace

std::unique_ptr<ConnectionEstablishmentMethod> MakeOverHttpProxyConnection(
    const HttpProxySettings& settings) {
  std::vector<Socket::Address> addresses =
      ResolveAddress(WithoutBrackets(settings.Host), settings.Port);
  if (addresses.empty()) {
    throw Common::Error(LINE_TAG, kCannotResolveProxy, "Failed to resolve the proxy address.");
  }
  return std::make_unique<ConnectionOverHttpProxy>(std::move(addresses),
                                                   AuthorizationLine(settings));
}

}  // namespace Network
