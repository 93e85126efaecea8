#pragma once

#include <cstdlib>
#include <ctime>

// Puts the process into a time zone until the scope ends.
class ScopedTimeZone {
 public:
  explicit ScopedTimeZone(const char* zone) {
    setenv("TZ", zone, 1);
    tzset();
  }
  ~ScopedTimeZone() {
    unsetenv("TZ");
    tzset();
  }
};
