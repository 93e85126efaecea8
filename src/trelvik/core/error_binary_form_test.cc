#include <gtest/gtest.h>

#include <cerrno>

#include "trelvik/core/error.h"

namespace Common {
namespace {

using namespace std::string_literals;
using Bytes = std::vector<uint8_t>;

constexpr ErrorCode kCode{0x640012};

std::string Hex(const Bytes& bytes) {
  std::string hex;
  for (const uint8_t byte : bytes)
    hex += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
  return hex;
}

Error Read(const std::string& bytes) {
  return Error::Deserialize(Bytes(bytes.begin(), bytes.end()));
}

// A record with code 1 and tag id 0; `rest` begins with its text.
std::string Record(const std::string& rest) { return "\1"s + std::string(11, '\0') + rest; }

Error Head() {
  return Error(LINE_TAG, kCode, u"lone \xD800",
               {{"host", "\xFF"}, {"path", u"/\U0001F600"}, {"port", 0}, {"empty", ""}});
}
Error Middle() { return Error(Error::SuccessTag, ErrorCode(0x40011)); }
Error ThreeRecords() { return Head().SetCause(Middle().AddPosixError(LINE_TAG, ENOENT)); }

TEST(BinaryErrorForm, KnownBytes) {
  EXPECT_EQ(Hex(Success.Serialize()), "01");
  EXPECT_EQ(Hex(Error({.Id = 0x1122334455667788, .Line = 7}, kCode, u"Aé").Serialize()),
            "0112006400887766554433221141c3a900246d6f64756c6500416d73705f7472656c76696b5f746f6f6c5f"
            "6d616361726d36345f333031313900246c696e65004e070000000000000000");
}

TEST(BinaryErrorForm, ChainSurvivesTheRoundTrip) {
  const Error rebuilt = Error::Deserialize(ThreeRecords().Serialize());
  EXPECT_EQ(rebuilt.Serialize(), ThreeRecords().Serialize());

  const ErrorData& head = *rebuilt.Head();
  const LineTag tag = Head().Head()->Tag();
  EXPECT_EQ(head.GetText(), u"lone \xD800");
  EXPECT_EQ(head.GetFieldList(), "host,path,port,empty,$module");
  EXPECT_EQ(head.GetAString("host"), "\xFF");
  EXPECT_EQ(head.GetWString("path"), u"/\U0001F600");
  EXPECT_EQ(head.GetAString("empty"), "");
  EXPECT_EQ(head.Tag().Id, tag.Id);
  EXPECT_EQ(head.Tag().Line, tag.Line);
  EXPECT_STREQ(head.Tag().File, tag.File);
  EXPECT_STREQ(head.Tag().Function, "Head");

  EXPECT_EQ(head.Cause()->Tag().File, nullptr);
  const ErrorData& last = *head.Cause()->Cause();
  EXPECT_EQ(last.GetNumber("code"), ENOENT);
  EXPECT_EQ(static_cast<const void*>(last.Tag().File), head.Tag().File) << "one interned copy";
}

TEST(BinaryErrorForm, EveryCutKeepsTheCompleteRecordsBeforeIt) {
  const Bytes whole = ThreeRecords().Serialize();
  const Bytes complete_forms[] = {Head().Serialize(), Head().SetCause(Middle()).Serialize(), whole};
  for (size_t size = 0; size <= whole.size(); ++size) {
    Bytes expected = Success.Serialize();
    for (const Bytes& form : complete_forms) {
      if (form.size() <= size) expected = form;
    }
    EXPECT_EQ(Error::Deserialize(Bytes(whole.begin(), whole.begin() + size)).Serialize(), expected)
        << size;
  }
}

TEST(BinaryErrorForm, MalformedRecordEndsTheReading) {
  const std::string good = Record("good\0\0"s);
  EXPECT_FALSE(Read("\2" + good));
  EXPECT_TRUE(Read("\1" + good + good).Cause());

  const std::pair<const char*, std::string> cases[] = {
      {"code 0", std::string(14, '\0')},
      {"text is no UTF-8", Record("\xFF\0\0"s)},
      {"W value is no UTF-8", Record("\0name\0W\xC0\x80\0\0"s)},
      {"unknown type", Record("\0name\0Xvalue\0\0"s)},
      {"comma in a name", Record("\0a,b,c\0Avalue\0\0"s)},
  };
  for (const auto& [name, bad] : cases) {
    const Error error = Read("\1" + good + bad + good);
    EXPECT_TRUE(error && !error.Cause()) << name;
  }
}

TEST(BinaryErrorForm, OnlyWhatArrivedIsAnswered) {
  const Error error = Read("\1" + Record("\0$file\0Wf\0$line\0Al\0\0"s));
  ASSERT_TRUE(error);
  EXPECT_EQ(error.Head()->GetFieldList(), "$file,$line");
  EXPECT_EQ(error.Head()->Tag().File, nullptr);
  EXPECT_FALSE(error.Head()->GetAString("$module"));
}

}  // namespace
}  // namespace Common
