#include "libvornik/io/orvel_call.h"
#include "libvornik/orvel.h"

ar_io_orvel_timeouts orvel_timeout = {120'000, 120'000, 600'000, 60'000, 90'000, 60'000};

namespace {

void set_all(ar_io_orvel_timeouts& timeouts, const ar_io_orvel_timeouts* values) {
  timeouts = values != nullptr ? *values : ar_io_orvel_timeouts{};
}

void set_one(ar_io_orvel_timeouts& timeouts, uint32_t which, uint32_t ms) {
  if (which == 0) {
    timeouts.fill(ms);
  } else if (which <= timeouts.size()) {
    timeouts[which - 1] = ms;
  }
}

}  // namespace

void ar_io_orvel_set_ops_timeout(const ar_io_orvel_timeouts* timeouts) {
  set_all(orvel_timeout, timeouts);
}

void ar_io_orvel_set_dir_ops_timeout(ar_io_dir* dir, const ar_io_orvel_timeouts* timeouts) {
  set_all(ar_io_orvel_get_dir_timeout(dir), timeouts);
}

void ar_io_orvel_set_file_ops_timeout(ar_io_file* file, const ar_io_orvel_timeouts* timeouts) {
  set_all(ar_io_orvel_get_file_timeout(file), timeouts);
}

void ar_io_orvel_set_timeout(uint32_t which, uint32_t ms) { set_one(orvel_timeout, which, ms); }

void ar_io_orvel_set_dir_timeout(ar_io_dir* dir, uint32_t which, uint32_t ms) {
  set_one(ar_io_orvel_get_dir_timeout(dir), which, ms);
}

void ar_io_orvel_set_file_timeout(ar_io_file* file, uint32_t which, uint32_t ms) {
  set_one(ar_io_orvel_get_file_timeout(file), which, ms);
}
