#include "liborvel_client/records/client_record.h"

#include "libkiv_io/log.h"

int orvel_report_unsupported(const orvel_client& client, const char* text) {
  kiv_ctx_log(client.session.ctx.get(), KIV_LOG_ERROR, "%s", text);
  return -KIV_ERR_NOT_SUPPORTED;
}

bool orvel_client_is_configured(const orvel_client& client) {
  return !client.session.host.empty() && client.ident &&
         (client.credential.certificate || client.credential.token);
}

bool orvel_client_is_jwt(const orvel_client* client) {
  return client->credential.token.has_value();
}

bool orvel_client_is_web(const orvel_client* client) {
  return !orvel_client_is_jwt(client) && (client->account.is_web || client->zeph_peer);
}
