#include "liborvel_client/connect/establish.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <list>
#include <mutex>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "libkiv_io/random.h"
#include "liborvel_client/connect/attempt.h"
#include "liborvel_client/connect/renewal.h"
#include "liborvel_client/connect/retry.h"
#include "liborvel_client/connect/server_check.h"
#include "liborvel_client/records/client_record.h"

namespace {

constexpr char kGatewayPort[] = "44445";
constexpr char kProxyPort[] = "3128";
constexpr size_t kParallelAttempts = 2;
// For so long only the known address is tried. A node that restarts keeps its clients; a lock of
// version 1 needs another node before its minute is over.
constexpr uint64_t kLoyaltyMs = 5000;
constexpr uint64_t kMaxOutageMs = 30000;
constexpr uint64_t kMaxZephOutageMs = 6000;

// The time for one connect attempt, by the number of rounds that have failed.
constexpr std::array<uint32_t, 4> kCommTimeoutsNormalMs = {2000, 4000, 6000, 10000};
constexpr std::array<uint32_t, 4> kCommTimeoutsZephPeersMs = {200, 400, 600, 1000};

using attempt_list = std::list<orvel_connect_attempt>;

// Forgets the address, and lets no present connection or attempt serve another request.
void kill_all_connections(orvel_client& client) {
  kiv_co_log(KIV_LOG_WARNING, "kill_all_connections");
  client.route.address = {};
  orvel_connect_attempt::kill_all(client);
  if (client.protocol) client.protocol->kill_connections();
}

void choose_protocol(orvel_client& client, const orvel_srv_info& server) {
  const orvel_srv_caps& caps = server.caps;
  client.caps = caps;
  client.caps.dirlistex = caps.dirlistex || orvel_client_is_jwt(&client);
  client.allowed_protos = caps.proto_v2 ? kOrvelProtoV2 : kOrvelProtoV1;
  client.ask_for_v2 = caps.proto_v2;
  client.protocol = client.make_protocol(client, server);
}

void log_connection(const orvel_client& client, const msr_conn& conn, const orvel_ident& server) {
  const orvel_srv_caps& caps = client.caps;
  kiv_ctx_log(conn.ctx.get(), KIV_LOG_INFO, "conn_id is %016jx%016jx", conn.conn_id[0],
              conn.conn_id[1]);
  kiv_ctx_log(conn.ctx.get(), KIV_LOG_INFO, "srv is %s, %s %u.%u.%u",
              kiv_format_netaddr(client.route.address).c_str(), server.name.c_str(), server.major,
              server.minor, server.build);
  kiv_ctx_log(conn.ctx.get(), KIV_LOG_INFO,
              "srv_caps = {.punch_hole_tail = %u, .get_info_file = %u, .replace_locks_on_open = "
              "%u, .posix_rename = %u, .dirlistex = %u, .proto_v2 = %u, .snapshots = %u}",
              caps.punch_hole_tail, caps.get_info_file, caps.replace_locks_on_open,
              caps.posix_rename, caps.dirlistex, caps.proto_v2, caps.snapshots);
}

int orvel_use_connection(orvel_client& client, orvel_connect_attempt& winner) {
  if (msr_want_inject_conn_fault(client.session)) {
    kill_all_connections(client);
    return -KIV_ERR_NET;
  }
  if (client.session.closing) return -KIV_ERR_CANCELED;
  client.route.address = winner.address();
  client.session.troubles.note_connected();
  client.renewal.is_token_untried = false;
  client.route.outage.reset();
  if (!client.protocol) choose_protocol(client, winner.server());
  std::unique_ptr<msr_conn> owner = winner.take_connection();
  const msr_conn& conn = *owner;
  if (const int error =
          client.protocol->add_connection(std::move(owner), winner.session_id(), winner.server()))
    return error;
  log_connection(client, conn, winner.server().ident);
  return 0;
}

// The gateway takes the client for nobody it serves.
bool is_credential_refusal(int error) {
  return error == -KIV_ERR_AUTH || error == -KIV_ERR_NOT_PERMITTED ||
         error == -KIV_ERR_SSL_CERT_REVOKED || error == -KIV_ERR_SSL_CERT_EXPIRED ||
         error == -KIV_ERR_SSL_CERT_UNTRUSTED;
}

// A failure that no other address would be spared.
bool ends_the_race(int error) {
  return is_ssl_error(error) || error == -KIV_ERR_AUTH || error == -KIV_ERR_NOT_SUPPORTED;
}

// A failure that has nothing to do with reaching the gateway.
bool is_refusal(int error) {
  return error == -KIV_ERR_PROTOCOL || error == -KIV_ERR_INVALID_PARAMS;
}

// What a race ends with in which every address has failed.
int result_of_lost_race(const attempt_list& attempts) {
  // Those that were not reached would hardly have taken the client either.
  if (std::ranges::count(attempts, -KIV_ERR_NOT_PERMITTED, &orvel_connect_attempt::result) > 0)
    return -KIV_ERR_NOT_PERMITTED;
  const bool all_refused =
      std::ranges::all_of(attempts, is_refusal, &orvel_connect_attempt::result);
  return all_refused && !attempts.empty() ? attempts.back().result() : -KIV_ERR_NET;
}

// Tries the addresses in order, a proxy's one at a time, and uses the first connection that comes.
int race(orvel_client& client, std::span<const kiv_netaddr> addresses, uint32_t timeout_ms) {
  const size_t at_once = client.proxy ? 1 : kParallelAttempts;
  const bool is_further = !client.route.address.empty();
  kiv_co_waitqueue finished;
  attempt_list attempts;
  for (;;) {
    // Then the other addresses may be those of a host that has been replaced.
    if (std::ranges::any_of(attempts, &orvel_connect_attempt::is_killed)) return -KIV_ERR_NET_ABORT;
    const auto winner = std::ranges::find_if(attempts, &orvel_connect_attempt::has_connection);
    if (winner != attempts.end()) {
      std::ranges::for_each(attempts, &orvel_connect_attempt::silence);
      return orvel_use_connection(client, *winner);
    }
    const auto fatal =
        std::ranges::find_if(attempts, ends_the_race, &orvel_connect_attempt::result);
    if (fatal != attempts.end()) return fatal->result();

    const size_t running = std::ranges::count_if(attempts, &orvel_connect_attempt::is_running);
    if (running < at_once && attempts.size() < addresses.size()) {
      attempts.emplace_back(client, addresses[attempts.size()], timeout_ms, finished);
    } else if (running == 0) {
      return is_further ? attempts.back().result() : result_of_lost_race(attempts);
    } else if (const int error = kiv_co_io_wait_cancelable_wq(finished).to_err()) {
      return error;
    }
  }
}

int resolve(const orvel_client& client, std::vector<kiv_netaddr>& addresses) {
  const std::string name = client.proxy ? client.proxy->address : client.session.host;
  if (kiv_co_parse_netaddr_port_multi(name, client.proxy ? kProxyPort : kGatewayPort, addresses)
          .ok()) {
    if (client.proxy) return 0;
    sort_netaddrs(addresses);
    shuffle_netaddrs(addresses, client.retry_seed);
    return 0;
  }
  if (kiv_co_ctx_state() == KIV_CANCELED) return -KIV_ERR_CANCELED;
  // A proxy's login may have been put where it does not belong.
  kiv_co_log(KIV_LOG_ERROR, "failed to resolve %s name '%s'", client.proxy ? "http proxy" : "host",
             name.c_str() + name.rfind('@') + 1);
  client.session.troubles.note({orvel_step::connecting, kiv_strerror(KIV_ERR_RESOLVE)});
  return -KIV_ERR_RESOLVE;
}

// The certificate is refused in the TLS handshake, the token only behind it.
bool is_token_refusal(const orvel_client& client, int error) {
  return client.credential.token && !is_ssl_error(error) && is_credential_refusal(error);
}

// What an operation ends with after the callback has given up. Retrying would ask it again and
// again, until the deadline.
int as_final(const orvel_client& client, int result) {
  const bool would_be_retried =
      is_retryable_error(client, result) || is_retryable_connect_error(client, result);
  return would_be_retried ? -KIV_ERR_NOT_SUPPORTED : result;
}

// What ends those who have been connecting since before the last renewal, if that was of no use.
// Each of them would ask the callback for what it has just failed to bring.
int vain_renewal_since(const orvel_client& client, unsigned generation) {
  const orvel_renewal& renewal = client.renewal;
  return renewal.generation != generation && renewal.result ? as_final(client, renewal.result) : 0;
}

// Starts afresh after `error`, which met the credential and host of `generation`, and returns what
// the round of attempts ends with.
int renew_after(orvel_client& client, int error, unsigned generation) {
  orvel_renewal& renewal = client.renewal;
  if (const int result = vain_renewal_since(client, generation)) return result;
  if (renewal.generation != generation) return -KIV_ERR_NET_ABORT;
  const bool is_refused_token = is_token_refusal(client, error);
  if (is_refused_token && !renewal.renew) return error;
  // One that is refused although it is new will not be cured by the next. What still runs on older
  // connections may end there.
  if (is_refused_token && std::exchange(renewal.is_token_untried, false)) {
    orvel_client_end_renewal(client, error);
    return error;
  }
  kill_all_connections(client);
  if (!renewal.renew || !(is_refused_token || is_retryable_connect_error(client, error)))
    return error;
  const int result = orvel_client_renew_auth(client, -error, generation);
  if (result == 0) {
    renewal.is_token_untried = is_refused_token;
    if (client.protocol) client.protocol->credential_renewed();
    return is_refused_token ? -KIV_ERR_NET_ABORT : error;
  }
  return as_final(client, result);
}

// What a round of attempts that has met `error` ends with. `is_first`: no address is known to work.
int end_failed_round(orvel_client& client, int error, unsigned generation, bool is_first) {
  const bool is_unreachable = error == -KIV_ERR_NET || error == -KIV_ERR_RESOLVE;
  const bool may_renew =
      is_ssl_error(error) || is_token_refusal(client, error) || (is_first && is_unreachable);
  const int result = may_renew ? renew_after(client, error, generation) : error;
  const bool is_final = !is_retryable_connect_error(client, result);
  if (is_credential_refusal(error) && is_final && client.protocol)
    client.protocol->credential_refused(result);
  return result;
}

int orvel_connection_create_first(orvel_client& client, uint32_t timeout_ms) {
  const unsigned generation = client.renewal.generation;
  client.route.outage.reset();
  std::vector<kiv_netaddr> addresses;
  int result = resolve(client, addresses);
  if (result == 0) result = race(client, addresses, timeout_ms);
  if (result == 0) {
    client.route.all = std::move(addresses);
    return 0;
  }
  return end_failed_round(client, result, generation, /*is_first=*/true);
}

bool is_outage_too_long(const orvel_client& client) {
  const auto& outage = client.route.outage;
  if (!outage) return false;
  const uint64_t duration_ms = get_elapsed_time(outage->latest_ms, outage->first_ms);
  kiv_co_log(KIV_LOG_INFO, "outage_duration: %ju", duration_ms);
  return duration_ms > (client.zeph_peer ? kMaxZephOutageMs : kMaxOutageMs);
}

// The known address, and after a while the others as well.
std::vector<kiv_netaddr> addresses_to_try(const orvel_route& route) {
  std::vector<kiv_netaddr> addresses = {route.address};
  if (route.outage &&
      get_elapsed_time(get_abs_time_fast_ms(), route.outage->first_ms) > kLoyaltyMs) {
    std::ranges::copy_if(route.all, std::back_inserter(addresses),
                         [&](const kiv_netaddr& other) { return other != route.address; });
  }
  return addresses;
}

int orvel_connection_create(orvel_client& client, uint32_t timeout_ms) {
  if (is_outage_too_long(client)) {
    kill_all_connections(client);
    return -KIV_ERR_NET;
  }
  const unsigned generation = client.renewal.generation;
  const int result = race(client, addresses_to_try(client.route), timeout_ms);
  if (result == 0) return 0;
  if (!is_ssl_error(result)) {
    auto& outage = client.route.outage;
    const uint64_t now = get_abs_time_fast_ms();
    outage = {.first_ms = outage ? outage->first_ms : now, .latest_ms = now};
  }
  return end_failed_round(client, result, generation, /*is_first=*/false);
}

// Waits for all that an attempt needs of the client.
int get_ready(orvel_client& client) {
  if (const int error = orvel_client_wait_renewed(client)) return error;
  return load_authorities(client.trust);
}

}  // namespace

