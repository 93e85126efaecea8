#pragma once

#include <ctime>

namespace Logging {

// Tells when the day of a log that begins anew each day is over. All days are local ones, and all
// times but our own are those of the clock that dates the file: on a share, that of its server.
class LogDay {
 public:
  // `date` is when the file was last written, or made.
  void Begin(std::time_t date);
  std::time_t GetDate() const { return date_; }
  // Cheap, for a look at each line: false as long as IsOver has seen the day by our own clock.
  bool MayBeOver() const;
  // Whether another day has begun since the file was last written. A file that is dated later than
  // now is not of another day, unless the clock goes on to pass a midnight; nor is one of a time
  // when the clock had not been set.
  bool IsOver(std::time_t now);

 private:
  std::time_t date_ = 0;
  std::time_t last_look_ = 0;  // By our own clock, if both clocks showed the same day.
};

}  // namespace Logging
