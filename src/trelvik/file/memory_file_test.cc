#include "trelvik/file/memory_file.h"

#include "trelvik/file/requests.h"
#include "trelvik/file/testing/local_files.h"

namespace {

using namespace std::string_literals;

std::string Content(Common::MemoryFile& file) {
  return std::string(static_cast<const char*>(file.GetData()), file.Size());
}

TEST(MemoryFile, GrowsOverwritesAndShrinks) {
  const auto file = CreateMemoryFile();
  EXPECT_EQ(file->GetData(), nullptr);
  file->Seek(2);
  file->Write("abc", 3);
  EXPECT_EQ(file->SeekRel(-1), 4);
  file->Write("XY", 2);
  EXPECT_EQ(Content(*file), "\0\0abXY"s);
  EXPECT_EQ(file->SeekEnd(-3), 3);
  EXPECT_EQ(ReadToEnd(*file, 2), "bXY");

  file->Truncate(3);
  EXPECT_EQ(file->SeekRel(0), 6);
  EXPECT_EQ(ReadToEnd(*file), "");
  file->Truncate(4);
  EXPECT_EQ(Content(*file), "\0\0a\0"s);
  EXPECT_FALSE(file->HasError());
}

TEST(MemoryFile, KeepsWithinItsLimits) {
  const auto file = CreateMemoryFile();
  for (const int64_t position : {int64_t{-1}, Common::MemoryFile::kMaxSize}) {
    file->Seek(position);
    EXPECT_EQ(ReadToEnd(*file), "");
    file->Write("x", 1);
    EXPECT_EQ(TakeCode(*file), kFileDiskFull);
  }
  for (const int64_t size : {int64_t{-1}, Common::MemoryFile::kMaxSize + 1}) {
    file->Truncate(size);
    EXPECT_EQ(TakeCode(*file), kFileWriteError);
  }
  EXPECT_EQ(file->Size(), 0);
  EXPECT_EQ(file->SeekRel(INT64_MAX), INT64_MAX);
}

TEST(FileInterfaces, TheFirstErrorStaysAndStopsTheWork) {
  const auto file = CreateMemoryFile();
  file->Write("abcd", 4);
  file->Rewind();
  char buffer[10] = {};
  file->Read(buffer, sizeof buffer);
  EXPECT_STREQ(buffer, "abcd");

  file->Write("more", 4);
  file->Truncate(0);
  file->LockShared(0, 1, false);
  EXPECT_EQ(Content(*file), "abcd");
  EXPECT_EQ(file->last_error.Head()->GetText(), u"The end of the file was reached.");
  EXPECT_EQ(TakeCode(*file), kFileEof);

  file->LockExclusive(0, 1, false);
  EXPECT_EQ(TakeCode(*file), kFileUnsupported);
  deallocate_request request;
  EXPECT_EQ(request.Code, 0x54414453u);
  file->IOCTL(request);
  EXPECT_EQ(TakeCode(*file), kFileUnsupported);
}

}  // namespace
