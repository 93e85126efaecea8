#include "trelvik/config/resources/message_file.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cstring>

#include "trelvik/config/resources/program_resources.h"
#include "trelvik/core/error.h"
#include "trelvik/core/texts.h"

namespace {

using Bytes = std::vector<uint8_t>;

Bytes OwnFile() { return LoadResourceFromData("msp_trelvik_tool.msg"); }

Bytes WithNumber(Bytes file, size_t offset, size_t number) {
  const auto value = static_cast<uint32_t>(number);
  std::memcpy(&file[offset], &value, sizeof value);
  return file;
}

Bytes CutTo(Bytes file, size_t size) {
  file.resize(size);
  return WithNumber(file, 0, size);
}

Common::StringView Brand() { return GetTextFromMessageFile(TEXT_BRAND_NAME); }

TEST(MessageFile, TheFirstRequestLeavesErrnoAlone) {
  errno = EDOM;
  EXPECT_EQ(Brand(), u"Tarvion");
  EXPECT_EQ(errno, EDOM);
}

TEST(MessageFile, ARefusedFileKeepsTheOldTexts) {
  const Bytes own = OwnFile();
  const size_t last_slot = kTextSlotsEnd - 4;
  const std::pair<const char*, Bytes> cases[] = {
      {"empty", {}},
      {"wrong size", WithNumber(own, 0, own.size() - 2)},
      {"wrong verifier", WithNumber(own, 4, 1661)},
      {"too few slots", CutTo(own, last_slot)},
      {"last text without end", CutTo(own, own.size() - 1)},
      {"text behind the file", WithNumber(own, last_slot, own.size() - last_slot)},
      {"distance that wraps around", WithNumber(own, last_slot, 0xFFFFFFFE)},
      {"text at an odd place", WithNumber(own, last_slot, 5)},
  };
  const char16_t* before = Brand().data();
  for (const auto& [what, file] : cases) EXPECT_FALSE(UseMessageFile(file)) << what;
  EXPECT_EQ(Brand().data(), before);
}

TEST(MessageFile, TextsOutliveAReload) {
  const Common::StringView before = Brand();
  const Common::Error error(LINE_TAG, Common::ErrorCode{1}, TEXT_BRAND_NAME);
  Bytes changed = OwnFile();
  changed[reinterpret_cast<const uint8_t*>(before.data()) - Common::GetMessageFile()] = 'M';

  ASSERT_TRUE(UseMessageFile(changed));
  EXPECT_EQ(Brand(), u"Marvion");
  EXPECT_EQ(before, u"Tarvion");
  EXPECT_EQ(error.Head()->GetText(), u"Tarvion");
  ReadMsgFromResource();
  EXPECT_EQ(Brand(), u"Tarvion");
}

}  // namespace
