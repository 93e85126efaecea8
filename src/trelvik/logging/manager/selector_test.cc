#include "trelvik/logging/manager/selector.h"

#include "trelvik/logging/testing/fixtures.h"

namespace Logging::Testing {
namespace {

TEST(Selector, MatchesWholeNamesWithoutBacktracking) {
  const std::string many(100, 'a');
  const Lines names = {many, "file", "file2", "my-file", "{999}"};
  const std::pair<std::string, Lines> cases[] = {
      {"file.*", {"file", "file2"}}, {"(?!file).*e", {"my-file"}},
      {"a{100}|b{1,100}", {many}},   {R"(\{9+[[:digit:]{999}]+)", {"{999}"}},
      {"(a*)*b|(a|a)+c", {}},
  };
  Recorder trace;
  trace.Become("logging-trace");
  for (const auto& [pattern, selected] : cases)
    EXPECT_EQ(SelectNames(pattern, names), selected) << pattern;
  EXPECT_THAT(trace.Take(), testing::IsEmpty());
}

TEST(Selector, RefusesWhatIsMalformedOrCostly) {
  Recorder trace;
  trace.Become("logging-trace");
  const std::string refused[] = {"a|(",
                                 "a|" + std::string(254, 'b'),
                                 "a{0,101}",
                                 "a{99999999999999999999999}",
                                 "((a?){99}){99}",
                                 "a?{99}{99}",
                                 "(a{99}){9}{0,}{0,}|a",
                                 "(?=(?=a))a",
                                 R"((a?)\1)"};
  for (const std::string& pattern : refused) {
    EXPECT_THAT(SelectNames(pattern, {"a"}), testing::IsEmpty()) << pattern;
    EXPECT_THAT(trace.Take(), testing::ElementsAre(testing::StartsWith("regex_error caught: ")))
        << pattern;
  }
}

}  // namespace
}  // namespace Logging::Testing