bool orvel_connection_is_likely(const orvel_client& client) {
  return msr_session_has_conns(client.session) ||
         (!client.route.address.empty() && !client.route.outage);
}

int orvel_connection_pool_grow(orvel_client& client, uint32_t timeout_ms) {
  if (client.allowed_protos == 0) {
    kiv_co_log(KIV_LOG_ERROR, "no protocol is allowed: both versions are forced");
    return -KIV_ERR_NOT_SUPPORTED;
  }
  orvel_route& route = client.route;
  const unsigned generation = client.renewal.generation;
  if (!route.address.empty()) {
    if (const int error = get_ready(client)) return error;
    if (!route.address.empty()) return orvel_connection_create(client, timeout_ms);
  }
  if (const int error = kiv_co_mutex_lock_cancelable(route.mutex).to_err()) return error;
  const std::lock_guard lock(route.mutex, std::adopt_lock);
  if (!route.address.empty()) return 0;
  if (const int error = get_ready(client)) return error;
  if (const int error = vain_renewal_since(client, generation)) return error;
  return orvel_connection_create_first(client, timeout_ms);
}

uint32_t orvel_connect_timeout_ms(const orvel_client& client, int round) {
  const auto& timeouts = client.zeph_peer ? kCommTimeoutsZephPeersMs : kCommTimeoutsNormalMs;
  return timeouts[std::min<size_t>(round, timeouts.size()) - 1];
}

