#include "trelvik/file/posix/posix_dir.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <map>

#include "trelvik/file/posix/posix_file.h"
#include "trelvik/file/posix/posix_path.h"
#include "trelvik/file/testing/local_files.h"

namespace {

using namespace std::string_view_literals;

constexpr lock_mode kWhole = lock_mode::whole_file;

class PosixDir : public LocalFiles {
 protected:
  PosixDir() { umask(022); }

  Common::ErrorCode Code() { return CodeOf(dir_->last_error); }
};

TEST(PosixPath, HasANormalForm) {
  const char* const cases[][3] = {
      {"/home/u", "a//b/./c/", "/home/u/a/b/c"},
      {"/home/u", "../x", "/home/x"},
      {"/home/u", "../../../y", "/y"},
      {"/home/u", "/etc/./hosts", "/etc/hosts"},
      {"/home/u", "", "/home/u"},
      {"/home/u", "...", "/home/u/..."},
      {"/", "a", "/a"},
      {"/home/u/", "../x", "/home/x"},
  };
  for (const auto& [base, path, expected] : cases) {
    std::string result = base;
    GetPosixPath(result, path);
    EXPECT_EQ(result, expected);
  }
}

TEST(PosixRoot, IsTheFirstWorkingDirectoryHoweverLong) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // a process that has not opened a file yet
  const auto check = [] {
    const TestSupport::TempDir temp;
    std::string path = temp.Path();
    for (int level = 0; level < 8; ++level) {
      mkdir((path += '/' + std::string(200, 'd')).c_str(), 0700);
    }
    if (chdir(path.c_str()) != 0 || !OpenOSFiles() || chdir("/") != 0) return false;
    return OpenOSFiles()->FullPath().ends_with(
        Common::Widen(path.substr(temp.Path().size()) + '/'));
  };
  EXPECT_EXIT(_exit(check() ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST_F(PosixDir, ReadersShareAFileAndAWriterHasItAlone) {
  Shell("printf content > file");
  auto reader = dir_->OpenI(u"file", kWhole);
  EXPECT_TRUE(dir_->OpenI(u"file", kWhole));
  EXPECT_FALSE(dir_->Create(u"file", kWhole, nullptr));
  EXPECT_EQ(Code(), kFileLockError);
  EXPECT_TRUE(dir_->OpenIO(u"file", lock_mode::byte_ranges));
  EXPECT_EQ(Code(), kNoError);
  EXPECT_EQ(ReadToEnd(*reader), "content");

  reader.reset();
  const auto writer = dir_->Create(u"file", kWhole, nullptr);
  EXPECT_EQ(writer->Size(), 0);
  EXPECT_FALSE(dir_->OpenI(u"file", kWhole));
  const int fd = dynamic_cast<posix_file&>(*writer).Descriptor();
  EXPECT_EQ(fcntl(fd, F_GETFL) & O_NONBLOCK, 0);
  EXPECT_EQ(fcntl(fd, F_GETFD), FD_CLOEXEC);
}

TEST_F(PosixDir, TellsWhyAnOpenFailed) {
  Shell("mkdir folder && mkfifo fifo && touch file");
  EXPECT_FALSE(dir_->OpenO(u"missing", kWhole));
  EXPECT_EQ(Code(), kFileNotFound);
  EXPECT_EQ(dir_->last_error.Head()->GetAString("path"), temp_ / "missing");
  EXPECT_FALSE(dir_->Create(u"missing/file", kWhole, nullptr));
  EXPECT_EQ(Code(), kFileNotFound);
  for (const auto* name : {u"folder", u"fifo"}) {
    EXPECT_FALSE(dir_->Create(name, kWhole, nullptr));
    EXPECT_EQ(Code(), kFileCreateError);
    EXPECT_EQ(CodeOf(dir_->last_error.Cause()), kFileOpenError);
  }
  // The failed open has left no lock behind.
  EXPECT_TRUE(dir_->OpenIO(u"fifo", kWhole));

  dir_->Remove(u"file\0.tmp"sv);
  EXPECT_EQ(Code(), kFileRemoveError);
  Shell("test -f file");
}

TEST_F(PosixDir, OpensOrCreatesAndKnowsAReplacedFile) {
  const file_access_internals access{0600};
  dir_->OpenOrCreate(u"file", lock_mode::byte_ranges, &access)->Write("kept", 4);
  const auto file = dir_->OpenOrCreate(u"file", kWhole, nullptr);
  EXPECT_EQ(Shell("stat -c '%a %s' file"), "600 4\n");
  EXPECT_TRUE(dir_->NameLeadsTo(u"file", *file));
  const file_access_internals must_be_new{.MustBeNew = true};
  EXPECT_FALSE(dir_->Create(u"file", lock_mode::byte_ranges, &must_be_new));
  EXPECT_EQ(Shell("cat file"), "kept");
  for (const char* change : {"touch new && mv new file", "rm file"}) {
    Shell(change);
    EXPECT_FALSE(dir_->NameLeadsTo(u"file", *file));
    EXPECT_EQ(Code(), kNoError);
  }
}

TEST_F(PosixDir, IsOnlyAPath) {
  Common::StringView name = u"x/y/z.txt";
  const auto below = dir_->OpenDirOfFile(name);
  EXPECT_EQ(name, u"z.txt");
  EXPECT_EQ(below->FullPath(), dir_->FullPath() + u"x/y/");
  EXPECT_FALSE(below->GetIterator());
  EXPECT_EQ(TakeCode(*below), kFileNotFound);

  const auto root = dir_->OpenDir(u"/");
  EXPECT_EQ(root->FullPath(), u"/");
  EXPECT_EQ(root->CompareDir(dir_.get()), dir_relation::contains);
  EXPECT_EQ(dir_->CompareDir(dir_->OpenDirOfFile(name).get()), dir_relation::same);
  EXPECT_EQ(below->CompareDir(dir_.get()), dir_relation::unrelated);
  EXPECT_EQ(below->CompareDir(dir_->OpenDir(u"x/yy").get()), dir_relation::unrelated);
  EXPECT_FALSE(dir_->OpenSpecialDir(file_type::directory_link));
  EXPECT_EQ(Code(), kFileUnsupported);
}

TEST_F(PosixDir, MakesEntriesOfEveryKind) {
  dir_->CreateDir(u"folder", nullptr);
  dir_->Create(u"old", kWhole, nullptr);
  dir_->Rename(u"old", u"fïle");
  dir_->CreateHardLink(u"hard", u"fïle");
  dir_->CreateSymLink(u"link", u"./folder/../hard", file_type::symbolic_link, nullptr);
  dir_->CreateDeviceNode(u"fifo", file_type::fifo, 0666, 0, 0);
  dir_->CreateDeviceNode(u"socket", file_type::socket, 0666, 0, 0);
  dir_->SetUnixPermissions(u"hard", 0100640);
  dir_->SetUnixPermissions(u"link", 0777);
  EXPECT_EQ(Shell("stat -c '%A %n' folder fïle fifo socket && stat -c %h hard && readlink link"),
            "drwxr-xr-x folder\n-rw-r----- fïle\nprw-r--r-- fifo\nsrw-rw-rw- socket\n2\n"
            "./folder/../hard\n");
}

TEST_F(PosixDir, TellsWhyAChangeFailed) {
  BecomeOrdinaryUser();
  Shell("mkdir folder && touch folder/file");
  dir_->Remove(u"folder");
  EXPECT_EQ(Code(), kFileRemoveError);
  dir_->RemoveDir(u"folder");
  EXPECT_EQ(Code(), kFileRemoveError);
  dir_->CreateDir(u"folder", nullptr);
  EXPECT_EQ(Code(), kFileAlreadyExists);
  dir_->CreateDeviceNode(u"node", file_type::symbolic_link, 0600, 0, 0);
  EXPECT_EQ(Code(), kFileCreateError);
  dir_->SetUnixOwner(u"folder", 0, 0);
  EXPECT_EQ(Code(), kFileAccessDenied);
  dir_->SetDOSAttributes(u"folder", 0);
  EXPECT_EQ(Code(), kFileUnsupported);
  dir_->Rename(u"from", u"to");
  EXPECT_EQ(Code(), kFileNotFound);
  EXPECT_EQ(dir_->last_error.Head()->GetFieldList(), "path1,path2,$module");
  EXPECT_EQ(dir_->last_error.Head()->GetAString("path2"), temp_ / "to");
}

TEST_F(PosixDir, ListsItsEntriesWithoutFollowingLinks) {
  Shell("mkdir folder && mkfifo fifo && ln -s ../x link && touch .hidden 日本");
  std::map<Common::String, file_type> types;
  const auto entry = dir_->GetIterator();
  for (; !entry->HasError(); entry->Next()) {
    types[entry->FileName()] = entry->FileType();
    EXPECT_EQ(entry->IsHidden(), entry->FileName() == u".hidden");
    EXPECT_EQ(entry->SymbolicLinkTarget(), entry->FileName() == u"link" ? u"../x" : u"");
  }
  EXPECT_EQ(types, (decltype(types){{u"folder", file_type::directory},
                                    {u"fifo", file_type::fifo},
                                    {u"link", file_type::symbolic_link},
                                    {u".hidden", file_type::regular},
                                    {u"日本", file_type::regular}}));
  EXPECT_EQ(CodeOf(entry->last_error), kFileEof);
  EXPECT_EQ(entry->FileName(), u"");
  EXPECT_FALSE(entry->GetIdentifier());
  EXPECT_FALSE(dir_->OpenI(entry.get(), kWhole));
  EXPECT_EQ(Code(), kFileOpenError);
}

TEST_F(PosixDir, DescribesAnEntryAsStatDoes) {
  Shell("printf abc > file && truncate -s 1M file && ln file other");
  Shell("touch -m -d '1969-12-31 23:59:58.7654 UTC' file && touch -a -d @1.5 file");
  const auto entry = dir_->GetIterator(u"file");
  std::ostringstream described;
  described << entry->Size() << ' ' << entry->SizeOnDisk() / 512 << ' ' << entry->OwnerID() << ' '
            << entry->GroupID() << ' ' << entry->HardLinkCount() << ' ' << entry->InodeId() << ' '
            << entry->StatusChangeTime() / 1000 << ' ' << std::hex << entry->UnixPermissions();
  EXPECT_EQ(described.str(), Shell("stat --printf '%s %b %u %g %h %i %Z %f' file"));
  EXPECT_EQ(entry->ModificationTime(), -1235);
  EXPECT_EQ(entry->AccessTime(), 1500);

  const auto device = dir_->GetIterator(u"/dev/null");
  EXPECT_EQ(device->FileType(), file_type::character_device);
  EXPECT_EQ(std::pair(device->DeviceMajor(), device->DeviceMinor()), std::pair(1u, 3u));
  EXPECT_FALSE(dir_->GetIterator(u"missing"));
  EXPECT_EQ(Code(), kFileNotFound);
}

TEST_F(PosixDir, ReachesAnEntryWhoseNameIsNoTextByIteratorAndIdentifier) {
  TestSupport::WriteFile(temp_ / "\xFF\xFE", "bytes");
  const auto entry = dir_->GetIterator();
  const auto identifier = entry->GetIdentifier()->Clone();
  EXPECT_EQ(ReadToEnd(*dir_->OpenI(entry.get(), kWhole)), "bytes");
  EXPECT_EQ(ReadToEnd(*dir_->OpenIO(identifier.get(), kWhole)), "bytes");
  EXPECT_EQ(dir_->GetIterator(identifier.get())->Size(), 5);
  EXPECT_EQ(dir_->CompareIDs(*identifier, *entry->GetIdentifier()), 0);

  const auto [holder, resolved] = dir_->ResolveSymLinks(identifier.get(), 0);
  EXPECT_EQ(ReadToEnd(*holder->OpenI(resolved.get(), kWhole)), "bytes");

  Shell("rm ./*");
  EXPECT_EQ(entry->Size(), 5);
  entry->Next();
  EXPECT_EQ(TakeCode(*entry), kFileEof);
}

TEST_F(PosixDir, ListsTheFolderThatWasOpenedWhateverItsPathLeadsToNow) {
  Shell("mkdir folder && touch folder/a folder/b folder/c && ln -s text folder/d");
  const auto entry = dir_->OpenDir(u"folder")->GetIterator();
  Shell("mv folder moved && rm moved/a moved/b");
  std::map<Common::String, file_type> types;
  for (; !entry->HasError(); entry->Next()) types[entry->FileName()] = entry->FileType();
  EXPECT_EQ(CodeOf(entry->last_error), kFileEof);
  EXPECT_EQ(types.count(u"c"), 1u);
  EXPECT_EQ(types[u"d"], file_type::symbolic_link);
}

TEST_F(PosixDir, TellsMountPoints) {
  const auto type_of_proc = [&](Common::StringView root) {
    const auto entry = dir_->OpenDir(root)->GetIterator();
    while (!entry->HasError() && entry->FileName() != u"proc") entry->Next();
    return entry->FileType();
  };
  Shell("ln -s / link");
  EXPECT_EQ(type_of_proc(u"/"), file_type::mount_point);
  EXPECT_EQ(type_of_proc(u"link"), file_type::directory);
}

TEST_F(PosixDir, DescribesItsVolume) {
  int64_t total, free, available;
  dir_->GetDriveSize(total, free, available);
  EXPECT_EQ(std::to_string(total), Shell("printf $(($(stat -f -c '%b * %S' .)))"));
  EXPECT_TRUE(total >= free && free >= available && available > 0);

  const auto missing = dir_->OpenDir(u"not/yet");
  missing->GetDriveSize(total, free, available);
  EXPECT_EQ(CodeOf(missing->last_error), kFileNotFound);
  EXPECT_EQ(total | free | available, 0);

  get_volume_request volume;
  missing->IOCTL(volume);
  EXPECT_EQ(TakeCode(*missing), kNoError);
  EXPECT_EQ(volume.Path, missing->FullPath());
  EXPECT_EQ(std::to_string(volume.DeviceMajor) + ':' + std::to_string(volume.DeviceMinor),
            Shell("stat --printf %Hd:%Ld ."));

  get_file_system_request file_system;
  dir_->OpenDir(u"/proc")->IOCTL(file_system);
  EXPECT_EQ(file_system.Name, u"PROCFS");
  missing->IOCTL(file_system);
  EXPECT_EQ(TakeCode(*missing), kFileNotFound);
}

TEST_F(PosixDir, SetsTheTimesOfEntriesButNotThroughLinks) {
  Shell("touch file && ln -s file link");
  set_entry_times_request request;
  const auto set = [&](Common::StringView name, int64_t time) {
    request.Name = name;
    request.Times = {.Modification = time, .Access = 2000};
    dir_->IOCTL(request);
    return Code();
  };
  EXPECT_EQ(set(u"file", -1), kNoError);
  EXPECT_EQ(set(u"link", 5000), kFileUnsupported);
  EXPECT_EQ(set(u"missing", 5000), kFileNotFound);
  EXPECT_EQ(Shell("TZ=UTC stat -c '%y %X' file"), "1969-12-31 23:59:59.999000000 +0000 2\n");

  set_file_times_request for_files;
  dir_->IOCTL(for_files);
  EXPECT_EQ(Code(), kFileUnsupported);
}

}  // namespace
