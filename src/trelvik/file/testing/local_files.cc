#include "trelvik/file/testing/local_files.h"

#include <unistd.h>

#include "tests/support/command.h"
#include "trelvik/core/text/utf8.h"

namespace {

constexpr uid_t kNobody = 65534;

}  // namespace

int ErrnoOf(const Common::Error& error) {
  const Common::Error cause = error.Find(Common::kPosixError);
  return cause ? static_cast<int>(cause.Head()->GetNumber("code")) : 0;
}

std::string ReadToEnd(i_file& file, size_t step) {
  std::string content;
  std::string piece(step, '\0');
  for (size_t done = 1; done > 0; content.append(piece, 0, done)) {
    file.Read(piece.data(), step, done);
  }
  return content;
}

LocalFiles::LocalFiles() : dir_(OpenOSFiles()->OpenDir(Common::ConvertFromUtf8(temp_.Path()))) {}

LocalFiles::~LocalFiles() {
  if (was_root_) {
    EXPECT_EQ(setresuid(0, 0, 0), 0);
    EXPECT_EQ(setresgid(0, 0, 0), 0);
  }
  Shell("chmod -R u+rwX .");
}

std::string LocalFiles::Shell(const std::string& command) const {
  const auto result =
      TestSupport::RunCommand("cd " + TestSupport::ShellQuote(temp_.Path()) + " && " + command);
  EXPECT_EQ(result.status, 0) << command << '\n' << result.output;
  return result.output;
}

void LocalFiles::BecomeOrdinaryUser() {
  if (geteuid() != 0) return;
  FileError(LINE_TAG, kFileEof);  // loads the texts, which that user may not be able to reach
  Shell("chown -hR 65534:65534 .");
  was_root_ = true;
  ASSERT_EQ(setresgid(kNobody, kNobody, 0), 0);
  ASSERT_EQ(setresuid(kNobody, kNobody, 0), 0);
}
