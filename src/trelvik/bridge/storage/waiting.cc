#include "trelvik/bridge/storage/waiting.h"

#include <cerrno>
#include <utility>

#include "trelvik/core/text/control_characters.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/texts.h"
#include "trelvik/network/sockets/host_text.h"
#include "trelvik/network/sockets/own_failure.h"
#include "trelvik/network/sockets/route_text.h"

namespace OrvelStorage {
namespace {

using Core::FormatString;

// Often enough to follow a change, and too seldom for two causes in turn to flood the console.
constexpr int kLooksPerPatience = 3;

Common::String DescribeTime(WaitingNotice::Duration time) {
  using std::chrono::minutes;
  if (time > minutes(2)) {
    return FormatString(TEXT_ORVELSTORAGE_MINUTES, std::chrono::ceil<minutes>(time).count());
  }
  return FormatString(TEXT_ORVELSTORAGE_SECONDS,
                      std::chrono::ceil<std::chrono::seconds>(time).count());
}

}  // namespace

Common::String ExplainTrouble(const orvel_trouble& trouble, const EndpointConfig& server,
                              const Network::HttpProxySettings& proxy) {
  const std::string met = Common::ReplaceControlCharacters(trouble.text);
  switch (trouble.step) {
    case orvel_step::none:
      break;
    case orvel_step::connecting:
      if (Network::IsOwnFailure(trouble.connect_errno)) {
        return FormatString(TEXT_ORVELSTORAGE_CAUSE_OWN, met);
      }
      if (trouble.connect_errno == 0) {
        return Network::ExplainUnresolved(proxy.Host.empty() ? server.Host : proxy.Host, proxy);
      }
      return Network::ExplainNoConnection(
          trouble.connect_errno, Network::JoinHostAndPort(server.Host, server.Port), proxy);
    case orvel_step::proxy:
      if (trouble.proxy_status == 0) return FormatString(TEXT_NETWORK_PROXY_IS_SILENT);
      return Network::ExplainProxyRefusal(trouble.proxy_status, server.Port);
    case orvel_step::tls:
      return Network::ExplainFailedHandshake(trouble.connect_errno == ETIMEDOUT ? "" : met);
    case orvel_step::own_certificate:
      return FormatString(TEXT_ORVELSTORAGE_CAUSE_OWN_CERTIFICATE, met,
                          GetTextFromMessageFile(TEXT_ORVELSTORAGE_NEW_CERTIFICATE));
    case orvel_step::certificate:
      return FormatString(TEXT_NETWORK_CERTIFICATE_REFUSED, met,
                          GetTextFromMessageFile(TEXT_NETWORK_CERTIFICATE_ADVICE));
    case orvel_step::handshake:
      return FormatString(TEXT_ORVELSTORAGE_CAUSE_GREETING, met);
    case orvel_step::answer:
      return FormatString(TEXT_NETWORK_LINK_BROKE, met);
    case orvel_step::lock:
      return FormatString(TEXT_ORVELSTORAGE_CAUSE_LOCK);
    case orvel_step::gateway:
      return FormatString(TEXT_ORVELSTORAGE_CAUSE_SERVER, met);
  }
  return FormatString(TEXT_ORVELSTORAGE_CAUSE_SILENCE);
}

WaitingNotice::WaitingNotice(Common::StringView route, Duration patience, Duration timeout,
                             CauseFinder cause, const NoticeHandler& tell)
    : patience_(
          [=, this, &tell, cause = std::move(cause)] {
            Watch(route, patience / kLooksPerPatience, timeout, cause, tell);
          },
          static_cast<uint32_t>(patience.count()), Common::Timeout::Mode::Asynchronous) {}

WaitingNotice::~WaitingNotice() {
  const std::lock_guard lock(mutex_);
  call_ended_ = true;
  changed_.notify_one();
}

WaitingNotice::Duration WaitingNotice::Waited() const {
  return std::chrono::ceil<Duration>(std::chrono::steady_clock::now() - start_);
}

void WaitingNotice::Watch(Common::StringView route, Duration interval, Duration timeout,
                          const CauseFinder& cause, const NoticeHandler& tell) {
  Common::String told;
  std::unique_lock lock(mutex_);
  while (!call_ended_ && Waited() < timeout) {
    if (Common::String now = cause(start_); now != told) {
      told = std::move(now);
      tell(FormatString(TEXT_ORVELSTORAGE_STILL_WAITING, route, told,
                        DescribeTime(timeout - Waited())));
    }
    changed_.wait_for(lock, interval, [this] { return call_ended_; });
  }
}

}  // namespace OrvelStorage
