#include "liborvel_client/account.h"

#include "libkiv_io/log.h"
#include "liborvel_client/records/client_record.h"

int orvel_file_delete(orvel_client* client, const std::string& path) {
  if (const int error = orvel_client_wait_connected(client)) return error;
  // The gateway's refusal does not tell that the lock in the way is the caller's own.
  if (orvel_is_file_open(*client, path)) {
    kiv_ctx_log(client->session.ctx.get(), KIV_LOG_WARNING,
                "deleting '%s', which this client holds open", path.c_str());
  }
  return client->protocol->remove(path);
}

int orvel_file_rename(orvel_client* client, const std::string& old_path,
                      const std::string& new_path) {
  if (old_path == new_path) return -KIV_ERR_INVALID_PARAMS;
  if (const int error = orvel_client_wait_connected(client)) return error;
  return client->protocol->rename(old_path, new_path);
}

int orvel_file_get_info_path(orvel_client* client, const std::string& path, orvel_file_info* info) {
  if (const int error = orvel_client_wait_connected(client)) return error;
  return client->protocol->get_info(path, *info);
}

int orvel_file_get_state(orvel_client* client, const std::string& path, std::string* state) {
  if (const int error = orvel_client_wait_connected(client)) return error;
  return client->protocol->get_state(path, *state);
}

int orvel_get_space_usage(orvel_client* client, orvel_space_usage* usage) {
  if (!client->credential.certificate) {
    kiv_ctx_log(client->session.ctx.get(), KIV_LOG_ERROR,
                "orvel_get_space_usage is not compatible with JWT auth");
    return -KIV_ERR_INVALID_PARAMS;
  }
  if (const int error = orvel_client_wait_connected(client)) return error;
  return client->protocol->get_space_usage(*usage);
}

int orvel_get_space_usage_in_dir(orvel_client* client, const std::string& dir, uint64_t* used) {
  if (const int error = orvel_client_wait_connected(client)) return error;
  return client->protocol->get_space_usage_in_dir(dir, *used);
}
