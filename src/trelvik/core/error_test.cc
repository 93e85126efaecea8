#include "trelvik/core/error.h"

#include <dlfcn.h>
#include <gmock/gmock.h>

#include <cerrno>
#include <new>
#include <typeinfo>

#include "trelvik/core/testing/error_codes.h"
#include "trelvik/core/testing/threads.h"
#include "trelvik/core/texts.h"

namespace {
thread_local bool memory_is_short = false;
}

// Error records are allocated through this form.
void* operator new(size_t size, const std::nothrow_t&) noexcept {
  return memory_is_short ? nullptr : operator new(size);
}

namespace Common {
namespace {

using testing::ElementsAre;

constexpr ErrorCode kOuter{0x640012};
constexpr ErrorCode kInner{0x40011};

static_assert(GetModuleCode(kOuter) == 0x64 && GetErrorCode(kOuter) == 0x12);
static_assert(ErrorCode(0x64, 0x12) == kOuter);
static_assert(!std::is_convertible_v<int, ErrorCode> && !std::is_convertible_v<ErrorCode, int>);

std::vector<ErrorCode> Codes(Error error) {
  std::vector<ErrorCode> codes;
  for (; error; error = error.Cause()) codes.push_back(error.Code());
  return codes;
}

TEST(Error, CodeZeroIsSuccess) {
  EXPECT_FALSE(Error(LINE_TAG, ErrorCode(), "text"));
  EXPECT_EQ(Success.Code(), ErrorCode());
  EXPECT_NO_THROW(ThrowIfFailed(Success));
  EXPECT_THROW(ThrowIfFailed(Error(LINE_TAG, kOuter)), Error);
}

TEST(Error, TagNamesThePlace) {
  const LineTag first = LINE_TAG;
  const LineTag second = Error(LINE_TAG, kOuter).Head()->Tag();
  EXPECT_EQ(second.Line, __LINE__ - 1);
  EXPECT_EQ(second.Id, first.Id + 1);
  EXPECT_STREQ(second.File, "trelvik/core/error_test.cc");
  EXPECT_STREQ(second.Function, "TestBody");
}

TEST(Error, TextsReadBack) {
  const auto text_of = [](ErrorText text) {
    return Error(LINE_TAG, kOuter, text).Head()->GetText();
  };
  EXPECT_EQ(text_of({}), u"");
  EXPECT_EQ(text_of(static_cast<const char*>(nullptr)), u"");
  EXPECT_EQ(text_of("\xC3\xA9"), u"\u00C3\u00A9");
  EXPECT_EQ(text_of(u"\u20AC"), u"\u20AC");
  EXPECT_EQ(text_of(TEXT_FILE_NOT_FOUND), u"The file does not exist.");
}

TEST(Error, KeepsItsOwnCopyOfEveryField) {
  std::string host = "odd";
  String path = u"/a/path";
  const Error error(LINE_TAG, kOuter, host,
                    {{"host", host}, {"path", path}, {"status", -1}, {"absent", ErrorText()}});
  host[0] = '?';
  path[0] = u'?';

  const ErrorData& record = *error.Head();
  EXPECT_EQ(record.GetText(), u"odd");
  EXPECT_EQ(record.GetFieldList(), "host,path,status,absent,$module");
  EXPECT_EQ(record.GetAString("host"), "odd");
  EXPECT_EQ(record.GetWString("path"), u"/a/path");
  EXPECT_EQ(record.GetNumber("status"), UINT64_MAX);
  EXPECT_EQ(record.GetAString("$module"), "msp_trelvik_tool_macarm64_30119");
  EXPECT_FALSE(record.GetAString("path") || record.GetWString("host") ||
               record.GetWString("absent") || record.GetNumber("host") ||
               record.GetNumber("other"));
}

TEST(Error, PointsIntoTheMessageFile) {
  const char16_t* const text = GetTextFromMessageFile(TEXT_FILE_NOT_FOUND);
  const Error error(LINE_TAG, kOuter, {}, {{"reason", text}});
  EXPECT_EQ(error.Head()->GetWString("reason")->data(), text);
}

TEST(Error, PosixErrorBecomesTheCauseOrTheHead) {
  Error error;
  error.AddPosixError(ENOENT);
  EXPECT_THAT(Codes(error), ElementsAre(kPosixError));
  EXPECT_EQ(error.Head()->GetText(), u"No such file or directory");
  EXPECT_EQ(error.Head()->GetFieldList(), "code,$module");

  error = Error(LINE_TAG, kOuter).AddPosixError(ENOENT).AddPosixError(LINE_TAG, EACCES);
  EXPECT_THAT(Codes(error), ElementsAre(kOuter, kPosixError));
  EXPECT_EQ(error.Find(kPosixError).Head()->GetNumber("code"), EACCES);
  EXPECT_FALSE(error.Find(kInner));
}

TEST(Error, ExtendingASharedChainLeavesOtherHoldersAlone) {
  Error original(LINE_TAG, kOuter, u"text", {{"path", u"/p"}});
  original.AddPosixError(EIO);
  Error extended = original;
  extended.SetCause(Error(LINE_TAG, kInner));
  EXPECT_THAT(Codes(original), ElementsAre(kOuter, kPosixError));

  original = Success;
  EXPECT_THAT(Codes(extended), ElementsAre(kOuter, kInner));
  EXPECT_EQ(extended.Head()->GetText(), u"text");
  EXPECT_EQ(extended.Head()->GetWString("path"), u"/p");
  EXPECT_EQ(extended.Head()->GetFieldList(), "path,$module");

  // Not a circle.
  EXPECT_THAT(Codes(extended.SetCause(extended)), ElementsAre(kOuter, kOuter, kInner));
}

TEST(Error, StaysAFailureWhenMemoryIsShort) {
  const Error original = Error(LINE_TAG, kOuter).SetCause(Error(LINE_TAG, kInner));
  memory_is_short = true;
  for (int i = 0; i < 3; ++i) EXPECT_EQ(Error(LINE_TAG, kOuter, "lost").Code(), kOutOfMemory);
  Error stand_in(LINE_TAG, kOuter);
  const Error unchanged = Error(original).AddPosixError(EIO);
  const Error other_stand_in(LINE_TAG, kInner);
  memory_is_short = false;

  EXPECT_THAT(Codes(unchanged), ElementsAre(kOuter, kInner));
  EXPECT_THAT(Codes(stand_in.AddPosixError(EIO)), ElementsAre(kOutOfMemory, kPosixError));
  EXPECT_THAT(Codes(other_stand_in), ElementsAre(kOutOfMemory));
}

TEST(Error, LongChainIsReleasedWithoutRecursion) {
  Error chain;
  for (int i = 0; i < 300'000; ++i) chain = Error(LINE_TAG, kOuter).SetCause(chain);
  EXPECT_EQ(Codes(chain).size(), 300'000);
}

TEST(Error, ChainsAreCopiedExtendedAndDroppedByManyThreads) {
  constexpr int kThreads = 8;
  for (int round = 0; round < 20; ++round) {
    // Nobody else holds the chain, so one of the threads is the last.
    std::vector<Error> chains(kThreads, Error(LINE_TAG, kInner, u"shared").AddPosixError(EIO));
    Testing::RunOnThreads(kThreads, [&chains](int index) {
      Error shared = std::move(chains[index]);
      for (int i = 0; i < 100; ++i) {
        const Error wrapped = Error(LINE_TAG, kOuter).SetCause(shared);
        const Error changed = Error(shared).AddPosixError(index);
        ASSERT_EQ(changed.Cause().Head()->GetNumber("code"), index);
        ASSERT_EQ(wrapped.Find(kPosixError).Head()->GetNumber("code"), EIO);
      }
      EXPECT_EQ(shared.SetCause(Success).Head()->GetText(), u"shared");
    });
  }
}

TEST(Error, TypeIdentityComesFromTheLibrary) {
  Dl_info info{};
  ASSERT_NE(dladdr(typeid(Error).name(), &info), 0);
  EXPECT_THAT(info.dli_fname, testing::HasSubstr("libplinth"));
}

}  // namespace
}  // namespace Common
