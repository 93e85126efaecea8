// For the engine's own units: what reads and writes have in common. A request is a run of pages in
// one volume, and one coroutine sees it through, retries included.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "libvornik/engine/io.h"

struct ar_io_request {
  ar_io_request(ar_io* owner, bool is_write) : io(owner), write(is_write) {}

  uint64_t offset() const { return pages.front()->offset; }
  uint32_t length() const { return static_cast<uint32_t>(pages.size()) * AR_PAGE_SIZE; }
  uint64_t end() const { return offset() + length(); }
  const char* kind() const { return write ? "write" : "read"; }

  ar_io* const io;
  const bool write;
  std::vector<ar_page*> pages;  // Each with the queue's reference.
  ar_error error;
  cd_list link;
};

// The most that a request at `offset` may move: up to the end of its object, or of its volume but
// no more than the shaper likes.
uint64_t ar_io_request_limit(const ar_io* io, const ar_rate_shaper& rate, uint64_t offset);

// Has `transfer` move the request's bytes through its open volume when their time has come, and
// again after each good reopen. `transfer` and the result are a count or an archive code.
int ar_io_request_run(ar_io_request& request, const std::function<int(ar_vol&)>& transfer);

// The one call of the volume's file. Gives a count or an archive code.
int ar_io_request_transfer(ar_io_request& request, ar_vol& vol);

// The same for a read that must come from the owner's archive: AR_ERR_CHANGED if somebody has put
// another one into the files.
int ar_io_request_read_own(ar_io_request& request, ar_vol& vol);

// Logs the result, gives it to the pages, wakes their waiters and lets go of them.
void ar_io_request_complete(ar_io_request& request, int result);

// Sets a shaper's rate, and logs a change.
void ar_io_set_rate(const ar_io* io, ar_rate_shaper& shaper, const char* kind, uint32_t rate);

// Read ahead, and not asked for yet.
inline bool ar_page_is_speculative(const ar_page* page) {
  return (page->flags & (PG_READ_AHEAD | PG_RA_HIT)) == PG_READ_AHEAD;
}
