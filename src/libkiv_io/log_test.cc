#include "libkiv_io/log.h"

#include <gmock/gmock.h>

#include "libkiv_io/bug.h"

namespace {

TEST(Log, FiltersBeforeEvaluatingAndPutsTheContextsIdInFront) {
  std::vector<std::string> lines;
  kiv_set_log_handler([&](int level, std::string_view line) {
    lines.push_back(std::to_string(level) + " " + std::string(line));
    errno = EIO;
  });
  const kiv_context_ref context = kiv_context_alloc(kiv_context_alloc(nullptr, "cl#1").get());
  int evaluated = 0;
  errno = ENOENT;
  kiv_trace("%d", ++evaluated);
  kiv_ctx_log(context.get(), KIV_LOG_INFO, "n = %d", ++evaluated);
  kiv_set_log_level(-1);
  kiv_co_log(KIV_LOG_WARNING, "dropped");
  kiv_co_log(KIV_LOG_ERROR, "kept");
  EXPECT_EQ(errno, ENOENT);
  kiv_set_log_level(KIV_LOG_INFO);
  kiv_set_log_handler(nullptr);
  kiv_log(KIV_LOG_ERROR, "dropped");
  EXPECT_THAT(lines, testing::ElementsAre("2 cl#1: n = 1", "0 kept"));
}

TEST(LogDeathTest, ABugReachesStandardErrorEvenFromInsideTheHandler) {
  const auto log_with_broken_handler = [] {
    kiv_set_fatal_handler([] { std::fputs("last words, ", stderr); });
    kiv_set_log_handler([](int level, std::string_view) { KIV_ASSERT(level > 5); });
    kiv_log(KIV_LOG_ERROR, "anything");
  };
  EXPECT_DEATH(log_with_broken_handler(),
               "last words, fatal: bug at libkiv_io/log_test.cc:[0-9]+: level > 5");
}

}  // namespace
