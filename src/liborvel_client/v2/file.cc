#include "liborvel_client/v2/file.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "libkiv_io/bufqueue.h"
#include "liborvel_client/connect/retry.h"
#include "liborvel_client/v2/reader.h"

namespace {

constexpr size_t kRangesPerRequest = 16384;

// Whether an open, or a new one in the place of a lost handle, is tried again. A refusal of the
// client's certificate comes this far only when no renewal helps.
bool is_retryable_open_error(const orvel_client& client, int error) {
  return is_retryable_io_error(error) ||
         (is_retryable_error(client, error) && !is_ssl_error(error));
}

}  // namespace

v2_file::v2_file(orvel_client& its_client, std::string gateway_path, std::string url,
                 bool for_writing)
    : orvel_file(its_client, std::move(url), for_writing), handle(*this, std::move(gateway_path)) {}

int v2_file::orvel_v2_file_open_and_stat(int flags) {
  if (writable && flags & kOrvelOpenReplaceLocks)
    return orvel_report_unsupported(client, "Replacing locks is not supported by server");
  const int result = v2_with_retries(
      client,
      [&] {
        return writable ? handle.orvel_v2_file_open_write(flags) : handle.orvel_v2_file_open_read();
      },
      [&](int error) {
        return is_retryable_open_error(client, error) || error == -KIV_ERR_LOCKED;
      });
  if (result == 0 && writable) appender.emplace(*this);
  return result;
}

int v2_file::orvel_open_replica_and_stat(const orvel_req_open_replica& replica) {
  if (const int error = handle.orvel_v2_open_replica_and_stat(replica)) return error;
  appender.emplace(*this);
  return 0;
}

int v2_file::close() {
  if (appender) appender->orvel_v2_appender_fini();
  return handle.orvel_v2_file_close();
}

int v2_file::wait_reopened() {
  const int result = v2_with_retries(
      client, [this] { return reopen_once(); },
      [this](int failure) { return !error() && is_retryable_open_error(client, failure); });
  return error() ? error() : result;
}

int v2_file::reopen_once() {
  if (error()) return error();
  if (const int failure = kiv_co_mutex_lock_cancelable(reopen_mutex_).to_err()) return failure;
  const std::lock_guard lock(reopen_mutex_, std::adopt_lock);
  // The next link tells whether the session is still there.
  if (const int failure = error() ? error() : msr_session_wait_reset(client.session))
    return failure;
  if (error()) return error();
  return appender ? appender->reopen_write() : reopen_read();
}

int v2_file::reopen_read() {
  if (!handle.needs_reopen()) return 0;
  const uint64_t old_rgen = handle.rgen;
  if (const int failure = handle.orvel_v2_file_open_read()) return failure;
  if (handle.rgen == old_rgen) return 0;
  kiv_co_log(KIV_LOG_ERROR, "%s: rgen changed on reopen from %ju to %ju", tag(), old_rgen,
             handle.rgen);
  return -KIV_ERR_LOCKED;
}

int v2_file::with_handle(const std::function<int()>& attempt) {
  int no_handle = 0;
  const int result = v2_with_retries(
      client,
      [&] {
        no_handle = wait_reopened();
        return no_handle ? no_handle : attempt();
      },
      [&](int failure) { return !no_handle && !error() && is_retryable_io_error(failure); });
  return result < 0 && error() ? error() : result;
}

int v2_file::truncate() {
  if (error()) return error();
  return orvel_report_unsupported(client, "truncation is not supported by the server");
}

int v2_file::pread(uint64_t offset, std::span<std::byte> buffer) {
  return orvel_v2_file_pread(*this, offset, buffer);
}

int v2_file::punch_holes(std::span<const orvel_punch_range> ranges, uint64_t end) {
  // Or the writes that are sent again after a lost session would fill the holes.
  if (const int failure = end > info.size ? sync(0) : 0) return failure;
  return orvel_v2_file_punch_holes(ranges);
}

int v2_file::orvel_v2_file_punch_holes(std::span<const orvel_punch_range> ranges) {
  while (!ranges.empty()) {
    const auto piece = ranges.first(std::min(ranges.size(), kRangesPerRequest));
    const int failure = with_handle([&] {
      return handle.call(
          handle.request(),
          orvel_req_punch_holes{handle.h, handle.wgen, {piece.begin(), piece.end()}});
    });
    if (failure) return failure;
    ranges = ranges.subspan(piece.size());
  }
  return 0;
}

// There are no locks: readers learn from the generation that what they have read may be stale.
int v2_file::change_lock_level(int level) {
  if (level == kOrvelLockRead || level == kOrvelLockWrite) return 0;
  if (level != kOrvelLockExclusive || !writable) return -KIV_ERR_INVALID_PARAMS;
  return orvel_v2_file_advance_rgen();
}

int v2_file::orvel_v2_file_advance_rgen() {
  if (const int failure = wait_reopened()) return failure;
  const unsigned opening = handle.opening();
  const uint64_t expected = handle.rgen + 1;
  orvel_resp_advance_rgen response;
  const msr_ereq_ref req = handle.request();
  const int result = handle.call(req, orvel_req_advance_rgen{handle.h, handle.wgen}, response);
  // Only a claim can tell whether the generation has moved.
  if (req->submitted && !req->answered) handle.mark_needs_reopen(opening);
  if (result != 0) return result == -KIV_ERR_SESSION_LOST ? -KIV_ERR_LOCKED : result;
  if (response.rgen != expected) {
    kiv_co_log(KIV_LOG_ERROR, "rgen mismatch: expected %ju, but got %ju", expected, response.rgen);
    return -KIV_ERR_PROTOCOL;
  }
  handle.rgen = expected;
  return 0;
}

int v2_file::orvel_v2_file_get_snapshots(orvel_snapshots& snapshots) {
  orvel_resp_get_snapshots response;
  const int result = with_handle(
      [&] { return handle.call(handle.request(), orvel_req_get_snapshots{handle.h}, response); });
  if (result == 0) snapshots = std::move(response);
  return result;
}

int v2_file::orvel_v2_file_read_punch_holes_jrnl(uint64_t position, bufqueue& journal) {
  v2_bytes_response response;
  const int failure = with_handle([&] {
    return handle.call(handle.request(), orvel_req_read_punch_holes_jrnl{handle.h, position},
                       response);
  });
  if (failure) return failure;
  bufqueue_clear(journal);
  for (const msr_bytes& part : {response.hdr, response.aligned}) {
    if (part.size() > 0) bufqueue_put_shared(journal, part.owner, part.data(), part.size());
  }
  return 0;
}
