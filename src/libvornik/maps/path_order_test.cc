#include "libvornik/maps/path_order.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>
#include <vector>

namespace {

int Sign(int order) { return (order > 0) - (order < 0); }

TEST(PathOrder, OrdersNames) {
  const std::vector<std::string> lists[] = {
      {"", "dir", "dir2", "dir/x", "dir2/y"},
      {"a/b", "a/bz", "a/b/c"},
      {"A", "a", "B", "b", "_"},
      {"Ab", "aa"},  // The first difference decides, even one of case alone.
      {"a", "a\\/b", "a\\", "a/b"},
      {"a\\/b", "a\\\\", "a\\\\/b"},
      {"a/x", "a\\/b/x"},
      {"long common/prefix/z", "long common/prefix/a/a"},
      {"É", "é", "Ê", "ê", "\U0010FFFF", "\x80", "\xc3", "\xc3x", "\xff"},
      {"xя", "xѠ"},  // Their last bytes are in the other order than their capitals'.
      {"\xe2\x82\xac", "\xe2\x82"},
  };
  for (const auto& names : lists) {
    for (size_t a = 0; a < names.size(); ++a) {
      for (size_t b = 0; b < names.size(); ++b) {
        EXPECT_EQ(Sign(ar_paths_cmp(names[a], names[b])), (a > b) - (a < b))
            << names[a] << " and " << names[b];
      }
    }
  }
  EXPECT_EQ(ar_paths_cmp("a\\b", "ab"), 0);
  EXPECT_EQ(ar_paths_cmp("\\é/x", "é/\\x"), 0);
}

TEST(PathOrder, IsAStrictWeakOrderOnAnyBytes) {
  const char* const pieces[] = {"a", "A", "b", "/",    "/",    "\\",   "\\",
                                "é", "É", "€", "\x82", "\xc3", "\xff", "\U00010428"};
  std::mt19937 random(1);
  for (int round = 0; round < 20; ++round) {
    // Names that begin alike, and all their prefixes.
    std::vector<std::string> names = {""};
    while (names.size() < 200) {
      std::string name = names[random() % names.size()];
      for (const char byte : std::string(pieces[random() % std::size(pieces)])) {
        names.push_back(name += byte);
      }
    }
    // It is one exactly if ranks can be given that every pair agrees with.
    std::vector<int> ranks;
    for (const std::string& name : names) {
      ranks.push_back(std::count_if(names.begin(), names.end(), [&](const std::string& other) {
        return ar_paths_cmp(other, name) < 0;
      }));
    }
    for (size_t a = 0; a < names.size(); ++a) {
      for (size_t b = 0; b < names.size(); ++b) {
        ASSERT_EQ(Sign(ar_paths_cmp(names[a], names[b])), Sign(ranks[a] - ranks[b]))
            << testing::PrintToString(std::pair(names[a], names[b]));
      }
    }
  }
}

TEST(PathOrder, FindsSeparatorsThatAreNotEscaped) {
  EXPECT_EQ(ar_find_path_separator("a\\/b\\\\/c", 0), 6u);
  EXPECT_EQ(ar_find_path_separator("a\\/b", 2), AR_NO_SEPARATOR);
  EXPECT_TRUE(ar_paths_child("d/", "d/a\\/b", true));
  EXPECT_TRUE(ar_paths_child("d/", "d/a/b", false));
  EXPECT_FALSE(ar_paths_child("d/", "d/a/b", true));
  EXPECT_FALSE(ar_paths_child("d/", "d", false));
}

}  // namespace
