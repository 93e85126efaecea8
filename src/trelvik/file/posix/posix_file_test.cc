#include "trelvik/file/posix/posix_file.h"

#include <sys/ioctl.h>

#include "tests/support/full_disk.h"
#include "trelvik/file/testing/local_files.h"

namespace {

using namespace std::string_literals;

class PosixFile : public LocalFiles {
 protected:
  PosixFile() { file_->Write("0123456789", 10); }

  const std::unique_ptr<rio_file> file_ = dir_->Create(u"file", lock_mode::byte_ranges, nullptr);
};

TEST(PosixError, MapsErrnoAndKeepsItAsTheCause) {
  struct Case {
    int Number;
    Common::ErrorCode Default;
    Common::ErrorCode Expected;
  };
  for (const Case& c : std::initializer_list<Case>{{EPERM, kFileReadError, kFileAccessDenied},
                                                   {EACCES, kFileReadError, kFileAccessDenied},
                                                   {EACCES, kFileLockError, kFileLockError},
                                                   {ENOENT, kFileReadError, kFileNotFound},
                                                   {ENOMEM, kFileReadError, kFileOutOfMemory},
                                                   {EBUSY, kFileReadError, kFileNotReady},
                                                   {EEXIST, kFileReadError, kFileAlreadyExists},
                                                   {ENOSPC, kFileReadError, kFileDiskFull},
                                                   {EROFS, kFileReadError, kFileReadOnly},
                                                   {ENOTSUP, kFileLockError, kFileUnsupported},
                                                   {EIO, kFileSeekError, kFileSeekError}}) {
    errno = c.Number;
    const Common::Error error = posix_base_file::ConvertErrorCode(LINE_TAG, c.Default, "/p");
    EXPECT_EQ(CodeOf(error), c.Expected) << c.Number;
    EXPECT_EQ(ErrnoOf(error), c.Number);
    EXPECT_EQ(error.Head()->GetAString("path"), "/p");
    EXPECT_NE(error.Head()->GetText(), u"");
  }
}

TEST_F(PosixFile, ReadsWritesAndSeeks) {
  EXPECT_EQ(file_->Seek(3), 3);
  EXPECT_EQ(file_->Size(), 10);
  file_->Write("abc", 3);
  file_->Truncate(8);
  file_->Flush();
  EXPECT_EQ(file_->SeekRel(-1), 5);
  EXPECT_EQ(ReadToEnd(*file_), "c67");
  EXPECT_EQ(file_->SeekEnd(int64_t{1} << 32), (int64_t{1} << 32) + 8);
  EXPECT_EQ(TakeCode(*file_), kNoError);
  EXPECT_EQ(Shell("cat file"), "012abc67");
}

TEST_F(PosixFile, AnErrorStopsTransfersAndNoSeekClearsIt) {
  const auto write_only = dir_->OpenO(u"file", lock_mode::byte_ranges);
  ReadToEnd(dynamic_cast<i_file&>(*write_only));
  write_only->Write("x", 1);
  write_only->Truncate(0);
  errno = EBADF;
  EXPECT_EQ(write_only->SeekEnd(0), 10);
  EXPECT_EQ(CodeOf(write_only->last_error), kFileReadError);
  EXPECT_EQ(ErrnoOf(write_only->last_error), EBADF);
  EXPECT_EQ(Shell("cat file"), "0123456789");

  EXPECT_EQ(write_only->Seek(-1), 0);
  EXPECT_EQ(TakeCode(*write_only), kFileSeekError);
}

TEST_F(PosixFile, TheSizeLimitIsAShortWriteAndNoSignal) {
  size_t done = 0;
  Common::ErrorCode after_counted_write;
  {
    const TestSupport::FullDisk full(12);
    file_->Write("abcd", 4, done);
    after_counted_write = TakeCode(*file_);
    file_->Write("abcd", 4);
  }
  EXPECT_EQ(done, 2u);
  EXPECT_EQ(after_counted_write, kNoError);
  EXPECT_EQ(TakeCode(*file_), kFileDiskFull);
}

TEST_F(PosixFile, RangeLocksWorkOnlyWhereTheyWereAskedFor) {
  const auto reader = dir_->OpenI(u"file", lock_mode::byte_ranges);
  reader->LockShared(50, 10, false);
  file_->LockExclusive(0, 100, false);
  EXPECT_EQ(ErrnoOf(file_->last_error), EAGAIN);
  EXPECT_EQ(TakeCode(*file_), kFileLockError);

  const auto whole = dir_->OpenIO(u"file", lock_mode::whole_file);
  whole->LockExclusive(0, 100, false);
  EXPECT_EQ(TakeCode(*whole), kNoError);

  reader->Unlock(50, 10);
  file_->LockExclusive(0, 100, true);
  EXPECT_EQ(TakeCode(*file_), kNoError);
  reader->Unlock(50, 10);
  EXPECT_EQ(TakeCode(*reader), kFileLockError);
}

TEST_F(PosixFile, SetsTimesOnBothSidesOf1970) {
  set_file_times_request request;
  request.Times = {.Modification = -1500, .Access = 1500};
  file_->IOCTL(request);
  EXPECT_EQ(Shell("TZ=UTC stat -c '%y|%x' file"),
            "1969-12-31 23:59:58.500000000 +0000|1970-01-01 00:00:01.500000000 +0000\n");
}

TEST_F(PosixFile, AnswersItsRequests) {
  deallocate_request hole;
  hole.Offset = 2;
  hole.Length = 3;
  file_->IOCTL(hole);
  set_append_mode_request append;
  file_->IOCTL(append);
  file_->Rewind();
  file_->Write("!", 1);
  EXPECT_EQ(Shell("cat file"), "01\0\0\00056789!"s);

  int unread = 0;
  host_ioctl_request host;
  host.Request = FIONREAD;
  host.Argument = &unread;
  file_->Seek(4);
  file_->IOCTL(host);
  EXPECT_EQ(unread, 7);
  host.Request = TIOCGWINSZ;
  file_->IOCTL(host);
  EXPECT_EQ(host.ErrorNumber, ENOTTY);
  EXPECT_EQ(TakeCode(*file_), kNoError);

  hole.Length = -1;
  file_->IOCTL(hole);
  EXPECT_EQ(TakeCode(*file_), kFileWriteError);
  ioctl_argument wide_code(deallocate_request::kCode | uint64_t{1} << 32);
  file_->IOCTL(wide_code);
  EXPECT_EQ(TakeCode(*file_), kFileUnsupported);
}

TEST_F(PosixFile, TellsTheSectorUnderItsPosition) {
  const auto sector_at = [&](int64_t position) {
    get_sector_request request;
    file_->Seek(position);
    file_->IOCTL(request);
    return std::pair(request.Sector, request.Count);
  };
  file_->Flush();
  const auto [first, count] = sector_at(0);
  if (file_->HasError() || count < 2) GTEST_SKIP() << "needs root and a disk with large blocks";
  EXPECT_GT(first, 0);
  EXPECT_EQ(sector_at(600), std::pair(first + 1, count - 1));
  EXPECT_EQ(sector_at(int64_t{1} << 41), std::pair(int64_t{-1}, count));
}

}  // namespace
