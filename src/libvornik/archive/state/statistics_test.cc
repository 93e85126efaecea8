#include "libvornik/archive/state/statistics.h"

#include <gtest/gtest.h>

namespace {

TEST(Bottleneck, IsTheStageThatWasBusyMostOfTheTime) {
  const std::pair<ar_stage_times, std::string> cases[] = {
      {{.write = 80, .compression = 10}, "write"},
      {{.write = 60, .read = 70}, "read"},
      {{.write = 60, .compression = 60}, "write"},
      {{.write = 60, .compression = 61}, "compression/encryption"},
      {{.compression = 55, .decompression = 56}, "decompression/decryption"},
      {{50, 50, 50, 50}, "source"},
  };
  for (const auto& [busy, name] : cases) {
    EXPECT_EQ(archive_get_bottleneck_str(ar_find_bottleneck(busy, 100)), name);
  }
  EXPECT_EQ(archive_get_bottleneck_str(6), nullptr);
}

}  // namespace
