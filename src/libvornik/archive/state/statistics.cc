#include "libvornik/archive/state/statistics.h"

#include <algorithm>
#include <array>

#include "libkiv_io/clock.h"
#include "libkiv_io/log.h"
#include "libvornik/engine/io.h"

namespace {

constexpr uint32_t kFirstIntervalMs = 10'000;
constexpr uint32_t kIntervalMs = 30'000;

}  // namespace

ar_bottleneck ar_find_bottleneck(const ar_stage_times& busy, uint64_t elapsed) {
  const uint64_t io = std::max(busy.write, busy.read);
  const uint64_t cpu = std::max(busy.compression, busy.decompression);
  if (std::max(io, cpu) * 2 <= elapsed) return AR_BOTTLENECK_SOURCE;
  if (io >= cpu) return busy.write > busy.read ? AR_BOTTLENECK_WRITE : AR_BOTTLENECK_READ;
  return busy.compression > busy.decompression ? AR_BOTTLENECK_COMPRESSION
                                               : AR_BOTTLENECK_DECOMPRESSION;
}

ar_stage_times ar_statistics::interval_times() const {
  return {.write = ar_perf_time_stat_total(&ar_.io->write.busy),
          .read = ar_perf_time_stat_total(&ar_.io->read.busy),
          .compression = ar_perf_time_stat_total(&compression),
          .decompression = ar_perf_time_stat_total(&decompression)};
}

ar_stage_times ar_statistics::total_times() const {
  const ar_stage_times latest = interval_times();
  return {.write = past_writes_.total + latest.write,
          .read = past_reads_.total + latest.read,
          .compression = past_compression_.total + latest.compression,
          .decompression = past_decompression_.total + latest.decompression};
}

void ar_statistics::start_timer(std::function<void()> report) {
  stop_timer();
  init_timer(ar_.process, timer_, [this, report = std::move(report)] {
    update_bottleneck();
    report();
    begin_interval(kIntervalMs);
  });
  begin_interval(kFirstIntervalMs);
}

void ar_statistics::stop_timer() { del_timer_sync(timer_); }

bool ar_statistics::has_read() const { return ar_.io->stats.pages_read != pages_read_before_; }

bool ar_statistics::has_written() const {
  return ar_.io->stats.pages_written != pages_written_before_;
}

void ar_statistics::update_bottleneck() {
  const uint64_t elapsed = get_elapsed_time(get_abs_time_us(), interval_start_us_);
  const ar_stage_times busy = interval_times();
  const uint32_t found = ar_find_bottleneck(busy, elapsed);
  if (found == bottleneck_) return;
  bottleneck_ = found;

  const auto percent = [&](uint64_t time) {
    return elapsed != 0 ? static_cast<int>(time * 100 / elapsed) : 0;
  };
  kiv_log(bottleneck_log_level,
          "ar#%u: bottleneck = '%s' (write = %d%%, read = %d%%, compression/encryption = %d%%, "
          "decompression/decryption = %d%%)",
          ar_.io->id, archive_get_bottleneck_str(found), percent(busy.write), percent(busy.read),
          percent(busy.compression), percent(busy.decompression));
}

void ar_statistics::begin_interval(uint32_t ms) {
  ar_io& io = *ar_.io;
  interval_start_us_ = get_abs_time_us();
  ar_perf_time_stat_move(&past_writes_, &io.write.busy);
  ar_perf_time_stat_move(&past_reads_, &io.read.busy);
  ar_perf_time_stat_move(&past_compression_, &compression);
  ar_perf_time_stat_move(&past_decompression_, &decompression);
  pages_read_before_ = io.stats.pages_read;
  pages_written_before_ = io.stats.pages_written;
  mod_timer(timer_, ms);
}

uint32_t archive_get_bottleneck(archive* ar) { return ar->statistics->bottleneck(); }

const char* archive_get_bottleneck_str(uint32_t bottleneck) {
  static constexpr std::array kNames = {
      "unknown", "source", "compression/encryption", "decompression/decryption", "write", "read"};
  return bottleneck < kNames.size() ? kNames[bottleneck] : nullptr;
}

void archive_set_bottleneck_log_level(archive* ar, int level) {
  ar->statistics->bottleneck_log_level = level;
}
