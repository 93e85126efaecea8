#include "trelvik/logging/vocabulary/name_template.h"

#include <gmock/gmock.h>
#include <unistd.h>

namespace Logging {
namespace {

TEST(NameTemplate, ReplacesWhatIsAllowedAndTellsWhatIsLeft) {
  uint32_t left = 99;
  EXPECT_EQ(ProcessTemplate("log-{pid}-{date}", {.Allowed = kPidPlaceholder}, &left),
            "log-" + std::to_string(getpid()) + "-{date}");
  EXPECT_EQ(left, kDatePlaceholder);
  EXPECT_EQ(ProcessTemplate("{{pname}{target}{pid", {}, &left), "{logging_test0{pid");
  EXPECT_EQ(left, 0U);
  EXPECT_THAT(ProcessTemplate("{target} {date}", {.Target = "{pid}"}),
              testing::MatchesRegex(R"(\{pid\} [0-9]{4}(-[0-9]{2}){5})"));
}

}  // namespace
}  // namespace Logging
