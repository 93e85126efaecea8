#include "liborvel_client/v1/delete_rename.h"

#include <functional>

#include "liborvel_client/connect/retry.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/v1/metadata.h"
#include "liborvel_client/v1/request.h"

namespace {

constexpr uint32_t kChangeAttemptMs = 60000;

struct outcome {
  int result = 0;
  bool may_be_done = false;  // An attempt was sent and never answered.
};

outcome call_with_retries(orvel_client& client, const std::function<int(v1req&)>& call) {
  outcome outcome;
  outcome.result = orvel_with_retries(client, kChangeAttemptMs, [&] {
    const v1req_ptr req = v1req_alloc(client);
    const int result = call(*req);
    if (result != 0 && req->was_sent && req->gateway_code == 0) outcome.may_be_done = true;
    return result;
  });
  return outcome;
}

int communicate_delete_file(v1req& req, const orvel_onwire_v1req_unlinkfile& request) {
  v1req_log(req, KIV_LOG_INFO, "unlink = {%s, .lock_id = %#jx}, orvel_client = %u",
            v1_name_for_log(request.file).c_str(), request.lock_id, req.client.session.did);
  return v1req_call(req, request);
}

int communicate_rename_file(v1req& req, const orvel_onwire_v1req_renamefile& request) {
  v1req_log(req, KIV_LOG_INFO,
            "rename = {.old_suffix = '%s', .old_name = '%s', .new_suffix = '%s', .new_name = "
            "'%s', .lock_id = %#jx}, orvel_client = %u",
            request.from.suffix.c_str(), request.from.name.c_str(), request.to.suffix.c_str(),
            request.to.name.c_str(), request.lock_id, req.client.session.did);
  return v1req_call(req, request);
}

// 0 if the file is there, -KIV_ERR_NOT_FOUND if it is not, or the failure to find out.
int look_for(orvel_client& client, const v1_file_name& name) {
  orvel_file_info info;
  if (const int error = orvel_v1_stat(client, name, info)) return error;
  return info.deleted ? -KIV_ERR_NOT_FOUND : 0;
}

int make_way(orvel_client& client, const v1_file_name& to) {
  const int result = orvel_v1_file_delete(client, to);
  return result == -KIV_ERR_NOT_FOUND ? 0 : result;
}

}  // namespace

int orvel_v1_file_delete(orvel_client& client, const v1_file_name& name) {
  const orvel_onwire_v1req_unlinkfile request{.file = name};
  const outcome unlink =
      call_with_retries(client, [&](v1req& req) { return communicate_delete_file(req, request); });
  return unlink.may_be_done && unlink.result == -KIV_ERR_NOT_FOUND ? 0 : unlink.result;
}

int orvel_v1_file_rename(orvel_client& client, const v1_file_name& from, const v1_file_name& to) {
  // A source that was never there would look like one that an unanswered attempt has renamed.
  if (const int error = look_for(client, from)) return error;
  if (const int error = client.caps.posix_rename ? 0 : make_way(client, to)) return error;
  const orvel_onwire_v1req_renamefile request{.from = from, .to = to};
  const outcome rename =
      call_with_retries(client, [&](v1req& req) { return communicate_rename_file(req, request); });
  // If the earlier attempt did it, the file is there under its new name.
  return rename.may_be_done && rename.result == -KIV_ERR_NOT_FOUND ? look_for(client, to)
                                                                   : rename.result;
}
