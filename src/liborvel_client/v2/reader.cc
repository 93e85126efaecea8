#include "liborvel_client/v2/reader.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "liborvel_client/v2/file.h"

namespace {

constexpr size_t kJobs = 4;
constexpr size_t kSmallRead = 64 << 10;

// Counts what a read asks for as long as it is in flight.
class awaited_answer {
 public:
  awaited_answer(msr_session& session, size_t size) : session_(session), size_(size) {
    session_.answers_awaited += size_;
  }
  awaited_answer(const awaited_answer&) = delete;
  ~awaited_answer() { session_.answers_awaited -= size_; }

 private:
  msr_session& session_;
  const size_t size_;
};

// Returns the count.
int orvel_v2_file_pread_once(v2_file& file, uint64_t offset, std::span<std::byte> buffer) {
  const orvel_req_pread message = {file.handle.h, offset, static_cast<uint32_t>(buffer.size())};
  const awaited_answer awaited(file.client.session, buffer.size());
  v2_bytes_response response;
  const msr_ereq_ref req = file.handle.request();
  req->divisible_answer = buffer.size();
  const int error = file.handle.call(req, message, response);
  if (error == -KIV_ERR_HOLE) {
    std::ranges::fill(buffer, std::byte{0});
  } else if (error) {
    return error;
  } else if (response.size() > buffer.size()) {
    kiv_co_log(KIV_LOG_ERROR, "the call returned more bytes than expected (%zu and %zu)",
               response.size(), buffer.size());
    return -KIV_ERR_PROTOCOL;
  }
  char* place = reinterpret_cast<char*>(buffer.data());
  for (const msr_bytes& part : {response.hdr, response.aligned})
    place = std::copy_n(part.data(), part.size(), place);
  file.client.metrics.bytes_read += response.size();
  return static_cast<int>(error ? buffer.size() : response.size());
}

// Whether the answer gets across together with all that are awaited.
bool fits_beside_others(const msr_session& session, size_t size) {
  return msr_session_can_carry(session, 2 * (session.answers_awaited + size));
}

// Reads all or, over links that break early, the first of it. An answer must get across on one
// link. So then one request at a time asks for no more than half of what a link carries, unless it
// belongs to a small read that fits beside the others.
int read_some(v2_file& file, uint64_t offset, std::span<std::byte> buffer, bool is_small,
              size_t& asked) {
  const msr_session& session = file.client.session;
  asked = buffer.size();
  if (msr_session_can_carry(session, 2 * kJobs * orvel_get_read_size()) ||
      (is_small && fits_beside_others(session, asked)))
    return orvel_v2_file_pread_once(file, offset, buffer);
  if (const int error = kiv_co_mutex_lock_cancelable(file.lone_read).to_err()) return error;
  std::unique_lock lock(file.lone_read, std::adopt_lock);
  // Meanwhile the link may have carried enough.
  if (is_small && fits_beside_others(session, asked)) lock.unlock();
  if (!msr_session_can_carry(session, 2 * asked)) asked = std::min(asked, session.longest_answer);
  return orvel_v2_file_pread_once(file, offset, buffer.first(asked));
}

int read_piece(v2_file& file, uint64_t offset, std::span<std::byte> buffer) {
  const bool is_small = buffer.size() <= kSmallRead;
  while (!buffer.empty()) {
    size_t asked = 0;
    const int count =
        file.with_handle([&] { return read_some(file, offset, buffer, is_small, asked); });
    if (count < 0) return count;
    if (static_cast<size_t>(count) != asked) {
      kiv_co_log(KIV_LOG_ERROR, "incomplete read: %d bytes out of %zu", count, asked);
      return -KIV_ERR_STALE;
    }
    offset += asked;
    buffer = buffer.subspan(asked);
  }
  return 0;
}

int read_from_gateway(v2_file& file, uint64_t offset, std::span<std::byte> buffer) {
  int first_error = 0;
  size_t taken = 0;
  const auto orvel_v2_file_pread_job_co = [&] {
    while (!first_error && taken < buffer.size()) {
      const size_t start = taken;
      taken = std::min(buffer.size(), start + orvel_get_read_size());
      const int error = read_piece(file, offset + start, buffer.subspan(start, taken - start));
      if (!first_error) first_error = error;
    }
    return 0;
  };
  // The caller is one of the jobs.
  std::vector<kiv_co_ref> others;
  for (size_t job = 1; job < kJobs && job * orvel_get_read_size() < buffer.size(); ++job) {
    others.push_back(kiv_co_create(kiv_co_ctx(), orvel_v2_file_pread_job_co));
    kiv_co_set_name(*others.back(), "%s.pread.%#jx:%zu", file.tag(), offset, buffer.size());
  }
  orvel_v2_file_pread_job_co();
  for (const kiv_co_ref& job : others) kiv_co_join(job);
  return first_error;
}

}  // namespace

int orvel_v2_file_pread(v2_file& file, uint64_t offset, std::span<std::byte> buffer) {
  // Reopening a read handle may move the end of the file. A writer knows where that is.
  if (const int error = file.writable ? file.error() : file.wait_reopened()) return error;
  if (offset >= file.append_offset) return 0;
  buffer = buffer.first(std::min<uint64_t>(buffer.size(), file.append_offset - offset));
  const uint64_t confirmed = file.info.size;
  const size_t remote =
      offset >= confirmed ? 0 : std::min<uint64_t>(confirmed - offset, buffer.size());
  // Memory first: while the gateway is asked, the appender moves on.
  if (remote < buffer.size())
    file.appender->pread_from_appender(offset + remote, buffer.subspan(remote));

  const uint64_t rgen = file.handle.rgen;
  if (const int error = read_from_gateway(file, offset, buffer.first(remote))) return error;
  // Another read has been told of the change, but this one may hold bytes from before and after.
  if (!file.writable && file.handle.rgen != rgen) return -KIV_ERR_LOCKED;
  return static_cast<int>(buffer.size());
}
