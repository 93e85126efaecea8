#include "trelvik/network/smb/mount_points.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include "tests/support/temp_dir.h"
#include "trelvik/file/file_error.h"
#include "trelvik/network/smb/errors.h"
#include "trelvik/network/testing/failures.h"

namespace LinuxEx {
namespace {

using Common::kPosixError;
using testing::MatchesRegex;
using TestSupport::Codes;
using TestSupport::CodesOf;

TEST(SmbMountPoints, AreNamedByProtocolAndGuid) {
  EXPECT_THAT(GenerateTempNetMountPoint("smb"),
              MatchesRegex(R"(.*/run/\.mnt_net_smb_[-0-9A-F]{36})"));
  EXPECT_THAT(GenerateTempNetMountPoint("cifs", "/"), MatchesRegex("/unk_.{36}"));
  EXPECT_NE(GenerateTempNetMountPoint("smb"), GenerateTempNetMountPoint("smb"));
}

TEST(SmbMountPoints, AreFoldersOfTheirOwnerAlone) {
  const TestSupport::TempDir folder;
  const std::string path = folder / "point";
  EXPECT_FALSE(SmbCreateMountPoint(path));
  EXPECT_FALSE(SmbCreateMountPoint(path));
  struct stat status {};
  ASSERT_EQ(stat(path.c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & ACCESSPERMS, 0700u);

  EXPECT_FALSE(SmbRemoveMountPoint(path));
  EXPECT_FALSE(IsMountedHostDown(path));
  EXPECT_EQ(CodesOf(SmbRemoveMountPoint(path)), (Codes{kFileRemoveError, kPosixError}));
}

}  // namespace
}  // namespace LinuxEx