int orvel_connect_with_retries(orvel_client& client, const std::function<int(uint32_t)>& connect) {
  const unsigned generation = client.renewal.generation;
  int earlier_error = -KIV_ERR_TIMEOUT;
  return orvel_retry(
      [&](int round) { return connect(orvel_connect_timeout_ms(client, round)); },
      [&](int round, int error) {
        if (kiv_co_ctx_is_canceled()) return error == -KIV_ERR_TIMEOUT ? earlier_error : error;
        if (!is_retryable_connect_error(client, error)) return error;
        earlier_error = error;
        if (error != -KIV_ERR_TIMEOUT && orvel_sleep_before_retry(client, round, error) != 0)
          return error;
        return vain_renewal_since(client, generation);
      });
}

int orvel_srv_caps_wait_avail(orvel_client& client) {
  KIV_ASSERT(orvel_client_is_configured(client) && !client.session.closing);
  if (client.protocol) return 0;
  return orvel_connect_with_retries(client, [&](uint32_t timeout_ms) {
    if (const int error = kiv_co_ctx_state().to_err()) return error;
    return client.protocol ? 0 : orvel_connection_pool_grow(client, timeout_ms);
  });
}

void sort_netaddrs(std::span<kiv_netaddr> addresses) { std::ranges::sort(addresses); }

void shuffle_netaddrs(std::span<kiv_netaddr> addresses, uint32_t seed) {
  kiv_rng generator;
  kiv_srandom(generator, seed);
  for (size_t count = addresses.size(); count > 1; --count) {
    std::swap(addresses[kiv_rand_range(generator, 0, count - 1)], addresses[count - 1]);
  }
}
