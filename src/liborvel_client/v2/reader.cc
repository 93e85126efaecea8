#include "liborvel_client/v2/reader.h"

#include <algorithm>
#include <vector>

#include "liborvel_client/v2/file.h"

namespace {

constexpr size_t kJobs = 4;

// Returns the count.
int orvel_v2_file_pread_once(v2_file& file, uint64_t offset, std::span<std::byte> buffer) {
  const orvel_req_pread message = {file.handle.h, offset, static_cast<uint32_t>(buffer.size())};
  v2_bytes_response response;
  const int error = file.handle.call(file.handle.request(), message, response);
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

int read_piece(v2_file& file, uint64_t offset, std::span<std::byte> buffer) {
  const int count =
      file.with_handle([&] { return orvel_v2_file_pread_once(file, offset, buffer); });
  if (count < 0) return count;
  if (static_cast<size_t>(count) == buffer.size()) return 0;
  kiv_co_log(KIV_LOG_ERROR, "incomplete read: %d bytes out of %zu", count, buffer.size());
  return -KIV_ERR_STALE;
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
  // On links that break early, the answers would keep each other from getting across.
  const bool is_stable =
      msr_session_can_carry(file.client.session, 2 * kJobs * orvel_get_read_size());
  const size_t jobs = is_stable ? kJobs : 1;
  // The caller is one of the jobs.
  std::vector<kiv_co_ref> others;
  for (size_t job = 1; job < jobs && job * orvel_get_read_size() < buffer.size(); ++job) {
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
