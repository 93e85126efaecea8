#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <utility>

#include "liborvel_client/trouble.h"

// What a session remembers of its failures, for trouble.h. Nothing in the client depends on it.
class msr_troubles {
 public:
  void note(orvel_trouble trouble) {
    last_ = std::move(trouble);
    noted_ = clock::now();
  }

  void note_broken_link(std::string text) {
    ++broken_links_;
    note({orvel_step::answer, std::move(text)});
  }

  void note_connected() {
    if (is_about_connecting()) last_ = {};
  }

  orvel_trouble last(std::chrono::steady_clock::time_point since) const {
    return is_about_connecting() || noted_ >= since ? last_ : orvel_trouble();
  }

  uint64_t broken_links() const { return broken_links_; }

 private:
  using clock = std::chrono::steady_clock;

  bool is_about_connecting() const { return last_.step <= orvel_step::handshake; }

  orvel_trouble last_;
  clock::time_point noted_;
  uint64_t broken_links_ = 0;
};
