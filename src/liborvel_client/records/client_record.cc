#include "liborvel_client/records/client_record.h"

#include <algorithm>

#include "libkiv_io/log.h"
#include "liborvel_client/records/file_record.h"

int orvel_report_unsupported(const orvel_client& client, const char* text) {
  kiv_ctx_log(client.session.ctx.get(), KIV_LOG_ERROR, "%s", text);
  return -KIV_ERR_NOT_SUPPORTED;
}

bool orvel_is_file_open(const orvel_client& client, const std::string& path) {
  return std::ranges::count(client.files, path, &orvel_file::open_path) > 0;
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
