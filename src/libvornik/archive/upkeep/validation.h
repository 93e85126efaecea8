// What the two validations share: an archive that holds still, and the list of what was found.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "libvornik/archive/state/transactions.h"
#include "libvornik/upkeep.h"

class ar_validation {
 public:
  ar_validation(int level, archive* its_archive, const ar_validate_options* options)
      : ar(its_archive),
        progress(options != nullptr ? options->progress : nullptr),
        level_(level) {}

  // Opens the key and, of a writer, commits all there is. After 0 nothing changes the archive for
  // as long as this object lives, and no page of it is cached.
  int start();

  // Logs damage.
  [[gnu::format(printf, 2, 3)]] void finding(const char* format, ...);
  // Takes the result of reading `what`, and tells whether it was a success.
  bool check(int result, const std::string& what);
  // After a failure that every further read would meet again.
  bool hopeless() const { return hopeless_; }

  // The result of the whole validation.
  int finish();

  archive* const ar;
  ar_progress* const progress;

 private:
  int commit_and_hold();

  const int level_;
  std::optional<ar_commit_locks> locks_;
  int failure_ = 0;
  uint64_t findings_ = 0;
  bool hopeless_ = false;
};
