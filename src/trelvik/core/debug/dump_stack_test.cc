#include "trelvik/core/debug/dump_stack.h"

#include <gmock/gmock.h>

#include <ostream>
#include <streambuf>
#include <vector>

namespace Common {
namespace {

// Dumps the stack from below a function that the standard library exports.
struct DumpingBuffer : std::streambuf {
  int sync() override {
    DumpStack({32, [this](int, const std::string& line) {
                 lines.push_back(line);
                 return true;
               }});
    return 0;
  }

  std::vector<std::string> lines;
};

TEST(DumpStack, ShowsDemangledNames) {
  DumpingBuffer buffer;
  std::ostream(&buffer).flush();
  EXPECT_THAT(buffer.lines, testing::Contains(testing::HasSubstr(" std::ostream::flush() ")));
}

TEST(DumpStack, EndsAtTheLimitOrWhenToldTo) {
  int last = -1;
  const auto up_to_third = [&last](int index, const std::string&) { return (last = index) < 2; };
  EXPECT_TRUE(DumpStack({2, up_to_third}));
  EXPECT_EQ(last, 1);
  EXPECT_FALSE(DumpStack({32, up_to_third}));
  EXPECT_EQ(last, 2);
}

}  // namespace
}  // namespace Common
