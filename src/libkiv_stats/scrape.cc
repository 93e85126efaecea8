// The HTTP endpoint: one request for each connection.
#include <algorithm>
#include <cstring>
#include <memory>
#include <string_view>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "libkiv_io/process.h"
#include "libkiv_io/socket.h"
#include "libkiv_io/waits.h"
#include "libkiv_stats/internal/export.h"

namespace {

using std::string_view;
using socket_ref = std::shared_ptr<kiv_co_file>;

constexpr string_view kRequestLine = "GET /metrics HTTP/1.1\r\n";
constexpr string_view kEndOfRequest = "\r\n\r\n";
constexpr size_t kMaxRequestSize = 1 << 20;
// An accept that fails for want of descriptors fails again at once.
constexpr uint32_t kAcceptPauseMs = 100;

bool refuse(const char* reason) {
  kiv_log(KIV_LOG_ERROR, "prometheus: %s", reason);
  return false;
}

// Whether bytes that stand at `position` of a request are right, as far as they are in its line.
bool fits_request_line(string_view bytes, size_t position) {
  const string_view rest = kRequestLine.substr(std::min(position, kRequestLine.size()));
  return rest.starts_with(bytes.substr(0, rest.size()));
}

// The request passes through a small window, which keeps only what may be the start of its end.
bool read_request(kiv_co_file& socket) {
  char window[512];
  for (size_t dropped = 0, kept = 0; dropped + kept < kMaxRequestSize;) {
    const kiv_sys_result read =
        kiv_co_file_read_ex(socket, window + kept, sizeof window - kept, KIV_IO_PARTIAL);
    if (read.failed()) {
      kiv_log_syserror(KIV_LOG_ERROR, read, "prometheus: failed to read request");
      return false;
    }
    if (read.count() == 0) return refuse("received incomplete request");

    const string_view bytes(window, kept + read.count());
    if (!fits_request_line(bytes, dropped)) return refuse("received invalid request");
    if (bytes.find(kEndOfRequest) != string_view::npos) return true;
    kept = std::min(bytes.size(), kEndOfRequest.size() - 1);
    dropped += bytes.size() - kept;
    std::memmove(window, window + bytes.size() - kept, kept);
  }
  return refuse("request is too large");
}

void answer(kiv_co_file& socket, kiv_stats_registry& registry) {
  kiv_co_ctx_set_timeout_(kiv::stats::kExchangeTimeoutMs);
  if (!read_request(socket)) return;
  const kiv_sys_result sent = kiv::stats::send_text(socket, "HTTP/1.1 200 OK\r\n", registry);
  if (sent.failed()) kiv_log_syserror(KIV_LOG_ERROR, sent, "prometheus: failed to send response");
}

void start_scrape(socket_ref socket, kiv_stats_registry& registry, kiv_co_waitgroup& scrapes) {
  kiv_co_waitgroup_add(scrapes, 1);
  const kiv_co_ref scrape = kiv_co_create(kiv_co_ctx(), [socket, &registry, &scrapes] {
    answer(*socket, registry);
    kiv_co_waitgroup_done(scrapes);
    return 0;
  });
  kiv_co_set_name(*scrape.get(), "prometheus-scrape");
}

void serve(kiv_co_file& listener, kiv_stats_registry& registry) {
  kiv_co_waitgroup scrapes;
  while (!kiv_co_ctx_is_canceled()) {
    kiv_co_file_ptr socket;
    const kiv_sys_result accepted = kiv_co_accept(listener, socket);
    if (accepted.ok()) {
      start_scrape(std::move(socket), registry, scrapes);
    } else if (!kiv_co_ctx_is_canceled()) {
      kiv_log_syserror(KIV_LOG_ERROR, accepted, "prometheus: accept failed");
      static_cast<void>(kiv_co_io_wait_cancelable(kAcceptPauseMs));
    }
  }
  kiv_co_waitgroup_wait(scrapes);
}

}  // namespace

int kiv_prometheus_start(kiv_prometheus* exporter, kiv_netaddr& address) {
  if (exporter == nullptr) return 0;
  KIV_ASSERT(kiv_in_evloop() && !exporter->context);
  kiv_co_file_ptr listener;
  if (const kiv_sys_result result = kiv_co_listen(address, listener); result.failed()) {
    kiv_log_syserror(KIV_LOG_ERROR, result, "prometheus: failed to listen on '%s'",
                     kiv_format_netaddr(address).c_str());
    return result.to_err();
  }
  const kiv_sys_result named = kiv_sock_getsockname(kiv_co_file_sock(*listener), address);
  if (named.failed()) {
    kiv_log_syserror(KIV_LOG_ERROR, named,
                     "prometheus: failed to get listen address, port might be invalid");
  }
  kiv::stats::launch(
      *exporter, "prometheus-listen",
      [exporter, socket = socket_ref(std::move(listener))] { serve(*socket, *exporter); });
  return 0;
}
