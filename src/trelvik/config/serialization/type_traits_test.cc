#include "trelvik/config/serialization/type_traits.h"

#include <gtest/gtest.h>

#include <set>

namespace {

TEST(TypeTraits, EveryRecordIsDescribedOnce) {
  std::set<std::string_view> names;
  for (const auto& record : Serialization::RecordTypeTraits()) {
    EXPECT_TRUE(names.insert(record.Traits[0].Value).second) << record.Traits[0].Value;
  }
  EXPECT_EQ(names.size(), 165);
}

}  // namespace
