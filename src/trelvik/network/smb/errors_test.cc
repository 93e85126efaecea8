#include "trelvik/network/smb/errors.h"

#include <gtest/gtest.h>

#include "trelvik/file/file_error.h"
#include "trelvik/network/testing/failures.h"

namespace LinuxEx {
namespace {

using Common::kPosixError;
using TestSupport::Codes;
using TestSupport::CodesOf;

TEST(SmbErrors, EachQuestionReadsTheStatusInItsOwnWay) {
  const struct {
    int status;
    Codes resolving, listing, mounting;
  } cases[] = {
      {3,
       {kLinexSmbHostError, kFileNetworkError, kServerProtocolError},
       {kFileNotReady, kSambaErrorCode},
       {kFileNetworkError, kServerProtocolError}},
      {6,
       {kLinexSmbHostError, kFileNetworkError, kPosixError},
       {kFileNotReady, kPosixError},
       {kFileNotReady, kPosixError}},
      {12,
       {kLinexSmbHostError, kFileNetworkError, kServerOutOfMemory},
       {kFileNetworkError, kServerOutOfMemory},
       {kFileNetworkError, kServerOutOfMemory}},
      {-1, {kLinexSmbHostError, kFileNotFound}, {kFileNotReady, kSambaErrorCode}, {kFileNotReady}},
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
