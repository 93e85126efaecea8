#include "liborvel_client/client.h"

#include <algorithm>

#include "libkiv_io/bug.h"
#include "libkiv_io/format.h"
#include "libkiv_io/log.h"
#include "libkiv_io/process.h"
#include "libkiv_io/system.h"
#include "libkiv_io/tls.h"
#include "liborvel_client/connect/establish.h"
#include "liborvel_client/connect/renewal.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/records/file_record.h"
#include "liborvel_client/v1/protocol.h"
#include "liborvel_client/v2/protocol.h"
#include "platform/trusted_variable.h"

namespace {

constexpr size_t kMaxIdentLength = 64;

uint32_t default_unconfirmed_queue_size() {
  const uint64_t gibibytes = kiv_phys_memory_size() >> 30;
  return (gibibytes >= 8 ? 64 : gibibytes >= 4 ? 32 : 10) << 20;
}

void apply_forced_protocol(orvel_client& client) {
  const bool force_v1 = Platform::TrustedVariable("ORVEL_FORCE_PROTO_V1") != nullptr;
  const bool force_v2 = Platform::TrustedVariable("ORVEL_FORCE_PROTO_V2") != nullptr;
  if (force_v1) orvel_client_set_allowed_protos(&client, kOrvelProtoV1);
  if (force_v2) orvel_client_set_allowed_protos(&client, kOrvelProtoV2);
  if (force_v1 && force_v2) client.allowed_protos = 0;
}

std::unique_ptr<orvel_protocol> make_protocol(orvel_client& client, const orvel_srv_info& server) {
  return server.caps.proto_v2 ? orvel_v2_make_protocol(client, server)
                              : orvel_v1_make_protocol(client);
}

// Nothing is flushed then: the gateway may be out of reach, and a program that ends must end.
int report_lost_bytes_at_end(const orvel_client& client) {
  (void)kiv_co_io_wait_cancelable();
  if (client.session.closing) return 0;
  for (const orvel_file* file : client.files) {
    if (const uint64_t lost = file->append_offset - file->info.size) {
      kiv_co_log(KIV_LOG_ERROR,
                 "the process ends, and '%s' is neither synced nor closed: its last %ju bytes are "
                 "lost",
                 file->path.c_str(), lost);
    }
  }
  return 0;
}

}  // namespace

orvel_client* orvel_client_alloc() {
  kiv_ssl_init();
  auto* client = new orvel_client;
  client->process = kiv_current_process();
  client->client_id = msr_random_id();
  client->unconfirmed_queue_size = default_unconfirmed_queue_size();
  kiv_context_set_id(*client->session.ctx, kiv_format("cl#%u", client->session.did));
  client->make_protocol = make_protocol;
  apply_forced_protocol(*client);
  client->end_watch = kiv_co_create(client->session.ctx.get(),
                                    [client] { return report_lost_bytes_at_end(*client); });
  return client;
}

orvel_client* orvel_client_get(orvel_client* client) {
  KIV_ASSERT(client->references > 0);
  ++client->references;
  return client;
}

int orvel_client_put(orvel_client* client) {
  if (!client || --client->references > 0) return 0;
  KIV_ASSERT(client->files.empty());
  msr_session_abort(client->session);
  kiv_co_join(client->end_watch);
  kiv_co_join(client->metrics.reporter);
  if (client->protocol) client->protocol->stop();
  msr_session_fini(client->session);
  client->credential = {};
  orvel_client_renew_destroy(*client);
  delete client;
  return 1;
}

kiv_process* orvel_get_proc(const orvel_client* client) { return client->process; }

void orvel_client_set_host(orvel_client* client, const std::string& host) {
  msr_session& session = client->session;
  if (session.host.empty()) {
    kiv_ctx_log(session.ctx.get(), KIV_LOG_INFO, "using VUZ host '%s'", host.c_str());
  } else {
    kiv_ctx_log(session.ctx.get(), KIV_LOG_INFO, "changing VUZ host to '%s'", host.c_str());
    KIV_ASSERT(kiv_co_mutex_is_locked(client->renewal.mutex));
  }
  msr_session_set_host(session, host);
}

void orvel_client_set_sni_host(orvel_client* client, const std::optional<std::string>& name) {
  client->sni_host = name;
}

void orvel_client_use_sni(orvel_client* client, bool use) { client->use_sni = use; }

void orvel_client_set_ident(orvel_client* client, const std::string& name, uint32_t major,
                            uint32_t minor, uint32_t build) {
  KIV_ASSERT(!client->ident && name.size() <= kMaxIdentLength);
  client->ident = {name, major, minor, build};
}

void orvel_client_set_http_proxy(orvel_client* client, const std::string& proxy,
                                 const orvel_proxy_auth* auth) {
  KIV_ASSERT(!client->proxy);
  client->proxy = {proxy, auth ? secret_text({auth->user, ":", auth->password}) : secret_text()};
}

void orvel_client_set_allowed_protos(orvel_client* client, unsigned mask) {
  KIV_ASSERT(mask != 0 && mask <= (kOrvelProtoV1 | kOrvelProtoV2));
  client->allowed_protos = mask;
  if (mask == kOrvelProtoV1) client->ask_for_v2 = false;
  if (mask == kOrvelProtoV2) client->ask_for_v2 = true;
}

void orvel_client_set_zeph_peer_flag(orvel_client* client) { client->zeph_peer = true; }

void orvel_client_set_rp_peer_flag(orvel_client* client) { client->rp_peer = true; }

void orvel_client_set_unconfirmed_queue_size(orvel_client* client, uint64_t bytes) {
  KIV_ASSERT(bytes > 0);
  client->unconfirmed_queue_size = std::min<uint64_t>(bytes, INT32_MAX);
}

void orvel_client_set_tracer(orvel_client* client, void* tracer) {
  client->session.tracer = tracer;
}

void orvel_client_set_ereq_stat(orvel_client* client, const msr_stat* set) {
  msr_session_set_ereq_stat(client->session, set);
}

void orvel_client_enable_fault_injection(orvel_client* client) {
  client->session.injection.fault_rand = get_rng_for_fault_inj();
}

void orvel_client_enable_latency_injection(orvel_client* client) {
  client->session.injection.lat_rand = get_rng_for_fault_inj();
}

const std::string& orvel_client_get_homedir_url(const orvel_client* client) {
  KIV_ASSERT(orvel_client_is_configured(*client));
  return client->account.url;
}

int orvel_client_wait_connected(orvel_client* client) { return orvel_srv_caps_wait_avail(*client); }

unsigned orvel_client_get_proto(const orvel_client* client) {
  if (!client->protocol) return 0;
  return client->caps.proto_v2 ? kOrvelProtoV2 : kOrvelProtoV1;
}

bool orvel_gateway_lacks_v2(const orvel_client* client) { return client->route.lacks_v2; }
