// For the engine's own units: going on after a failure, on storage whose connection may break, and
// for a reader on the storage service whose lock has lapsed. All I/O is stopped, the files are
// opened again, the owner checks that they are still its archive, and what was written since the
// last sync (barriers do not count) is read back. Then the failed calls are repeated. If any of
// that fails, or a failure returns with nothing done in between, the engine is at its end.
#pragma once

#include <cstdint>

#include "libvornik/engine/io.h"
#include "libvornik/engine/request.h"

bool is_retryable_error(int code);
bool can_retry(const ar_io* io, int code);

// Both are called without the I/O lock, and wait for the reopen.

// Whether to repeat the request; after a failed reopen it then ends at once.
bool retry_req(const ar_io_request& request, int code);
// 0 to sync again, else the error to give up with.
int retry_sync(ar_io* io, int code);

// Notes the pages of a good write for reading back. Where no reopen will ask for them, a few will
// do for `ar_io_check_samples`.
void ar_io_record_written(const ar_io_request& request);
// In a folder whose files stay open: reads some of the pages back that were written since the last
// sync. AR_ERR_CHANGED if somebody has taken them away, as by putting an older copy back. Nobody
// may write meanwhile.
int ar_io_check_samples(ar_io* io);
// Says that nothing is known any more of the bytes in [from, to).
void ar_io_forget_written(ar_io* io, uint64_t from, uint64_t to);
