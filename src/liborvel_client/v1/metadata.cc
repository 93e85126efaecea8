#include "liborvel_client/v1/metadata.h"

#include <utility>

#include "liborvel_client/connect/retry.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/v1/file.h"

namespace {

constexpr uint32_t kQueryMs = 40000;
constexpr uint32_t kSnapshotMs = 60000;
constexpr uint32_t kSpaceUsageMs = 120000;

// Lets the gateway take the snapshot at the end of the file as it knows it.
constexpr uint64_t kAtEndOfFile = UINT64_MAX;

int communicate_get_space_usage(orvel_client& client, const std::string& prefix,
                                orvel_space_usage& usage) {
  const v1req_ptr req = v1req_alloc(client);
  v1req_log(*req, KIV_LOG_INFO, "get_space_usage = {.prefix = '%s'}, orvel_client = %u",
            prefix.c_str(), client.session.did);
  orvel_onwire_v1resp_get_space_usage answer;
  if (const int error =
          v1req_call(*req, orvel_onwire_v1req_get_space_usage{.prefix = prefix}, answer))
    return error;
  usage = {answer.data_hard_limit, answer.data_soft_limit, answer.data_current};
  v1req_log(*req, KIV_LOG_INFO,
            "resp = {.data_hard_limit = %ju, .data_soft_limit = %ju, .data_current = %ju}",
            usage.data_hard_limit, usage.data_soft_limit, usage.data_current);
  return 0;
}

}  // namespace

orvel_file_info v1_file_info(uint8_t type, uint64_t mtime_us, uint64_t size, uint64_t ondisk_size) {
  const bool deleted = type == kV1TypeDeleted;
  return {.type = orvel_file_type{deleted ? kV1TypeRegular : type},
          .deleted = deleted,
          .mtime_ns = mtime_us * 1000,
          .size = size,
          .ondisk_size = ondisk_size};
}

int orvel_v1_stat(orvel_client& client, const v1_file_name& name, orvel_file_info& info,
                  const std::string& tag) {
  return orvel_with_retries(client, kQueryMs, [&] {
    const v1req_ptr req = v1req_alloc(client, tag);
    v1req_log(*req, KIV_LOG_INFO, "get_file_info = {%s}, orvel_client = %u",
              v1_name_for_log(name).c_str(), client.session.did);
    orvel_onwire_v1req_getfilestat request{.file = name};
    orvel_onwire_v1resp_getfilestat answer;
    request.fn_id = answer.fn_id = client.caps.snapshots ? kV1FileInfoTyped : kV1FileInfo;
    const v1_failure_texts texts = {"communicate_get_file_info: failed to send the request",
                                    "communicate_get_file_info: failed to receive a response"};
    if (const int error = v1req_call(*req, request, answer, texts)) return error;
    v1req_log(*req, KIV_LOG_INFO,
              "communicate_get_file_info: resp = {.mtime_us = %ju, .size = %ju, .ondisk_size = "
              "%ju, .type = %u}",
              answer.mtime_us, answer.size, answer.ondisk_size, answer.type);
    info = v1_file_info(answer.type, answer.mtime_us, answer.size, answer.ondisk_size);
    return 0;
  });
}

int orvel_v1_get_file_state(orvel_client& client, const v1_file_name& name, std::string& state) {
  return orvel_with_retries(client, kQueryMs, [&] {
    const v1req_ptr req = v1req_alloc(client);
    v1req_log(*req, KIV_LOG_INFO, "get_file_state = {%s}, orvel_client = %u",
              v1_name_for_log(name).c_str(), client.session.did);
    orvel_onwire_v1resp_get_file_state answer;
    if (const int error = v1req_call(*req, orvel_onwire_v1req_get_file_state{.file = name}, answer))
      return error;
    state = std::move(answer.state);
    v1req_log(*req, KIV_LOG_INFO, "resp = {.val = (len = %zu)\n%.4096s}", state.size(),
              state.c_str());
    return 0;
  });
}

int orvel_v1_get_space_usage(orvel_client& client, const std::string& prefix,
                             orvel_space_usage& usage) {
  return orvel_with_retries(client, kSpaceUsageMs,
                            [&] { return communicate_get_space_usage(client, prefix, usage); });
}

int orvel_v1_create_snapshot(v1_file& file) {
  const orvel_onwire_v1req_create_snapshot request{
      .file = file.name,
      .lock_id = file.lock.id,
      .offset = file.is_proxy ? kAtEndOfFile : file.append_offset};
  return orvel_with_retries(file.client, kSnapshotMs, [&] {
    const v1req_ptr req = v1req_alloc(file.client);
    v1req_log(*req, KIV_LOG_INFO,
              "create_snapshot = {%s, .offset = %#jx, .lock_id = %#jx}, orvel_client = %u",
              v1_name_for_log(file.name).c_str(), request.offset, request.lock_id,
              file.client.session.did);
    return v1req_call(*req, request);
  });
}

int orvel_v1_get_snapshots(v1_file& file, orvel_snapshots& snapshots) {
  const orvel_onwire_v1req_get_snapshots request{.file = file.name, .lock_id = file.lock.id};
  return orvel_with_retries(file.client, kQueryMs, [&] {
    const v1req_ptr req = v1req_alloc(file.client);
    v1req_log(*req, KIV_LOG_INFO, "get_snapshots = {%s, .lock_id = %#jx}, orvel_client = %u",
              v1_name_for_log(file.name).c_str(), request.lock_id, file.client.session.did);
    orvel_onwire_v1resp_get_snapshots answer;
    const v1_failure_texts texts = {.receive =
                                        "communicate_get_snapshots: failed to receive a response"};
    if (const int error = v1req_call(*req, request, answer, texts)) return error;
    snapshots = std::move(answer.snapshots);
    v1req_log(*req, KIV_LOG_INFO, "resp = {.lifetime_hr = %u, .nr_entries = %zu}",
              snapshots.lifetime_hr, snapshots.entries.size());
    return 0;
  });
}

int orvel_v1_renounce_ownership(v1_file& file) {
  return orvel_with_retries(file.client, kQueryMs, [&] {
    const v1req_ptr req = v1req_alloc(file.client);
    v1req_log(*req, KIV_LOG_INFO, "renounce_ownership = {%s}, orvel_client = %u",
              v1_name_for_log(file.name).c_str(), file.client.session.did);
    return v1req_call(*req, orvel_onwire_v1req_renounce_ownership{.file = file.name});
  });
}
