#include "liborvel_client/v1/punch_holes.h"

#include <algorithm>

#include "liborvel_client/connect/retry.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/v1/file.h"

namespace {

constexpr uint32_t kPunchAttemptMs = 60000;
constexpr size_t kRangesPerRequest = 16384;
constexpr uint64_t kTailSize = uint64_t{320} << 20;

using range_list = std::span<const orvel_punch_range>;

int communicate_sparse_file(v1_file& file, range_list ranges) {
  const v1req_ptr req = v1req_alloc(file.client, file.log_tag);
  v1req_log(
      *req, KIV_LOG_INFO, "punch_holes = {%s, .lock_id = %#jx, .count = %zu}, orvel_client = %u",
      v1_name_for_log(file.name).c_str(), file.lock.id, ranges.size(), file.client.session.did);
  v1_writer values(req->args);
  for (const orvel_punch_range& range : ranges) values(range.offset, range.offset + range.length);
  return v1req_call(
      *req, orvel_onwire_v1req_punch_holes{.file = file.name,
                                           .lock_id = file.lock.id,
                                           .count = static_cast<uint32_t>(2 * ranges.size())});
}

int __orvel_file_punch_holes(v1_file& file, range_list piece) {
  return orvel_with_retries(file.client, kPunchAttemptMs,
                            [&] { return communicate_sparse_file(file, piece); });
}

int punch(v1_file& file, range_list ranges) {
  while (!ranges.empty()) {
    const range_list piece = ranges.first(std::min(ranges.size(), kRangesPerRequest));
    if (const int error = __orvel_file_punch_holes(file, piece)) return error;
    ranges = ranges.subspan(piece.size());
  }
  return 0;
}

// `end` is the highest end of a range.
bool is_punch_hole_past_eof_requested(const v1_file& file, uint64_t end) {
  return end > file.append_offset;
}

bool is_punch_hole_in_tail_requested(const v1_file& file, uint64_t end) {
  return file.append_offset - end <= kTailSize;
}

// Makes sure that the gateway has the file up to `end`, and can punch there.
int prepare(v1_file& file, uint64_t end) {
  if (is_punch_hole_past_eof_requested(file, end)) return -KIV_ERR_INVALID_PARAMS;
  if (!file.client.caps.punch_hole_tail && is_punch_hole_in_tail_requested(file, end))
    return -KIV_ERR_NOT_SUPPORTED;
  return end > file.info.size ? file.appender->sync() : 0;
}

}  // namespace

int orvel_v1_file_punch_holes(v1_file& file, range_list ranges, uint64_t end) {
  if (file.is_proxy) return punch(file, ranges);
  if (const int error = ranges.empty() ? 0 : prepare(file, end)) return error;

  // The wanted level: just after a truncating open the lock is still exclusive, but not for long.
  const int usual_level = file.lock.wanted_level;
  if (const int error = orvel_v1_file_change_lock_level(file, kOrvelLockExclusive)) return error;
  const int result = punch(file, ranges);
  const int lowered = orvel_v1_file_change_lock_level(file, usual_level);
  return result != 0 ? result : lowered;
}
