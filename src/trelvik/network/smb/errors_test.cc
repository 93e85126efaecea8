#include "trelvik/network/smb/errors.h"

#include <gtest/gtest.h>

#include "trelvik/network/testing/failures.h"

namespace LinuxEx {
namespace {

using TestSupport::Codes;
using TestSupport::CodesOf;

TEST(SmbErrors, EachQuestionReadsTheStatusInItsOwnWay) {
  const struct {
    int status;
    Codes resolving, listing, mounting;
  } cases[] = {
      {3, {0x590051, 0x40015, 0x590030}, {0x4000B, 0x590052}, {0x40015, 0x590030}},
      {6, {0x590051, 0x40015, 0xFFF1}, {0x4000B, 0xFFF1}, {0x4000B, 0xFFF1}},
      {12, {0x590051, 0x40015, 0x59002F}, {0x40015, 0x59002F}, {0x40015, 0x59002F}},
      {-1, {0x590051, 0x40011}, {0x4000B, 0x590052}, {0x4000B}},
  };
  for (const auto& [status, resolving, listing, mounting] : cases) {
    EXPECT_EQ(CodesOf(GetVelsmbError(status, u"H")), resolving) << status;
    EXPECT_EQ(CodesOf(GetListingError(status)), listing) << status;
    EXPECT_EQ(CodesOf(GetMountingError(status)), mounting) << status;
  }
}

TEST(SmbErrors, CarryTheHostAndTheStatus) {
  const Common::Error error = GetVelsmbError(-1, u"H");
  EXPECT_EQ(error.Head()->GetFieldList(), "hostName,statusCode,$module");
  EXPECT_EQ(error.Head()->GetWString("hostName"), u"H");
  EXPECT_EQ(static_cast<int64_t>(error.Head()->GetNumber("statusCode")), -1);
  EXPECT_EQ(GetListingError(7).Cause().Head()->GetNumber("Status"), 7u);
  EXPECT_EQ(GetMountingError(6).Cause().Head()->GetNumber("code"), uint64_t{EHOSTDOWN});
}

}  // namespace
}  // namespace LinuxEx
