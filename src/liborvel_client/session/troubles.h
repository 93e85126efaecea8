#pragma once

#include <cerrno>
#include <chrono>
#include <cstdint>
#include <string>
#include <utility>

#include "liborvel_client/trouble.h"

// What a session remembers of its failures, for trouble.h. Nothing in the client depends on it.
class msr_troubles {
 public:
  void note(orvel_trouble trouble) {
    if (hides_the_cause(trouble)) return;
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

  // An address without a route fails at once in each round, such as one of IPv6 on a machine
  // without it. Why the others fail shows only at the round's end, and a round with its pause is
  // shorter than this.
  static constexpr std::chrono::seconds kRound{20};

  bool hides_the_cause(const orvel_trouble& trouble) const {
    return trouble.connect_errno == ENETUNREACH && last_.connect_errno != ENETUNREACH &&
           last_.step != orvel_step::none && is_about_connecting() &&
           clock::now() - noted_ < kRound;
  }

  bool is_about_connecting() const { return last_.step <= orvel_step::handshake; }

  orvel_trouble last_;
  clock::time_point noted_;
  uint64_t broken_links_ = 0;
};
