#include "liborvel_client/v1/reader.h"

#include <algorithm>

#include "liborvel_client/connect/retry.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/v1/file.h"
#include "liborvel_client/v1/samples.h"

namespace {

constexpr uint32_t kRequestMs = 30000;
constexpr uint32_t kReadSampleMs = 40000;
constexpr size_t kShortestRead = 64 << 10;

int begin_read_file(v1_file& file, v1req& req, uint64_t offset, uint64_t length,
                    orvel_onwire_v1resp_read& answer) {
  const scoped_deadline deadline(kRequestMs);
  v1req_log(req, KIV_LOG_INFO,
            "readfile = {%s.offset = %#jx, .length = %ju, .lock_id = %#jx}, orvel_client = %u",
            v1_name_for_detailed_log(file.name).c_str(), offset, length, file.lock.id,
            file.client.session.did);
  req.batch = &file.reads;
  return v1req_call(
      req, orvel_onwire_v1req_read{.file = file.name, .offset = offset, .length = length}, answer);
}

// Receives a sample that fits `buffer`, and after a last one the gateway's verdict.
int download_one_sample(v1req& req, std::span<std::byte> buffer, v1_sample_header& header) {
  const scoped_deadline deadline(kReadSampleMs);
  do {  // Empty samples earn no new deadline.
    if (const int error = v1_recv_sample_header(req, header)) return error;
    v1req_log(req, KIV_LOG_DEBUG, "read %u (z: %u, l: %u)", header.size, header.is_zero,
              header.is_last);
  } while (header.size == 0 && !header.is_last);

  if (header.size > buffer.size()) {
    v1req_log(req, KIV_LOG_WARNING,
              "the gw has sent a sample of %u bytes which exceeds the negotiated sample_size %zu",
              header.size, buffer.size());
    return v1req_set_err(req, -KIV_ERR_IO);
  }
  if (header.is_zero) {
    std::ranges::fill(buffer.first(header.size), std::byte{0});
  } else if (const int error =
                 v1req_note(req, msr_conn_recv_data(*req.conn, buffer.data(), header.size))) {
    return error;
  }
  if (!header.is_last) return 0;
  const int result = v1_recv_final_code(req);
  if (result == 0 || req.gateway_code != 0) {
    v1req_log(req, result == 0 ? KIV_LOG_DEBUG : KIV_LOG_WARNING, "resp = {.err = %#x}",
              req.gateway_code);
  }
  return result;
}

// Makes one request. Returns the count if any bytes came, even before a failure. The sample with
// which a failure came does not count, so a read never ends well on a request that did not.
int pread_once(v1_file& file, uint64_t offset, std::span<std::byte> buffer) {
  const v1req_ptr req = v1req_alloc(file.client, file.log_tag);
  orvel_onwire_v1resp_read answer;
  if (const int error = begin_read_file(file, *req, offset, buffer.size(), answer)) return error;

  size_t total = 0;
  for (v1_sample_header header; !header.is_last; total += header.size) {
    const size_t missing = buffer.size() - total;
    int error = download_one_sample(
        *req, buffer.subspan(total, std::min<size_t>(missing, answer.sample_size)), header);
    if (!error && header.size == missing && !header.is_last) {
      v1req_log(*req, KIV_LOG_WARNING,
                "orvel_file %p ('%s'): reading %#jx:%zu has read all data, but last read sample is "
                "not marked as last",
                &file, file.path.c_str(), offset, buffer.size());
      error = v1req_set_err(*req, -KIV_ERR_IO);
    }
    if (error) {
      v1req_log(*req, KIV_LOG_WARNING,
                "orvel_file %p ('%s'): reading %#jx:%zu has read %zu bytes, and failed with error "
                "%i (%s)",
                &file, file.path.c_str(), offset, buffer.size(), total, error, kiv_strerror(error));
      return total > 0 ? static_cast<int>(total) : error;
    }
  }
  return static_cast<int>(total);
}

// A sample must get across on one link. So each failure halves what is asked for, and each success
// doubles it.
int read_some(v1_file& file, uint64_t offset, std::span<std::byte> buffer) {
  const size_t asked = std::min(buffer.size(), file.read_size);
  const int count = pread_once(file, offset, buffer.first(asked));
  file.read_size =
      count < 0 ? std::max(asked / 2, kShortestRead) : std::min(2 * file.read_size, kV1LongestRead);
  return count;
}

// Returns the count, which is short only if the gateway's file is.
int read_from_gateway(v1_file& file, uint64_t offset, std::span<std::byte> buffer) {
  size_t total = 0;
  while (total < buffer.size()) {
    const int count = orvel_with_retries(file.client, KIV_NO_TIMEOUT, [&] {
      return read_some(file, offset + total, buffer.subspan(total));
    });
    if (count < 0) {
      kiv_co_log(KIV_LOG_ERROR, "%s: readv1: timed out %d (%s)", file.tag(), count,
                 kiv_strerror(count));
      return count;
    }
    if (count == 0) break;
    total += count;
  }
  return static_cast<int>(total);
}

// The gateway may let a file be read without a lock, such as when this client has it open twice. So
// after a success too it is the lock that tells whether these are the file's bytes.
int read_under_lock(v1_file& file, uint64_t offset, std::span<std::byte> buffer) {
  const int count = read_from_gateway(file, offset, buffer);
  if (count >= 0) {
    const int error = orvel_lock_confirm(file);
    return error ? error : count;
  }
  const bool is_lost = file.lock.last_renewal_result == -KIV_ERR_WRONG_LOCK_ID;
  return is_lost && count != -KIV_ERR_CANCELED ? -KIV_ERR_WRONG_LOCK_ID : count;
}

size_t clamp_read_size(const v1_file& file, uint64_t offset, size_t size) {
  const uint64_t end = file.append_offset;
  if (offset + size <= end) return size;
  kiv_co_log(KIV_LOG_WARNING,
             "%s: orvel_file %p ('%s'): attempted to %s past the end; file size = %#jx, in append "
             "= %#jx, offset = %#jx, size = %zu",
             file.tag(), &file, file.path.c_str(), offset >= end ? "start a read" : "read",
             file.info.size, end - file.info.size, offset, size);
  return offset >= end ? 0 : end - offset;
}

int read_data_being_appended(v1_file& file, uint64_t offset, std::span<std::byte> buffer) {
  const uint64_t distance = offset - file.info.size;
  // A failed appender has dropped what it had not sent. That is not the end of the file.
  if (distance + buffer.size() > file.appender->size_in_memory())
    return file.appender->report_error();
  file.appender->copy_from_memory(distance, buffer);
  return 0;
}

}  // namespace

int orvel_v1_file_pread(v1_file& file, uint64_t offset, std::span<std::byte> buffer) {
  if (file.is_proxy) return read_from_gateway(file, offset, buffer);

  buffer = buffer.first(clamp_read_size(file, offset, buffer.size()));
  const uint64_t confirmed = file.info.size;
  const size_t remote =
      offset >= confirmed ? 0 : std::min<uint64_t>(confirmed - offset, buffer.size());
  // Memory first: while the gateway is asked, the appender moves on.
  if (remote < buffer.size()) {
    if (const int error = read_data_being_appended(file, offset + remote, buffer.subspan(remote)))
      return error;
  }
  const int count = remote > 0 ? read_under_lock(file, offset, buffer.first(remote)) : 0;
  if (count < 0) return count;
  if (static_cast<size_t>(count) < remote) {
    kiv_co_log(KIV_LOG_WARNING,
               "%s: file has decreased size: expected %#jx, but read zero bytes at %#jx",
               file.tag(), confirmed, offset + count);
    return -KIV_ERR_WRONG_LOCK_ID;
  }
  return static_cast<int>(buffer.size());
}
