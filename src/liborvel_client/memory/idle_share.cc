#include "liborvel_client/memory/idle_share.h"

#include "libkiv_io/process.h"

orvel_idle_share::orvel_idle_share() {
  init_timer(kiv_current_process(), timer_, [this] { kept_.expect(needed_); });
}

void orvel_idle_share::add(size_t bytes) {
  needed_ += bytes;
  if (needed_ > kept_.expected()) kept_.expect(needed_);
}

void orvel_idle_share::sub(size_t bytes) {
  needed_ -= bytes;
  mod_timer(timer_, while_ms);
}
