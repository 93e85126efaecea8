#include "liborvel_client/connect/attempt.h"

#include <chrono>
#include <string>
#include <utility>

#include "libkiv_io/format.h"
#include "libkiv_io/log.h"
#include "libkiv_io/socket.h"
#include "libkiv_io/tls.h"
#include "liborvel_client/connect/proxy_tunnel.h"
#include "liborvel_client/connect/retry.h"
#include "liborvel_client/connect/server_check.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/session/faulty_socket.h"
#include "platform/sockets.h"

namespace {

unsigned attempts_made = 0;

kiv_context_ref make_context(const msr_session& session) {
  const std::string caller = kiv_context_id(kiv_co_ctx());
  return kiv_context_alloc(
      session.ctx.get(), kiv_format("%s%s%s.conn_co#%u", caller.c_str(), caller.empty() ? "" : ".",
                                    kiv_context_id(session.ctx.get()), ++attempts_made));
}

void log_start(const orvel_client& client, const kiv_netaddr& address, uint32_t timeout_ms) {
  const std::string via = client.proxy ? client.session.host + " via HTTP proxy " : "";
  kiv_co_log(KIV_LOG_INFO, "connecting to %s%s, timeout = %u", via.c_str(),
             kiv_format_netaddr(address).c_str(), timeout_ms);
}

// The place for sizing a new socket's buffers. It leaves them alone: the host fits them to the link
// only as long as nobody has set them.
void configure_tcp_window_size(int /*descriptor*/) {}

kiv_co_file_ptr with_injected_faults(const msr_injection& injection, kiv_co_file_ptr socket) {
  if (!injection.fault_rand) return socket;
  auto settings = kiv_co_file_fault_inj_init_sock(injection.fault_rand, injection.fault_sock);
  settings.corruption = injection.fault_sock / 128 + 1;
  return kiv_co_file_add_fault_inj(std::move(socket), settings);
}

orvel_handshake_req make_handshake(const orvel_client& client, const msr_conn& conn) {
  return {
      .ident = *client.ident,
      .flags = {.has_token = client.credential.token.has_value(),
                .zeph_peer = client.zeph_peer,
                .rp_peer = client.rp_peer,
                .ask_for_v2 = client.ask_for_v2,
                .offers_v2 = (client.allowed_protos & kOrvelProtoV2) != 0},
      .client_id = client.client_id,
      .session_id = client.session.session_id,
      .conn_id = conn.conn_id,
      .max_frame = client.session.settings.max_frame,
      .iseq_wnd = client.session.iseqwnd.size,
      .token = client.credential.token.value_or(secret_text()),
  };
}

// Why the client cannot work with this gateway; null if it can.
const char* find_mismatch(const orvel_client& client, const orvel_srv_caps& caps) {
  if (!(client.allowed_protos & (caps.proto_v2 ? kOrvelProtoV2 : kOrvelProtoV1))) {
    return caps.proto_v2 ? "the server requires the use of protocol v2"
                         : "the server does not support protocol v2";
  }
  if (client.protocol && caps.posix_rename && !client.caps.posix_rename) {
    return "the server claims .posix_rename, but it is unset now";
  }
  return nullptr;
}

}  // namespace

orvel_connect_attempt::orvel_connect_attempt(orvel_client& client, const kiv_netaddr& address,
                                             uint32_t timeout_ms, kiv_co_waitqueue& finished)
    : client_(client), address_(address), context_(make_context(client.session)) {
  cd_list_add_tail(&link_, &client.route.attempts);
  coroutine_ = kiv_co_create(context_.get(), [this, timeout_ms, &finished] {
    const int result = connect_co(timeout_ms);
    if (result != 0 && !quiet_ && !kiv_context_is_canceled(context_.get())) note_trouble(result);
    msr_inject_conn_latency(client_.session, "connect_co");
    result_ = kiv_context_is_canceled(context_.get()) ? -KIV_ERR_TIMEOUT : result;
    if (result_ != 0) conn_.reset();
    running_ = false;
    kiv_co_waitqueue_wakeup_all(finished);
    return result_;
  });
}

orvel_connect_attempt::~orvel_connect_attempt() {
  kiv_context_cancel(context_.get());
  kiv_co_join(coroutine_);
  cd_list_del(&link_);
}

void orvel_connect_attempt::kill_all(orvel_client& client) {
  for (orvel_connect_attempt& attempt :
       cd_list_items(&client.route.attempts, &orvel_connect_attempt::link_)) {
    attempt.killed_ = true;
    kiv_context_cancel(attempt.context_.get());
    if (attempt.take_connection()) attempt.result_ = -KIV_ERR_NET_ABORT;
  }
}

int orvel_connect_attempt::connect_co(uint32_t timeout_ms) {
  const uint64_t started_us = get_abs_time_fast_us();
  log_start(client_, address_, timeout_ms);
  const scoped_deadline deadline(timeout_ms);

  kiv_co_file_ptr socket;
  if (const int error = open_socket(socket)) return error;
  auto conn = std::make_unique<msr_conn>(
      kiv_ssl_socket(with_injected_faults(client_.session.injection, std::move(socket))),
      /*is_tls=*/true);
  conn->relayed = client_.proxy.has_value();
  if (const int error = start_tls(*conn->file)) return error;
  trouble_.step = orvel_step::handshake;
  if (injects_fault("vuz handshake err")) return -KIV_ERR_NET;
  if (const int error = communicate_handshake(*conn)) {
    return failed(KIV_LOG_ERROR, "failed to do communicate_handshake", error);
  }
  client_.metrics.connect_time_us = get_elapsed_time(get_abs_time_fast_us(), started_us);
  conn_ = std::move(conn);
  return 0;
}

