#include "trelvik/file/zip/zip_file.h"

#include <random>
#include <thread>

#include "tests/support/command.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/file/memory_file.h"
#include "trelvik/file/testing/local_files.h"
#include "trelvik/file/utils.h"

namespace {

using TestSupport::ReadFile;

constexpr lock_mode kAny = lock_mode::whole_file;

std::unique_ptr<si_dir> Open(const std::string& archive, Common::Error* failure = nullptr) {
  auto file = CreateMemoryFile();
  file->Write(archive.data(), archive.size());
  return OpenZipFile(std::move(file), failure);
}

// The first error on the way from the archive's bytes to a copy of the entry "small".
Common::ErrorCode CopyError(const std::string& archive, std::string* content = nullptr) {
  Common::Error failure;
  const auto zip = Open(archive, &failure);
  if (!zip) return CodeOf(failure);
  const auto entry = zip->OpenI(u"small", kAny);
  if (!entry) return TakeCode(*zip);
  const auto copy = CreateMemoryFile();
  failure = SimpleCopyFile(entry.get(), copy.get());
  copy->Rewind();
  if (content) *content = ReadToEnd(*copy);
  return CodeOf(failure);
}

class Zip : public LocalFiles {
 protected:
  Zip() {
    std::mt19937 random(1);
    while (large_.size() < 200'000) large_ += std::to_string(random());
    Shell("mkdir dir && touch empty");
    TestSupport::WriteFile(temp_ / "dir/Large", large_);
    TestSupport::WriteFile(temp_ / "small", small_);
  }

  // What `command` leaves in a.zip.
  std::string Pack(const std::string& command) {
    Shell("rm -f a.zip && " + command);
    return ReadFile(temp_ / "a.zip");
  }

  static std::string Python(const std::string& method, const std::string& extra = "") {
    return "python3 -c \"import zipfile\nwith zipfile.ZipFile('a.zip', 'w', zipfile." + method +
           ") as z:\n  for n in 'small', 'dir/Large', 'empty': z.write(n)\n  " + extra + "\"";
  }

  const std::string small_ = "small, small, small, small, small, small";
  std::string large_;
};

TEST_F(Zip, ReadsWhatOtherProgramsPack) {
  const std::string files = " small dir/Large empty";
  for (const std::string& command : {
           "zip -q -0 a.zip" + files,
           "zip -q -9 a.zip" + files,
           "echo a comment | zip -q -z a.zip" + files,
           "zip -q -" + files + " | cat > a.zip",  // with the sizes behind the data
           Python("ZIP_STORED"),
           Python("ZIP_DEFLATED", "z.comment = b'c' * 1001"),  // signature across two steps
           Python("ZIP_DEFLATED", "z.comment = b'c' * 65513"),
       }) {
    SCOPED_TRACE(command);
    const std::string archive = Pack(command);
    for (const std::string front : {"", "#!/bin/sh\nexit\n"}) {
      const auto zip = Open(front + archive);
      ASSERT_TRUE(zip);
      const std::tuple<const char16_t*, std::string, size_t> entries[] = {
          {u"small", small_, 1}, {u"DIR\\large", large_, 70'000}, {u"empty", "", 1}};
      for (const auto& [name, content, step] : entries) {
        const auto entry = zip->OpenI(name, kAny);
        EXPECT_EQ(entry->Size(), std::ssize(content));
        EXPECT_TRUE(ReadToEnd(*entry, step) == content);
        EXPECT_EQ(TakeCode(*entry), kNoError);
      }
    }
  }
}

TEST_F(Zip, ReadsTheResourceModuleAsUnzipDoes) {
  const std::string module = TestSupport::ProgramPath("file_test") + ".dat";
  const auto zip = OpenZipFile(dir_->OpenI(Common::ConvertFromUtf8(module), kAny));
  Shell("unzip -tq " + TestSupport::ShellQuote(module));
  EXPECT_TRUE(ReadToEnd(*zip->OpenI(u"cert_bundle.pem", kAny)) ==
              Shell("unzip -p " + TestSupport::ShellQuote(module) + " cert_bundle.pem"));
}

TEST_F(Zip, IsAFlatReadOnlyDirectory) {
  const auto zip = Open(Pack("zip -q a.zip small dir dir/Large"));
  std::vector<Common::String> names;
  for (auto entry = zip->GetIterator(); !entry->HasError(); entry->Next()) {
    names.push_back(entry->FileName());
  }
  EXPECT_THAT(names, testing::ElementsAre(u"small", u"dir/", u"dir/Large"));

  const auto identifier = zip->GetIterator(u"dir/")->GetIdentifier();
  const auto entry = zip->GetIterator(identifier.get());
  EXPECT_EQ(zip->CompareIDs(*identifier, *entry->GetIdentifier()), 0);
  entry->Next();
  EXPECT_NE(zip->CompareIDs(*identifier, *entry->GetIdentifier()), 0);
  EXPECT_LT(entry->SizeOnDisk(), entry->Size());
  const auto file = zip->OpenI(entry->GetIdentifier().get(), kAny);
  file->Rewind();
  EXPECT_EQ(TakeCode(*file), kFileUnsupported);

  entry->Next();
  EXPECT_FALSE(zip->OpenI(entry.get(), kAny));
  EXPECT_EQ(TakeCode(*zip), kFileOpenError);
  EXPECT_FALSE(zip->OpenI(u"Large", kAny));
  EXPECT_EQ(TakeCode(*zip), kFileEof);
  EXPECT_FALSE(zip->OpenDir(u"dir"));
  EXPECT_EQ(TakeCode(*zip), kFileUnsupported);
}

TEST_F(Zip, EntriesOutliveTheDirectoryAndAreReadSideBySide) {
  auto zip = Open(Pack("zip -q -0 a.zip dir/Large"))->OpenDir(u".");
  const std::unique_ptr<si_file> entries[] = {zip->OpenI(u"dir/Large", kAny),
                                              zip->OpenI(u"dir/Large", kAny)};
  zip.reset();
  const std::jthread other([&] { EXPECT_TRUE(ReadToEnd(*entries[0], 10) == large_); });
  EXPECT_TRUE(ReadToEnd(*entries[1], 10) == large_);
}

TEST_F(Zip, NamesEachKindOfDamage) {
  const std::string sound = Pack("zip -q -0 -X a.zip small");
  const size_t central = sound.find("PK\1\2");
  const size_t end = sound.find("PK\5\6");
  const std::tuple<const char*, size_t, char, Common::ErrorCode> cases[] = {
      {"data", central - 1, '?', kFileCorrupted},
      {"local signature", 0, '?', kFileCorrupted},
      {"local checksum", 14, '?', kFileCorrupted},
      {"method", central + 10, 12, kFileUnsupported},
      {"name longer than the directory", central + 29, 1, kFileCorrupted},
      {"local header outside the file", central + 44, 1, kFileReadError},
      {"second disk", end + 4, 1, kFileCorrupted},
      {"directory larger than the file", end + 15, 1, kFileCorrupted},
  };
  for (const auto& [what, position, byte, code] : cases) {
    std::string damaged = sound;
    damaged[position] = byte;
    EXPECT_EQ(CopyError(damaged), code) << what;
  }
  for (const char count : {0, 2}) {
    std::string miscounted = sound;
    miscounted[end + 8] = miscounted[end + 10] = count;
    EXPECT_EQ(CopyError(miscounted), kFileCorrupted);
  }
  EXPECT_EQ(CopyError(sound + std::string(65514, 'c')), kFileCorrupted);
}

TEST_F(Zip, NoDamageGivesWrongDataAsASuccess) {
  for (const std::string level : {"-0", "-9"}) {
    const std::string sound = Pack("zip -q " + level + " a.zip small");
    for (size_t position = 0; position < sound.size(); ++position) {
      EXPECT_NE(CopyError(sound.substr(0, position)), kNoError) << position;
      std::string damaged = sound;
      damaged[position] ^= 0x10;
      std::string content;
      EXPECT_TRUE(CopyError(damaged, &content) != kNoError || content == small_) << position;
    }
  }
}

}  // namespace
