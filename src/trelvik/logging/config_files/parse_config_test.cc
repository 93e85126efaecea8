#include "trelvik/logging/config_files/parse_config.h"

#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "trelvik/logging/testing/fixtures.h"

namespace Logging::Testing {
namespace {

using testing::ElementsAre;
using testing::FieldsAre;
using testing::IsSupersetOf;
using TestSupport::WriteFile;

constexpr uid_t kStranger = 65533;

class ParseConfigTest : public LoggingTest {
 protected:
  void Apply(const std::string& statements) const {
    WriteFile(folder_ / "named.xml", "<config><logging>" + statements + "</logging></config>");
    ParseConfig(folder_.Path(), "named.xml", InitConfig::kNamedFile);
  }

  template <class Config = ChannelConfig>
  const Config& ConfigOf(const char* channel) {
    EXPECT_EQ(Logger().GetChannel(channel, copy_), LOGGING_RC_NOERROR) << channel;
    return dynamic_cast<const Config&>(*copy_);
  }

  std::unique_ptr<ChannelConfig> copy_;
};

TEST_F(ParseConfigTest, WhichFilesAndElementsCount) {
  const auto write = [&](const char* file, const std::string& root, const std::string& id) {
    WriteFile(folder_ / file,
              "<" + root +
                  "><other><logging><channel id='deep' type='null'/></logging></other>"
                  "<logging><channel id='" +
                  id + "' type='null'/></logging></" + root + ">");
  };
  write("a.config", "config", "a");
  write("b.CONFIG", "config", "b");
  write("c.config.bak", "config", "c");
  write("d.config", "settings", "d");
  write("my_logging_test.config", "logging_test", "e");
  WriteFile(folder_ / "f.config", "<config><logging><channel id='f' type='null'/></logging>\n<");

  ParseConfig(folder_.Path(), "", InitConfig::kExecutableFile);
  EXPECT_THAT(Logger().GetChannels(), ElementsAre("e"));
  Recorder trace;
  trace.Become("logging-trace");
  ParseConfig(folder_.Path(), "", InitConfig::kAllFiles);
  EXPECT_THAT(trace.Take(), testing::Contains(testing::StartsWith("XML parser error. Line 2,")));
  ParseConfig(folder_.Path(), "missing", InitConfig::kNamedFile);
  EXPECT_THAT(Logger().GetChannels(), ElementsAre("a", "e", "logging-trace"));
}

TEST_F(ParseConfigTest, StatementsRunInTheirOrder) {
  Apply(R"(<setlevel id="a" level="error"/>
           <channel id="a" type="console"/> <channel id="b" type="debugger"/>
           <channel id="gate" type="gate"/> <channel type="null"/> <channel id="typeless"/>
           <setlevel id="re:b|c" level="warn"/> <link id="b" to="a"/> <link id="null"/>
           <redirect id="panic" to="b"/> <default id="a"/>)");
  EXPECT_THAT(Logger().GetChannels(), ElementsAre("a", "b", "panic"));
  EXPECT_EQ(ConfigOf("a").Level, kInformation);
  EXPECT_EQ(ConfigOf("a").Flags, 0x1008F4U);
  EXPECT_EQ(ConfigOf("b").Level, kWarning);
  EXPECT_THAT(Logger().GetLinks("a"), ElementsAre("b"));
  EXPECT_EQ(Logger().GetRedirect("panic"), "b");
  EXPECT_EQ(Logger().GetDefaultChannel(), "a");
}

TEST_F(ParseConfigTest, AttributesAndProperties) {
  Recorder trace;
  trace.Become("logging-trace");
  Apply(R"(<channel id="a" type="debugger" flags="tid bogus  eol" level="Info" enabled="yes"/>
           <channel id="b" type="debugger" flags="" timestamp="true" stderr="false" enabled="2"
                    msgprefix="{pname} {date}"/>
           <channel id="c" type="debugger" tzd="false" tid="0" pid="1"/>
           <channel id="d" type="file" enabled="false" oneday="true" maxsize="many" append="0"/>
           <channel id="e" type="file" enabled="false" oneday="true" maxsize="0x1000" file="e.txt">
             <property name="own" type="dword">1Fh</property>
             <property name="bad" type="dword">abc</property>
             <property name="append" type="float">0</property>
           </channel>)");
  EXPECT_EQ(ConfigOf("a").Flags, 0x24U);
  EXPECT_FALSE(ConfigOf("a").Enabled);
  EXPECT_EQ(ConfigOf("b").Flags, OF_TIMESTAMP | OF_NOSTDERR);
  EXPECT_TRUE(ConfigOf("b").Enabled);
  EXPECT_EQ(ConfigOf("b").MsgPrefix, "logging_test {date}");
  EXPECT_EQ(ConfigOf("c").Flags, 0x10D4U);
  EXPECT_EQ(ConfigOf<FileConfig>("d").MaxSize, kNoLimit);
  EXPECT_FALSE(ConfigOf<FileConfig>("d").Append);
  EXPECT_EQ(ConfigOf<FileConfig>("e").MaxSize, 4096U);
  EXPECT_EQ(ConfigOf<FileConfig>("e").File, "e.txt");
  EXPECT_FALSE(ConfigOf<FileConfig>("e").Append);
  uint32_t own = 0;
  EXPECT_EQ(Logger().GetDWordProperty("e", "own", own), LOGGING_RC_NOERROR);
  EXPECT_EQ(own, 31U);
  EXPECT_THAT(trace.Take(), IsSupersetOf({"GetFlags: invalid flag value: bogus",
                                          "GetEventLevel: invalid event level value: Info",
                                          "PropReader: invalid dword property: abc",
                                          "PropReader: unsupported property type: float"}));
}

TEST_F(ParseConfigTest, EachFlagHasASwitch) {
  Apply(R"(<channel id="a" type="debugger" flags="" timestamp="1" tzd="1" tid="1" pid="1" pname="1"
                    signature="1" dumperror="1" nolf="1" debug="1" dumpline="1" dumpfunction="1"
                    highlight="1" eol="1" nostderr="1"/>
           <channel id="b" type="debugger" flags="" stderr="0"/>)");
  EXPECT_EQ(ConfigOf("a").Flags, kAllOutputFlags & ~OF_NOSTDERR);
  EXPECT_EQ(ConfigOf("b").Flags, OF_NOSTDERR);
}

TEST_F(ParseConfigTest, AttributesOfTheOtherFileChannels) {
  Apply(R"(<channel id="a" type="logscope" enabled="false" prefix="p" maxfiles="3" oneday="1"/>
           <channel id="b" type="logscope" enabled="false" compress="old"/>
           <channel id="c" type="sharedfile" file="f" timeout="7" maxsize="8"/>
           <channel id="d" type="filefolder" enabled="false" folder="d" file="f" prefix="p"
                    extension="e" maxsize="1" maxfiles="2" maxage="3" scanperiod="4"/>)");
  const auto scope = ConfigOf<LogScopeConfig>("a");
  EXPECT_THAT(std::tie(scope.Prefix, scope.MaxFiles, scope.MaxSize, scope.Compression),
              FieldsAre("p", 3, kNoLimit, LogScopeConfig::kPlain));
  EXPECT_EQ(ConfigOf<LogScopeConfig>("b").Compression, LogScopeConfig::kCompressRotated);
  const auto shared = ConfigOf<SharedFileConfig>("c");
  EXPECT_THAT(std::tie(shared.File, shared.Timeout, shared.MaxSize, shared.Flags),
              FieldsAre("f", 7, 8, 0x1030F4));
  const auto folder = ConfigOf<FileFolderConfig>("d");
  EXPECT_THAT(std::tie(folder.Folder, folder.File, folder.Prefix, folder.Extension, folder.MaxSize,
                       folder.MaxFiles, folder.MaxAge, folder.ScanPeriod),
              FieldsAre("d", "f", "p", "e", 1, 2, 3, 4));
}

TEST_F(ParseConfigTest, ZeroAndHugeNumbersAreNoLimit) {
  for (const std::string none : {"'0'", "'4294967296'", "'0xFFFFFFFFFF'"}) {
    Apply("<channel id='a' type='file' enabled='false' maxsize=" + none +
          "/><channel id='b' type='sharedfile' timeout='0' maxsize=" + none +
          "/><channel id='c' type='logscope' enabled='false' maxfiles=" + none +
          " maxsize=" + none +
          "/><channel id='d' type='filefolder' enabled='false' scanperiod='0' maxage=" + none +
          " maxfiles=" + none + " maxsize=" + none + "/>");
    EXPECT_EQ(ConfigOf<FileConfig>("a").MaxSize, kNoLimit);
    const auto shared = ConfigOf<SharedFileConfig>("b");
    EXPECT_THAT(std::tie(shared.MaxSize, shared.Timeout), FieldsAre(kNoLimit, 0));
    const auto scope = ConfigOf<LogScopeConfig>("c");
    EXPECT_THAT(std::tie(scope.MaxSize, scope.MaxFiles), FieldsAre(kNoLimit, kNoLimit));
    const auto folder = ConfigOf<FileFolderConfig>("d");
    EXPECT_THAT(std::tie(folder.MaxSize, folder.MaxFiles, folder.MaxAge, folder.ScanPeriod),
                FieldsAre(kNoLimit, kNoLimit, kNoLimit, 0));
  }
}

TEST_F(ParseConfigTest, AFileThatAStrangerCouldHaveWrittenIsSkipped) {
  const std::string path = folder_ / "a.config";
  WriteFile(path, "<config><logging><channel id='a' type='null'/></logging></config>");
  Recorder trace;
  trace.Become("logging-trace");
  const auto expect_skipped = [&] {
    ParseConfig(folder_.Path(), "", InitConfig::kAllFiles);
    EXPECT_THAT(trace.Take(), testing::Contains(testing::StartsWith("Skip " + path)));
    EXPECT_THAT(Logger().GetChannels(), ElementsAre("logging-trace"));
  };
  chmod(path.c_str(), 0646);
  expect_skipped();
  chmod(path.c_str(), 0644);
  // He may have left it there, whoever it belongs to.
  chmod(folder_.Path().c_str(), 01777);
  expect_skipped();
  chmod(folder_.Path().c_str(), 0777);
  if (chown(path.c_str(), kStranger, -1) != 0) GTEST_SKIP() << "needs a second user";
  expect_skipped();
  ASSERT_EQ(chown(path.c_str(), 0, -1), 0);
  ParseConfig(folder_.Path(), "", InitConfig::kAllFiles);
  EXPECT_THAT(Logger().GetChannels(), ElementsAre("a", "logging-trace"));
}

}  // namespace
}  // namespace Logging::Testing
