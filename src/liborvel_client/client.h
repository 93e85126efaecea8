// The client object: the handle through which a program reaches one account of the storage service.
//
// A client lives in the runtime process that made it, and every function of this library runs in a
// coroutine of that process, under the deadline and cancellation of the caller's context. Plain
// threads use remote_api.h. Results are 0 or a count, or a negated runtime error number. A broken
// precondition is a fatal report.
//
// A client is set up in this order, none of which touches the network: the host, a credential
// (auth.h), the identity, and optionally a proxy. The first operation makes the first connection.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "platform/export.h"

struct kiv_process;
struct orvel_client;

// The bits of orvel_client_set_allowed_protos.
inline constexpr unsigned kOrvelProtoV1 = 1;
inline constexpr unsigned kOrvelProtoV2 = 2;

struct orvel_proxy_auth {
  std::string user;
  std::string password;
};

// Makes a client with one reference. It offers both protocol versions and leaves the choice to the
// gateway, unless the environment has ORVEL_FORCE_PROTO_V1 or ORVEL_FORCE_PROTO_V2. With both no
// protocol is left, and every operation fails as not supported.
TRELVIK_EXPORT orvel_client* orvel_client_alloc();

TRELVIK_EXPORT orvel_client* orvel_client_get(orvel_client* client);

// Drops a reference; null is accepted. The last one, for which no file may be open, closes all
// connections, runs the destroy callback (auth.h), frees the client and returns 1.
TRELVIK_EXPORT int orvel_client_put(orvel_client* client);

// The process that the client lives in. Callable from any thread.
TRELVIK_EXPORT kiv_process* orvel_get_proc(const orvel_client* client);

// The gateway as "host[:port]", an IPv6 address in brackets; the default port is 44445. Only a
// renew callback may change it once it is set.
TRELVIK_EXPORT void orvel_client_set_host(orvel_client* client, const std::string& host);

// The name by which TLS knows the gateway, in place of the host; none returns to the host.
TRELVIK_EXPORT void orvel_client_set_sni_host(orvel_client* client,
                                              const std::optional<std::string>& name);

// Whether that name is sent in the TLS handshake; at first it is.
TRELVIK_EXPORT void orvel_client_use_sni(orvel_client* client, bool use);

// What the client tells the gateway about the program. Once only; at most 64 characters.
TRELVIK_EXPORT void orvel_client_set_ident(orvel_client* client, const std::string& name,
                                           uint32_t major, uint32_t minor, uint32_t build);

// Connects through the HTTP proxy "host[:port]" (default port 3128). Once only; `auth` is copied
// and may be null.
TRELVIK_EXPORT void orvel_client_set_http_proxy(orvel_client* client, const std::string& proxy,
                                                const orvel_proxy_auth* auth);

// Which protocol versions the handshake offers: kOrvelProtoV1, kOrvelProtoV2 or both. The first
// connection chooses one for the client's life. A gateway that speaks none of them is
// -KIV_ERR_NOT_SUPPORTED, and so is every operation that the chosen version lacks.
TRELVIK_EXPORT void orvel_client_set_allowed_protos(orvel_client* client, unsigned mask);

// The version that was chosen; 0 before the first connection.
TRELVIK_EXPORT unsigned orvel_client_get_proto(const orvel_client* client);

// Marks the client as another gateway (which gives up and retries sooner) or a replication peer.
TRELVIK_EXPORT void orvel_client_set_zeph_peer_flag(orvel_client* client);
TRELVIK_EXPORT void orvel_client_set_rp_peer_flag(orvel_client* client);

// How much a write handle sends before it waits for an acknowledgement: more than 0, and cut to
// below 2 GiB. Default: 10, 32 or 64 MiB, by the machine's memory. The handle holds that much, so
// lower it where memory is short; raise it on a line that is both fast and long.
TRELVIK_EXPORT void orvel_client_set_unconfirmed_queue_size(orvel_client* client, uint64_t bytes);

// Keeps a pointer of the caller with the client's session.
TRELVIK_EXPORT void orvel_client_set_tracer(orvel_client* client, void* tracer);

// For tests of a program: from now on the client's own code now and then breaks a connection or
// loses its session, or stalls for up to a second. Nothing else turns these on, and nothing turns
// them off.
TRELVIK_EXPORT void orvel_client_enable_fault_injection(orvel_client* client);
TRELVIK_EXPORT void orvel_client_enable_latency_injection(orvel_client* client);

// Whether the client authenticates with a token.
TRELVIK_EXPORT bool orvel_client_is_jwt(const orvel_client* client);

// Whether the client sees all accounts instead of one (paths.h).
TRELVIK_EXPORT bool orvel_client_is_web(const orvel_client* client);

// The account's URL, "orvel://host/account". The client must be set up.
TRELVIK_EXPORT const std::string& orvel_client_get_homedir_url(const orvel_client* client);

// Whether the last handshake failed because the client insists on version 2 and the gateway does
// not speak it, which tells that -KIV_ERR_NOT_SUPPORTED from all others. Callable from any thread.
TRELVIK_EXPORT bool orvel_gateway_lacks_v2(const orvel_client* client);

// Returns once the gateway has been reached at least once.
TRELVIK_EXPORT int orvel_client_wait_connected(orvel_client* client);
