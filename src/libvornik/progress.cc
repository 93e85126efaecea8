#include "libvornik/progress.h"

#include "libkiv_io/clock.h"

namespace {

constexpr uint32_t kDone = 1000;
constexpr uint64_t kPauseMs = 1000;

void tell(ar_progress& progress, uint32_t permille) {
  if (permille <= progress.permille) return;
  const uint64_t now = get_abs_time_ms();
  if (permille < kDone && get_elapsed_time(now, progress.last_call_ms) < kPauseMs) return;
  progress.permille = permille;
  progress.last_call_ms = now;
  if (progress.callback) progress.callback(progress);
}

}  // namespace

void ar_progress_reset(ar_progress* progress, uint64_t total) {
  if (progress != nullptr) *progress = {.callback = std::move(progress->callback), .total = total};
}

void ar_progress_add_read(ar_progress* progress, uint64_t bytes) {
  if (progress != nullptr) progress->bytes_read += bytes;
}

void ar_progress_report(ar_progress* progress, uint64_t processed) {
  if (progress == nullptr || processed <= progress->processed) return;
  progress->processed = processed;
  tell(*progress, processed >= progress->total
                      ? kDone
                      : static_cast<uint32_t>(__uint128_t{processed} * kDone / progress->total));
}

void ar_progress_advance(ar_progress* progress, uint64_t more) {
  if (progress != nullptr) ar_progress_report(progress, progress->processed + more);
}

void ar_progress_complete(ar_progress* progress) {
  if (progress == nullptr) return;
  ar_progress_report(progress, progress->total);
  tell(*progress, kDone);
}
