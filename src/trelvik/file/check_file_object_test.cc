#include "trelvik/file/check_file_object.h"

#include "trelvik/file/memory_file.h"
#include "trelvik/file/testing/local_files.h"

namespace {

template <class... Arguments>
Common::Error Check(Arguments&&... arguments) try {
  FileUtils::CheckFileObject(LINE_TAG, arguments...);
  return Common::Success;
} catch (const Common::Error& error) {
  return error;
}

using CheckFileObject = LocalFiles;

TEST_F(CheckFileObject, WrapsAndClearsTheErrorOfAnObject) {
  const auto file = CreateMemoryFile();
  EXPECT_FALSE(Check(*file));
  char byte;
  file->Read(&byte, 1);
  const Common::Error error = Check(*file);
  EXPECT_EQ(CodeOf(error), FileUtils::kInvalidFileObject);
  EXPECT_EQ(CodeOf(error.Cause()), kFileEof);
  EXPECT_STREQ(error.Head()->Tag().Function, "Check");
  EXPECT_FALSE(file->HasError());
}

TEST_F(CheckFileObject, TheEndOfAListingIsNoFailure) {
  const auto entry = dir_->GetIterator();
  EXPECT_FALSE(Check(entry.get(), *dir_));
  EXPECT_FALSE(Check(*entry));
  EXPECT_EQ(TakeCode(*entry), kFileEof);

  const auto self = dir_->GetSelfIterator();
  self->Next();
  EXPECT_EQ(CodeOf(Check(self.get(), *dir_).Cause()), kFileUnsupported);
}

TEST_F(CheckFileObject, AFailedOpenThrowsTheErrorOfItsSource) {
  const auto file = dir_->OpenI(u"missing", lock_mode::whole_file);
  EXPECT_EQ(CodeOf(Check(file.get(), *dir_)), kFileNotFound);
  EXPECT_EQ(CodeOf(Check(file.get(), *dir_)), FileUtils::kInvalidFileObject);
}

}  // namespace
