#include "liborvel_client/records/file_record.h"

#include <utility>

#include "libkiv_io/format.h"
#include "libkiv_io/log.h"
#include "liborvel_client/records/client_record.h"

namespace {

// What a file reads at once, or has taken from its writer and not sent yet, and a little more.
constexpr size_t kInTransit = 6 << 20;

unsigned files_made = 0;

}  // namespace

orvel_file::orvel_file(orvel_client& its_client, std::string url, bool for_writing)
    : client(its_client),
      path(std::move(url)),
      writable(for_writing),
      memory_need(kInTransit + (for_writing ? its_client.unconfirmed_queue_size : 0)),
      log_tag(kiv_format("cl#%u.f#%u", client.session.did, ++files_made)) {
  client.files.insert(this);
  client.idle_share.add(memory_need);
  kiv_co_log(KIV_LOG_DEBUG, "%s: orvel_file is %p", tag(), this);
}

orvel_file::~orvel_file() {
  client.files.erase(this);
  client.idle_share.sub(memory_need);
}

int get_iov_size(std::span<const iovec> pieces) {
  size_t size = 0;
  for (const iovec& piece : pieces) {
    if (piece.iov_len > INT32_MAX - size) return -KIV_ERR_INVALID_PARAMS;
    size += piece.iov_len;
  }
  return static_cast<int>(size);
}
