#include "trelvik/file/utils.h"

#include "trelvik/file/memory_file.h"
#include "trelvik/file/posix/posix_dir.h"
#include "trelvik/file/testing/local_files.h"

namespace {

class FileUtilities : public LocalFiles {
 protected:
  Common::ErrorCode Create(Common::StringView name) {
    return CodeOf(CreateDirRecursive(*dir_->OpenDir(name)));
  }
  Common::ErrorCode Remove(Common::StringView name, bool keep_top) {
    return CodeOf(RemoveDirRecursive(*dir_->OpenDir(name), keep_top));
  }
  std::string Tree() const { return Shell("find * | LC_ALL=C sort | tr '\\n' ' '"); }
};

TEST_F(FileUtilities, CreatesMissingLevelsBelowFoldersAndLinksToThem) {
  Shell("mkdir real && ln -s real link");
  for (const auto* name : {u"a/b/c", u"a/b", u"link", u"link/x/y", u"/"}) {
    EXPECT_EQ(Create(name), kNoError);
  }
  EXPECT_EQ(Tree(), "a a/b a/b/c link real real/x real/x/y ");
}

TEST_F(FileUtilities, CreationFailsWhenSomethingElseIsInTheWay) {
  BecomeOrdinaryUser();
  Shell("touch file && ln -s file link && ln -s nowhere dangling && mkdir -m 555 closed");
  for (const auto* name : {u"file", u"file/a/b", u"link", u"dangling", u"dangling/a"}) {
    EXPECT_EQ(Create(name), kFileCreateError);
  }
  EXPECT_EQ(Create(u"closed/a/b"), kFileAccessDenied);
  EXPECT_EQ(Tree(), "closed dangling file link ");
}

TEST_F(FileUtilities, RemovesATreeWithoutFollowingLinks) {
  Shell("mkdir -p keep top/a/b top/c && touch keep/f top/f top/a/b/.g && mkfifo top/c/p");
  Shell("ln -s ../../keep top/a/link");
  EXPECT_EQ(Remove(u"top/a", false), kNoError);
  EXPECT_EQ(Remove(u"top", true), kNoError);
  EXPECT_EQ(Tree(), "keep keep/f top ");
  EXPECT_EQ(Remove(u"missing", false), kFileNotFound);
}

TEST_F(FileUtilities, RemovalGoesOnAfterAFailureAndReportsTheFirst) {
  BecomeOrdinaryUser();
  Shell("mkdir -p top/a top/closed top/z && touch top/a/f top/closed/f top/z/f");
  Shell("chmod 555 top/closed");
  EXPECT_EQ(Remove(u"top", false), kFileAccessDenied);
  EXPECT_EQ(Tree(), "top top/closed top/closed/f ");
}

TEST_F(FileUtilities, RemovalLeavesMountPointsAloneAndReportsAListingThatBrokeOff) {
  struct Listing : dir_iterator {
    void Next() override { last_error = FileError(LINE_TAG, kFileReadError); }
    std::unique_ptr<file_identifier> GetIdentifier() override { return nullptr; }
    Common::String FileName() override { return u"mounted"; }
    int64_t Size() override { return 0; }
    file_type FileType() override { return file_type::mount_point; }
  };
  struct Folder : posix_dir {
    using posix_dir::GetIterator;
    using posix_dir::posix_dir;
    std::unique_ptr<iterator> GetIterator() override { return std::make_unique<Listing>(); }
    bool RemoveTree(bool) override { return false; }
  } folder(temp_.Path());
  // Any attempt on the entry would have failed first, and with another code.
  EXPECT_EQ(CodeOf(RemoveDirRecursive(folder, true)), kFileReadError);
}

TEST_F(FileUtilities, RemovalTakesWhatSomebodyElseHasRemovedForDone) {
  struct Folder : posix_dir {
    using posix_dir::posix_dir;
    bool RemoveTree(bool) override { return false; }
    void RemoveEntry(Common::StringView name, const file_identifier* identifier) override {
      posix_dir::RemoveEntry(name, identifier);
      posix_dir::RemoveEntry(name, identifier);
    }
  } folder(temp_.Path());
  Shell("touch a b");
  EXPECT_EQ(CodeOf(RemoveDirRecursive(folder, true)), kNoError);
  EXPECT_FALSE(folder.HasError());
  EXPECT_EQ(Tree(), "");
}

TEST_F(FileUtilities, CopiesToTheEndAndTellsWhoFailed) {
  const auto source = CreateMemoryFile();
  source->Write("0123456789", 10);
  for (const size_t buffer_size : {1, 4, 5, 64}) {
    source->Rewind();
    const auto target = CreateMemoryFile();
    int64_t copied = -1;
    EXPECT_FALSE(SimpleCopyFile(source.get(), target.get(), copied, buffer_size));
    EXPECT_EQ(copied, 10);
    target->Rewind();
    EXPECT_EQ(ReadToEnd(*target), "0123456789");
  }

  source->Rewind();
  const auto full = dir_->OpenO(u"/dev/full", lock_mode::byte_ranges);
  EXPECT_EQ(CodeOf(SimpleCopyFile(source.get(), full.get())), kFileDiskFull);
  EXPECT_FALSE(full->HasError());
  EXPECT_EQ(CodeOf(SimpleCopyFile(nullptr, full.get())), kFileReadError);
  EXPECT_EQ(CodeOf(SimpleCopyFile(source.get(), nullptr)), kFileWriteError);
}

TEST_F(FileUtilities, FlagsAreUnsupportedWhereTheHostHasNone) {
  Shell("touch file && ln -s file link");
  const auto file = dir_->OpenI(u"/proc/version", lock_mode::byte_ranges);
  uint32_t flags = 7;
  EXPECT_EQ(CodeOf(GetExt2Flags(*dir_, u"missing", flags)), kFileNotFound);
  EXPECT_EQ(flags, 7u);
  EXPECT_EQ(CodeOf(GetExt2Flags(*dir_, u"file", flags)), kFileUnsupported);
  EXPECT_EQ(CodeOf(GetMacFlags(*dir_, u"missing", flags)), kFileNotFound);
  EXPECT_EQ(CodeOf(GetMacFlags(*dir_, u"link", flags)), kFileUnsupported);
  EXPECT_EQ(CodeOf(SetMacFlags(*dir_, u"missing", 1)), kFileNotFound);
  EXPECT_EQ(CodeOf(SetMacFlags(*dir_, u"/proc/version", 1)), kFileUnsupported);
  EXPECT_EQ(CodeOf(SetMacFlags(*file, 1)), kFileUnsupported);
}

}  // namespace