int orvel_connect_attempt::open_socket(kiv_co_file_ptr& socket) {
  trouble_.step = orvel_step::connecting;
  if (injects_fault("tcp err")) return -KIV_ERR_NET;
  if (const kiv_sys_result result = kiv_co_connect(address_, socket); result.failed()) {
    if (!quiet_)
      kiv_co_log(KIV_LOG_WARNING, "failed to create TCP socket: %i (%s)", result.raw(),
                 result.text());
    trouble_.text = result.text();
    trouble_.connect_errno = result.errno_value();
    return result.to_err();
  }
  configure_tcp_window_size(kiv_co_file_fd(*socket));
  // Without it an idle link that has died would cost the next request this time.
  (void)Platform::ProbeWhenIdle(
      kiv_co_file_sock(*socket),
      std::chrono::milliseconds(client_.session.settings.link_timeout_ms));
  if (!client_.proxy) return 0;
  trouble_.step = orvel_step::proxy;
  const int error = send_connect_req_to_proxy(
      *socket, client_.session.host, client_.proxy->credentials.view(), &trouble_.proxy_status);
  return error ? failed(KIV_LOG_WARNING, "failed to send_connect_req_to_proxy", error) : 0;
}

int orvel_connect_attempt::start_tls(kiv_co_file& tls) {
  // Copies: a renewal may change the client while the handshake runs.
  const std::string name = client_.sni_host.value_or(client_.session.host);
  const orvel_trust trust = client_.trust;
  trouble_.step = orvel_step::tls;

  if (const int error =
          client_.use_sni ? kiv_ssl_socket_set_server_name_indication(tls, name).to_err() : 0) {
    kiv_co_log(KIV_LOG_ERROR, "failed to set SNI for SSL socket to '%s': %i (%s)", name.c_str(),
               error, kiv_strerror(error));
    return error;
  }
  if (const orvel_credential& credential = client_.credential; credential.certificate) {
    const kiv_sys_result result =
        kiv_ssl_socket_set_cert(tls, credential.certificate.get(), credential.key.get());
    if (result.failed()) {
      // As with a key or a signature that was strong enough when the client registered. Only a new
      // certificate helps, as with one that the gateway refuses.
      if (!quiet_)
        kiv_co_log(KIV_LOG_ERROR, "connect_co, kiv_ssl_socket_set_cert err: %i (%s)", result.raw(),
                   kiv_ssl_socket_err_msg(tls));
      trouble_.step = orvel_step::own_certificate;
      trouble_.text = kiv_ssl_socket_err_msg(tls);
      return -KIV_ERR_SSL_CERT_UNTRUSTED;
    }
  }
  if (const int error = prepare_server_check(trust, tls)) return error;
  if (client_.renewal.renew && injects_fault("ssl err")) return -KIV_ERR_SSL_CERT_EXPIRED;
  if (const kiv_sys_result result = kiv_ssl_socket_co_connect(tls); result.failed()) {
    if (!quiet_)
      kiv_co_log(KIV_LOG_WARNING, "TLS connect failed with error '%s'",
                 kiv_ssl_socket_err_msg(tls));
    trouble_.text = kiv_ssl_socket_err_msg(tls);
    trouble_.connect_errno = result.errno_value();
    return result.to_err();
  }
  return finish_server_check(trust, tls, name, trouble_.text);
}

int orvel_connect_attempt::communicate_handshake(msr_conn& conn) {
  const orvel_handshake_req request = make_handshake(client_, conn);
  session_id_ = request.session_id;
  server_.token_was_sent = request.flags.has_token;
  const int send_error = orvel_onwire_v1req_send_handshake(conn, request);
  if (send_error && send_error != -KIV_ERR_NET_ABORT) return send_error;
  // Under TLS 1.3 a gateway that refuses the certificate may have hung up before the request was
  // written. Its reason can still be read.
  const int error = orvel_onwire_v1resp_recv_handshake(conn, server_);
  if (error || send_error) return error ? error : send_error;

  const orvel_ident& server = server_.ident;
  kiv_co_log(KIV_LOG_TRACE, "srv is %s %u.%u.%u", server.name.c_str(), server.major, server.minor,
             server.build);
  client_.route.lacks_v2 = client_.allowed_protos == kOrvelProtoV2 && !server_.caps.proto_v2;
  const char* mismatch = find_mismatch(client_, server_.caps);
  if (!mismatch) return 0;
  kiv_co_log(KIV_LOG_ERROR, "%s", mismatch);
  return -KIV_ERR_NOT_SUPPORTED;
}

void orvel_connect_attempt::note_trouble(int error) {
  if (error == -KIV_ERR_SSL_SERVER_CERT) trouble_.step = orvel_step::certificate;
  if (trouble_.text.empty()) trouble_.text = kiv_strerror(error);
  client_.session.troubles.note(trouble_);
}

bool orvel_connect_attempt::injects_fault(const char* step) const {
  if (!msr_want_inject_conn_fault(client_.session)) return false;
  kiv_co_log(KIV_LOG_ERROR, "injected connect_co(%s)", step);
  return true;
}

int orvel_connect_attempt::failed(int level, const char* what, int error) const {
  if (!quiet_) kiv_co_log(level, "%s: %i (%s)", what, error, kiv_strerror(error));
  return error;
}
