#include "liborvel_client/session/connection.h"

#include <gtest/gtest.h>

namespace {

TEST(SilenceWatch, APeerIsDeadWhenItOwesAnAnswerForLongAndNotOnlyAfterALongPause) {
  using std::chrono::seconds;
  const struct {
    const char* what;
    std::vector<int> silences;  // At one look after the other.
    bool is_dead;
  } kCases[] = {
      {"data is lost", {0, 1, 3, 4, 6, 8, 10, 14, 20, 25, 29, 31}, true},
      {"late probes of a full peer are answered after seconds",
       {0, 0, 35, 36, 38, 0, 0, 70, 71, 0},
       false},
      {"they are not answered", {0, 0, 35, 36, 38, 39, 41, 42, 44, 45, 47}, true},
  };
  for (const auto& each : kCases) {
    silence_watch watch;
    bool is_dead = false;
    for (const int silence : each.silences)
      is_dead = is_dead || watch.is_dead(seconds(silence), seconds(30));
    EXPECT_EQ(is_dead, each.is_dead) << each.what;
  }
}

}  // namespace
