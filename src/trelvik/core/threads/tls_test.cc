#include "trelvik/core/threads/tls.h"

#include <gtest/gtest.h>

#include <thread>

#include "trelvik/core/testing/assertion_watcher.h"

namespace Common::Tls {
namespace {

TEST(Tls, EachThreadHasItsOwnValueUntilItEnds) {
  const Key key = AllocPtr([](void* count) { ++*static_cast<int*>(count); });
  int destroyed = 0;
  std::thread([&] { EXPECT_TRUE(SetPtr(key, &destroyed) && GetPtr(key) == &destroyed); }).join();
  EXPECT_EQ(destroyed, 1);
  EXPECT_EQ(GetPtr(key), nullptr);
  EXPECT_TRUE(FreePtr(key));

  Testing::AssertionWatcher assertions;
  EXPECT_FALSE(FreePtr(OUT_OF_INDEXES));
  EXPECT_EQ(assertions.Take().size(), 1);
}

}  // namespace
}  // namespace Common::Tls
