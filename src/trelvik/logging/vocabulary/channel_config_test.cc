#include "trelvik/logging/vocabulary/channel_config.h"

#include "trelvik/core/testing/assertion_watcher.h"
#include "trelvik/logging/testing/fixtures.h"
#include "trelvik/logging/vocabulary/config_stream.h"

namespace Logging::Testing {
namespace {

using namespace std::string_literals;

std::string Stored(const ChannelConfig& config) {
  Serializer stream;
  StoreToStream(stream, config);
  return stream.Bytes();
}

std::unique_ptr<ChannelConfig> Restored(const std::string& bytes) {
  Deserializer stream(bytes);
  return RestoreFromStream(stream);
}

std::optional<uint64_t> FailureIn(const std::string& bytes) {
  try {
    Restored(bytes);
    return std::nullopt;
  } catch (const StreamFailure& failure) {
    return failure.Position;
  }
}

std::string Number(char value) { return "dwrd"s + value + "\0\0\0"s; }
std::string Bool(char value) { return "bool"s + value; }
std::string Text(const std::string& text) {
  return "str "s + static_cast<char>(text.size()) + "\0\0\0"s + text;
}

TEST(ChannelConfig, EveryKindSurvivesStreamRecordAndClone) {
  FileConfig file("f", false, 7, true);
  LogScopeConfig scope("p", 7, 8, LogScopeConfig::kCompressRotated, true);
  scope.Folder = "d";
  GateConfig gate(7, nullptr, nullptr, false);
  FileFolderConfig folder("d", "p", "e", 7, 8, 9, 10, "f");
  SharedFileConfig shared;
  shared.MaxSize = 7;
  shared.Timeout = 8;
  shared.File = "f";
  shared.OneDay = true;
  ConsoleConfig console;

  const std::tuple<ChannelConfig*, char, std::string> cases[] = {
      {&console, 2, ""},
      {&file, 4, Bool(0) + Bool(1) + Number(7) + Text("f")},
      {&scope, 7,
       Text("d") + Text("p") + Text("log") + Number(7) + Number(8) + Number(2) + Bool(1)},
      {&gate, 8, Text("127.0.0.1") + Number(7) + Bool(0)},
      {&folder, 9,
       Number(9) + Number(7) + Number(8) + Number(10) + Text("d") + Text("f") + Text("p") +
           Text("e")},
      {&shared, 10, Number(7) + Number(8) + Text("f") + Bool(1)},
  };
  for (const auto& [config, type, own_fields] : cases) {
    SCOPED_TRACE(int{type});
    config->Enabled = false;
    config->Level = kWarning;
    config->Flags = OF_TID;
    config->MsgPrefix = "> ";
    const std::string bytes =
        Number(type) + Number(type) + Bool(0) + Number(3) + Number(0x20) + Text("> ") + own_fields;
    EXPECT_EQ(Stored(*config), bytes);
    EXPECT_EQ(Stored(*Restored(bytes)), bytes);
    // The clone is gone before its record is read.
    const Block<_log_channel_config> record(config->Clone()->CreateLogConfig());
    EXPECT_EQ(Stored(*ChannelConfig::Create(record.get())), bytes);
  }
}

TEST(ChannelConfig, RecordsAreCheckedAndNullTextsAreEmpty) {
  _log_gate_channel_config record{};
  record.Enabled = 2;
  const std::pair<uint32_t, uint32_t> refused[] = {{32, 4}, {32, 3}, {32, 5}, {32, 11}, {31, 0}};
  for (const auto& [size, type] : refused) {
    record.Size = size;
    record.Type = type;
    EXPECT_EQ(ChannelConfig::Create(&record), nullptr) << type;
  }
  EXPECT_EQ(ChannelConfig::Create(nullptr), nullptr);

  record.Size = sizeof record;
  record.Type = 8;
  const std::unique_ptr<ChannelConfig> config = ChannelConfig::Create(&record);
  EXPECT_TRUE(config->Enabled);
  const Block<_log_channel_config> again(config->CreateLogConfig());
  EXPECT_STREQ(static_cast<_log_gate_channel_config&>(*again).Server, "");
}

TEST(ChannelConfig, DamagedStreamsFailWhereTheDamageIs) {
  const std::string sound = Stored(FileConfig("name", true, 1, false));
  EXPECT_EQ(FailureIn(sound), std::nullopt);
  EXPECT_EQ(FailureIn(sound.substr(0, sound.size() - 1)), sound.size() - 4);
  EXPECT_EQ(FailureIn(std::string(sound).replace(16, 4, "dwrd")), 16U);
  EXPECT_EQ(FailureIn(std::string(sound).replace(8, 8, Number(8))), 8U) << "a file as a gate";
  EXPECT_EQ(Restored(Number(5)), nullptr);
}

TEST(ChannelConfig, AnotherTypeIsNotAssigned) {
  Common::Testing::AssertionWatcher watcher;
  FileConfig file;
  static_cast<ChannelConfig&>(file) = ConsoleConfig();
  EXPECT_EQ(Stored(file), Stored(FileConfig()));
  EXPECT_THAT(watcher.Take(), testing::ElementsAre(testing::HasSubstr("source.GetType()")));
}

TEST(ChannelConfig, EachCustomConfigurationHoldsOneReference) {
  Recorder tracer;
  {
    CustomConfig config;
    config.TracerIf = &tracer;
    const std::unique_ptr<ChannelConfig> clone = config.Clone();
    *clone = config;
    const Block<_log_channel_config> record(config.CreateLogConfig());
    EXPECT_EQ(tracer.References, 2);
  }
  EXPECT_EQ(tracer.References, 0);
}

}  // namespace
}  // namespace Logging::Testing
