#include "trelvik/core/secret.h"

#include <gtest/gtest.h>

#include <string>

namespace Common {
namespace {

TEST(Secret, WipingReachesWhatALongerValueLeftBehind) {
  std::u16string secret(100, u's');
  secret.resize(3);
  const std::u16string_view buffer(secret.data(), 100);
  { const WipeOnExit wipe(secret); }
  EXPECT_TRUE(secret.empty());
  EXPECT_EQ(buffer, std::u16string(100, u'\0'));
}

}  // namespace
}  // namespace Common
