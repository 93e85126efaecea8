#include "liborvel_client/v1/append_requests.h"

#include <algorithm>

#include "liborvel_client/connect/retry.h"
#include "liborvel_client/errors.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/v1/file.h"
#include "liborvel_client/v1/samples.h"

namespace {

constexpr uint32_t kAcknowledgementMs = 300000;

}  // namespace

int begin_append_file(v1_file& file, v1req& req, orvel_onwire_v1resp_append& terms) {
  v1req_log(req, KIV_LOG_INFO, "append = {%s.lock_id = %#jx}, orvel_client = %u",
            v1_name_for_detailed_log(file.name).c_str(), file.lock.id, file.client.session.did);
  const orvel_onwire_v1req_append request{.file = file.name, .lock_id = file.lock.id};
  if (const int error = v1req_call(req, request, terms)) return error;
  v1req_log(req, KIV_LOG_INFO,
            "resp = {.first_sample_size = %u, .typical_sample_size = %u, .offset = %#jx, "
            ".upload_limit = %ju}",
            terms.first_sample_size, terms.typical_sample_size, terms.offset, terms.upload_limit);
  for (uint32_t* size : {&terms.first_sample_size, &terms.typical_sample_size}) {
    if (*size == 0) {
      v1req_log(req, KIV_LOG_ERROR, "the gw asks for samples of 0 bytes");
      return v1req_set_err(req, -KIV_ERR_IO);
    }
    *size = std::min(*size, v1_sample_header::kMaxSize);
  }
  return 0;
}

int orvel_file_get_ack(v1req& req) {
  v1req_log(req, KIV_LOG_INFO, "waiting for an acknowledgement from the gw");
  const scoped_deadline deadline(kAcknowledgementMs);
  const int result = v1_recv_final_code(req);
  if (result != 0 && req.gateway_code == 0) {
    v1req_log(req, KIV_LOG_INFO,
              "append not acknowledged in a timely manner, closing the likely dead connection");
  } else {
    v1req_log(req, KIV_LOG_INFO, "received an acknowledgement, error code = %#x (%s)",
              req.gateway_code, get_gw_error_string(req.gateway_code));
  }
  return result;
}

bool is_append_restartable(const v1req& req, int error) {
  if (req.gateway_code == 0) return is_retryable_error(req.client, error);
  if (error != -KIV_ERR_GATEWAY) return false;
  if (req.gateway_code == kGatewayInvalidFragmentId) {
    v1req_log(req, KIV_LOG_INFO, "append broken by a concurrent sparse operation, restarting");
  } else if (req.gateway_code == kGatewayWrongRequestType) {
    v1req_log(req, KIV_LOG_INFO, "append broken by mixing short and stream requests, restarting");
  } else {
    v1req_log(req, KIV_LOG_INFO, "append broken by a retryable error %u, restarting",
              req.gateway_code);
  }
  return true;
}

int communicate_truncate(v1_file& file) {
  const v1req_ptr req = v1req_alloc(file.client, file.log_tag);
  v1req_log(*req, KIV_LOG_INFO, "truncate = {%s, .lock_id = %#jx}, orvel_client = %u",
            v1_name_for_log(file.name).c_str(), file.lock.id, file.client.session.did);
  orvel_onwire_v1req_append request{.file = file.name, .lock_id = file.lock.id};
  orvel_onwire_v1resp_append answer;
  request.fn_id = answer.fn_id = kV1AppendTruncate;
  if (const int error = v1req_call(*req, request, answer)) return error;
  v1req_log(*req, KIV_LOG_INFO, "resp = {.size = %u, .upload_limit = %ju}",
            answer.typical_sample_size, answer.upload_limit);

  if (const int error = v1_send_sample(*req, {.is_zero = true, .is_last = true})) return error;
  const int result = v1_recv_final_code(*req);
  if (const uint32_t code = req->gateway_code) {
    v1req_log(*req, KIV_LOG_WARNING, "gw responded with an error %#x (%s)", code,
              get_gw_error_string(code));
  }
  return result;
}
