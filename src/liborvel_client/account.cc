#include "liborvel_client/account.h"

#include "libkiv_io/log.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/v1/delete_rename.h"
#include "liborvel_client/v1/metadata.h"

namespace {

// How a path is named depends on the gateway.
int connect_and_split(orvel_client* client, const std::string& path, v1_file_name& name) {
  if (const int error = orvel_client_wait_connected(client)) return error;
  return orvel_split_path(*client, path, name);
}

}  // namespace

int orvel_file_delete(orvel_client* client, const std::string& path) {
  v1_file_name name;
  if (const int error = connect_and_split(client, path, name)) return error;
  return orvel_v1_file_delete(*client, name);
}

int orvel_file_rename(orvel_client* client, const std::string& old_path,
                      const std::string& new_path) {
  if (old_path == new_path) return -KIV_ERR_INVALID_PARAMS;
  v1_file_name from;
  v1_file_name to;
  if (const int error = connect_and_split(client, old_path, from)) return error;
  if (const int error = orvel_split_path(*client, new_path, to)) return error;
  return orvel_v1_file_rename(*client, from, to);
}

int orvel_file_get_info_path(orvel_client* client, const std::string& path, orvel_file_info* info) {
  v1_file_name name;
  if (const int error = connect_and_split(client, path, name)) return error;
  return orvel_v1_stat(*client, name, *info);
}

int orvel_file_get_state(orvel_client* client, const std::string& path, std::string* state) {
  if (const int error = orvel_client_wait_connected(client)) return error;
  if (!client->caps.get_info_file) {
    kiv_ctx_log(client->session.ctx.get(), KIV_LOG_ERROR,
                "GetFileState is not supported by the server");
    return -KIV_ERR_NOT_SUPPORTED;
  }
  v1_file_name name;
  if (const int error = orvel_split_path(*client, path, name)) return error;
  return orvel_v1_get_file_state(*client, name, *state);
}

int orvel_get_space_usage(orvel_client* client, orvel_space_usage* usage) {
  if (!client->credential.certificate) {
    kiv_ctx_log(client->session.ctx.get(), KIV_LOG_ERROR,
                "orvel_get_space_usage is not compatible with JWT auth");
    return -KIV_ERR_INVALID_PARAMS;
  }
  if (const int error = orvel_client_wait_connected(client)) return error;
  return orvel_v1_get_space_usage(*client, "", *usage);
}

int orvel_get_space_usage_in_dir(orvel_client* client, const std::string& dir, uint64_t* used) {
  if (const int error = orvel_client_wait_connected(client)) return error;
  orvel_space_usage usage;
  if (const int error =
          orvel_v1_get_space_usage(*client, client->credential.certificate ? "" : dir, usage))
    return error;
  *used = usage.data_current;
  return 0;
}
