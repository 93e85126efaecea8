// Pushing to a gateway: one connection for each push.
#include <algorithm>
#include <cinttypes>
#include <string_view>
#include <vector>

#include "libkiv_io/bug.h"
#include "libkiv_io/format.h"
#include "libkiv_io/log.h"
#include "libkiv_io/random.h"
#include "libkiv_io/socket.h"
#include "libkiv_stats/internal/export.h"

namespace {

struct gateway {
  std::string address;
  std::string host;
  std::string first_lines;             // Of each request.
  std::vector<kiv_netaddr> addresses;  // As the name was last resolved.
};

// The name becomes a part of the request's path.
bool is_job_name(std::string_view name) {
  constexpr std::string_view kAllowed =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789$&+-.:=_~";
  return !name.empty() && name.find_first_not_of(kAllowed) == name.npos;
}

// Reads at least the first line, as far as there is one.
kiv_sys_result read_response(kiv_co_file& socket, std::string& response) {
  char buffer[512];
  while (response.size() < sizeof buffer && response.find("\r\n") == response.npos) {
    const kiv_sys_result read =
        kiv_co_file_read_ex(socket, buffer, sizeof buffer - response.size(), KIV_IO_PARTIAL);
    if (read.count() == 0) return read;
    response.append(buffer, read.count());
  }
  return KIV_OK;
}

void check_response(const std::string& response) {
  if (response.starts_with("HTTP/1.1 200 OK\r\n")) return;
  const auto end = std::find_if(response.begin(), response.end(),
                                [](unsigned char byte) { return byte < ' ' || byte > '~'; });
  kiv_log(KIV_LOG_ERROR, "prometheus: unexpected response '%.*s'",
          static_cast<int>(end - response.begin()), response.data());
}

// After a failure the last addresses serve.
void resolve(gateway& target) {
  std::vector<kiv_netaddr> found;
  const kiv_sys_result result = kiv_co_parse_netaddr_port_multi(target.address, "", found);
  if (result.ok()) {
    target.addresses = std::move(found);
  } else {
    kiv_log(KIV_LOG_ERROR, "prometheus: failed to resolve '%s'; error %d (%s)",
            target.address.c_str(), result.raw(), kiv_parse_netaddr_err(result));
  }
}

// Tries all addresses. One that does not answer leaves the others their share of the time.
kiv_sys_result connect_to_any(const std::vector<kiv_netaddr>& addresses, kiv_co_file_ptr& socket) {
  kiv_sys_result result;
  for (const kiv_netaddr& address : addresses) {
    const kiv_co_ctx_scope scope;
    kiv_co_ctx_set_timeout_(kiv::stats::kExchangeTimeoutMs / (addresses.size() + 1));
    result = kiv_co_connect(address, socket);
    if (result.ok()) break;
  }
  return result;
}

void push(gateway& target, kiv_stats_registry& registry) {
  {
    const kiv_co_ctx_scope scope;  // While the name servers are silent, the push keeps its time.
    kiv_co_ctx_set_timeout_(kiv::stats::kExchangeTimeoutMs);
    resolve(target);  // The gateway may have moved.
  }
  const kiv_co_ctx_scope scope;
  kiv_co_ctx_set_timeout_(kiv::stats::kExchangeTimeoutMs);
  kiv_co_file_ptr socket;
  kiv_sys_result result = connect_to_any(target.addresses, socket);
  if (result.failed()) {
    return kiv_log_syserror(KIV_LOG_ERROR, result, "prometheus: failed to connect to '%s'",
                            target.address.c_str());
  }
  result = kiv::stats::send_text(*socket, target.first_lines, registry);
  if (result.failed())
    return kiv_log_syserror(KIV_LOG_ERROR, result, "prometheus: failed to send request");

  // The socket stays open both ways: to a reverse proxy, a half-closed one is a client that has
  // gone.
  std::string response;
  result = read_response(*socket, response);
  if (result.failed())
    return kiv_log_syserror(KIV_LOG_ERROR, result, "prometheus: failed to read response");
  check_response(response);
}

}  // namespace

int kiv_prometheus_start_push(kiv_prometheus* exporter, const kiv_prometheus_push_params& params) {
  if (exporter == nullptr) return 0;
  KIV_ASSERT(kiv_in_coroutine() && !exporter->context);
  const size_t colon = params.address.rfind(':');
  if (colon == std::string::npos || !is_job_name(params.job) || params.period_ms <= 0)
    return -KIV_ERR_INVALID;

  gateway target = {.address = params.address, .host = params.address.substr(0, colon)};
  resolve(target);
  if (target.addresses.empty()) return -KIV_ERR_RESOLVE;
  uint64_t instance[2];
  if (const kiv_sys_result drawn = kiv_get_urandom(instance, sizeof instance); drawn.failed())
    return drawn.to_err();
  target.first_lines = kiv_format(
      "PUT /metrics/job/%s/instance/%016" PRIx64 "%016" PRIx64 " HTTP/1.1\r\nHost: %s\r\n",
      params.job.c_str(), instance[0], instance[1], target.host.c_str());

  const auto push_for_ever = [exporter, target, period = params.period_ms]() mutable {
    while (!kiv_co_ctx_is_canceled()) {
      push(target, *exporter);
      static_cast<void>(kiv_co_io_wait_cancelable(period));
    }
  };
  kiv::stats::launch(*exporter, "prometheus-push", push_for_ever);
  return 0;
}
