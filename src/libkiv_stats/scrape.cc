// The HTTP endpoint: one request for each connection.
#include <algorithm>
#include <cstring>
#include <list>
#include <memory>
#include <string_view>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "libkiv_io/process.h"
#include "libkiv_io/socket.h"
#include "libkiv_stats/internal/export.h"

namespace {

using std::string_view;

constexpr string_view kRequestLine = "GET /metrics HTTP/1.1\r\n";
constexpr string_view kEndOfRequest = "\r\n\r\n";
constexpr size_t kMaxRequestSize = 1 << 20;
// An accept that fails for want of descriptors fails again at once.
constexpr uint32_t kAcceptPauseMs = 100;
// More connections would take descriptors from the rest of the program.
constexpr size_t kMaxScrapes = 16;

bool refuse(const char* reason) {
  kiv_log(KIV_LOG_ERROR, "prometheus: %s", reason);
  return false;
}

// Whether bytes that stand at `position` of a request are right, as far as they are in its line.
bool fits_request_line(string_view bytes, size_t position) {
  const string_view rest = kRequestLine.substr(std::min(position, kRequestLine.size()));
  return rest.starts_with(bytes.substr(0, rest.size()));
}

struct Scrape {
  kiv_co_file_ptr socket;
  kiv_context_ref context;
  kiv_co_ref coroutine;
};

// Those that are under way. The first has been silent for longest.
using Scrapes = std::list<Scrape>;

// The request passes through a small window, which keeps only what may be the start of its end.
bool read_request(Scrapes& scrapes, Scrapes::iterator scrape) {
  char window[512];
  for (size_t dropped = 0, kept = 0; dropped + kept < kMaxRequestSize;) {
    const kiv_sys_result read =
        kiv_co_file_read_ex(*scrape->socket, window + kept, sizeof window - kept, KIV_IO_PARTIAL);
    if (read.failed()) {
      kiv_log_syserror(KIV_LOG_ERROR, read, "prometheus: failed to read request");
      return false;
    }
    if (read.count() == 0) return refuse("received incomplete request");
    scrapes.splice(scrapes.end(), scrapes, scrape);

    const string_view bytes(window, kept + read.count());
    if (!fits_request_line(bytes, dropped)) return refuse("received invalid request");
    if (bytes.find(kEndOfRequest) != string_view::npos) return true;
    kept = std::min(bytes.size(), kEndOfRequest.size() - 1);
    dropped += bytes.size() - kept;
    std::memmove(window, window + bytes.size() - kept, kept);
  }
  return refuse("request is too large");
}

void answer(kiv_stats_registry& registry, Scrapes& scrapes, Scrapes::iterator scrape) {
  kiv_co_ctx_set_timeout_(kiv::stats::kExchangeTimeoutMs);
  if (!read_request(scrapes, scrape)) return;
  const kiv_sys_result sent =
      kiv::stats::send_text(*scrape->socket, "HTTP/1.1 200 OK\r\n", registry);
  if (sent.failed()) kiv_log_syserror(KIV_LOG_ERROR, sent, "prometheus: failed to send response");
}

void start_scrape(kiv_co_file_ptr socket, kiv_stats_registry& registry, Scrapes& scrapes) {
  const auto scrape = scrapes.insert(
      scrapes.end(), {.socket = std::move(socket), .context = kiv_context_alloc(kiv_co_ctx())});
  scrape->coroutine = kiv_co_create(scrape->context.get(), [&registry, &scrapes, scrape] {
    answer(registry, scrapes, scrape);
    scrapes.erase(scrape);
    return 0;
  });
  kiv_co_set_name(*scrape->coroutine.get(), "prometheus-scrape");
}

void end_longest_silent(Scrapes& scrapes) {
  const kiv_co_ref coroutine = scrapes.front().coroutine;
  kiv_context_cancel(scrapes.front().context.get());
  kiv_co_join(coroutine);
}

void serve(kiv_co_file& listener, kiv_stats_registry& registry) {
  Scrapes scrapes;
  while (!kiv_co_ctx_is_canceled()) {
    kiv_co_file_ptr socket;
    const kiv_sys_result accepted = kiv_co_accept(listener, socket);
    if (accepted.ok()) {
      if (scrapes.size() == kMaxScrapes) end_longest_silent(scrapes);
      start_scrape(std::move(socket), registry, scrapes);
    } else if (!kiv_co_ctx_is_canceled()) {
      kiv_log_syserror(KIV_LOG_ERROR, accepted, "prometheus: accept failed");
      static_cast<void>(kiv_co_io_wait_cancelable(kAcceptPauseMs));
    }
  }
  while (!scrapes.empty()) end_longest_silent(scrapes);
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
      [exporter, socket = std::shared_ptr(std::move(listener))] { serve(*socket, *exporter); });
  return 0;
}
