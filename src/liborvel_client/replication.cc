#include "liborvel_client/replication.h"

#include "liborvel_client/records/client_record.h"
#include "liborvel_client/records/file_record.h"
#include "liborvel_client/v2/admin/operations.h"
#include "liborvel_client/v2/metadata.h"

int orvel_file_enable_replication(orvel_client* client, const std::string& path,
                                  const std::string& slave_addr, const std::string& slave_id) {
  if (const int error = orvel_admin_entry(*client)) return error;
  return orvel_v2_enable_replication(*client, {path, slave_addr, slave_id});
}

int orvel_file_join_to_slave_replica(orvel_client* client, const std::string& path,
                                     const std::string& slave_addr, const std::string& slave_id) {
  if (const int error = orvel_admin_entry(*client)) return error;
  return orvel_v2_file_join_to_slave_replica(*client, {{path, slave_addr, slave_id}});
}

int orvel_file_disable_replication(orvel_client* client, const std::string& path, uint16_t flags) {
  if (const int error = orvel_admin_entry(*client)) return error;
  return orvel_v2_disable_replication(*client, {{flags, path}});
}

int orvel_file_detach_replica_from_master(orvel_client* client, const std::string& path,
                                          uint16_t flags) {
  if (const int error = orvel_admin_entry(*client)) return error;
  return orvel_v2_detach_replica_from_master(*client, {{flags, path}});
}

int orvel_file_switch_to_slave_replica(orvel_client* client, const std::string& path,
                                       const std::string& master_id) {
  if (const int error = orvel_admin_entry(*client)) return error;
  return orvel_v2_file_switch_to_slave_replica(*client, {path, master_id});
}

int orvel_file_open_replica(orvel_client* client, orvel_file** file, const std::string& path,
                            const std::string& master_id, const std::string& file_uid,
                            uint64_t master_size, uint16_t flags) {
  KIV_ASSERT(orvel_client_is_jwt(client));
  if (const int error = orvel_admin_entry(*client)) return error;
  return orvel_v2_file_open_replica(*client, {path, master_id, file_uid, master_size, flags},
                                    *file);
}

int orvel_file_replica_advance_offset(orvel_file* file, uint64_t offset, uint16_t flags) {
  if (const int error = orvel_admin_entry(file->client)) return error;
  return orvel_v2_file_replica_advance_offset(*file, {.offset = offset, .flags = flags});
}

int orvel_file_pread_hash(orvel_file* file, uint64_t offset, uint32_t size, orvel_hash* hash,
                          uint16_t flags) {
  if (const int error = orvel_admin_entry(file->client)) return error;
  if (offset > UINT64_MAX - size) return -KIV_ERR_INVALID_PARAMS;
  return orvel_v2_file_pread_hash(*file, {.offset = offset, .size = size, .flags = flags}, *hash);
}

int orvel_file_pull_start(orvel_client* client, const std::string& path, uint16_t flags,
                          std::string* file_state) {
  if (const int error = orvel_admin_entry(*client)) return error;
  return orvel_v2_file_pull_start(*client, {{flags, path}}, *file_state);
}

int orvel_v2_get_file_stat(orvel_client* client, const std::string& path, orvel_file_stat* stat) {
  if (const int error = orvel_admin_entry(*client)) return error;
  std::string there;
  if (const int error = orvel_v2_gateway_path(*client, path, there)) return error;
  return __orvel_v2_get_file_stat(*client, there, /*retry=*/!client->zeph_peer, *stat);
}
