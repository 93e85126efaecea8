#include "trelvik/logging/control/commands.h"

#include "trelvik/logging/testing/fixtures.h"

namespace Logging::Testing {
namespace {

class CommandsTest : public LoggingTest {
 protected:
  // Commands in their order, each with its reply.
  static void Converse(const std::vector<std::pair<std::string, std::string>>& script) {
    for (const auto& [command, reply] : script) EXPECT_EQ(HandleCommand(command), reply) << command;
  }
};

TEST_F(CommandsTest, ShowAndChangeChannels) {
  Converse({
      {"list", ""},
      {"  LEVEL  <default> ", "INFORMATION"},
      {"tune Main Console", "ok"},
      {"default Main", "ok"},
      {"default", "name=Main"},
      {"level <default> WARN", "ok"},
      {"disable debugger", "ok"},
      {"List them",
       "name=Main,type=console,enabled=1,level=WARNING,default=1;"
       "name=debugger,type=debugger,enabled=0,level=INFORMATION,default=0"},
      {"enable debugger", "ok"},
      {"flags Main tid eol", "ok"},
      {"flags Main pid bogus", "Error: invalid flag: bogus"},
      {"flags Main", "flags=OF_TID | OF_NATIVE_EOL"},
      {"link null <default>", "ok"},
      {"link panic Main", "ok"},
      {"redirect <default> debugger", "ok"},
      {"config <default>",
       "name=<default>,type=console,enabled=yes,level=WARNING,"
       "flags=OF_TID | OF_NATIVE_EOL,msgprefix=,redirect=debugger,links=null panic;"},
      {"redirect debugger <default>", "Error: unable to set redirection: LOGGING_RC_ENDLESS_LOOP"},
      {"redirect Main <self>", "ok"},
      {"redirect debugger <default>", "ok"},
      {"unlink re:null|panic Main", "ok"},
      {"unlink null Main", "Error: unable to unlink channels: LOGGING_RC_CHANNEL_DOES_NOT_EXIST"},
      {"delete <default>", "ok"},
      {"config null",
       "name=null,type=null,enabled=yes,level=INFORMATION,flags=<none>,msgprefix=,"
       "redirect=<not redirected>,links=<no links>;"},
  });
}

TEST_F(CommandsTest, TuneFilesAndTheirProperties) {
  const std::string path = folder_ / "a.log";
  Converse({
      {"tune f file maxSize=4096", "Error: invalid file name"},
      {"tune f filefolder folder=", "Error: invalid file name"},
      {"tune f file file=" + path + ",append=on,maxSize=4096", "ok"},
      {"prop f maxSize", "maxSize=4096"},
      {"prop f append", "append=0"},
      {"prop f append=2", "ok"},
      {"prop f maxSize=", "ok"},
      {"prop f maxSize=big", "Error: unable to set property: LOGGING_RC_PROPERTY_TYPE_MISMATCH"},
      {"prop f file=b", "Error: unable to set property: LOGGING_RC_READ_ONLY"},
      {"prop f own= 12", "ok"},
      {"prop f own", "props=1,own= 12"},
      {"prop f more=0x1F", "ok"},
      {"prop f other=1 2", "Error: unable to set property: LOGGING_RC_PROPERTY_TYPE_MISMATCH"},
  });
  EXPECT_THAT(
      HandleCommand("config f"),
      testing::ContainsRegex("links=<no links>,append=1,active=1,oneday=0,maxSize=0,file=" + path +
                             ",homeDir=[^,]+,number-of-logs=2,props=1,more=0x1F,own= 12;$"));
  Converse({
      {"prop f own=", "ok"},
      {"prop f own", "Error: unable to get property: LOGGING_RC_NO_SUCH_PROPERTY"},
      {"tune f file file=" + path, "ok"},
      {"prop f maxSize", "maxSize=1048576"},
  });
}

TEST_F(CommandsTest, TuneTheOtherFileChannels) {
  if (RanInOwnProcess()) return;
  const Initialize logging({.LogFolder = folder_.Path()});
  const std::pair<std::string, std::string> cases[] = {
      {"sharedfile file=s,timeout=7", ",maxSize=33554432,timeout=7,file=s,"},
      {"filefolder folder=d,prefix=p,extension=e,maxAge=3,maxSize=2",
       ",maxSize=2,maxFiles=4294967295,maxAge=3,scanPeriod=1800000,folder=d,prefix=p,extension=e,"},
      {"logscope",
       ",prefix=c,extension=log,maxSize=1048576,maxFiles=10,number-of-logs=10,compress=1,"},
      {"logscope prefix=p,maxSize=9,maxFiles=2,compress=old",
       ",prefix=p,extension=log,maxSize=9,maxFiles=2,number-of-logs=2,compress=2,"},
  };
  for (const auto& [words, properties] : cases) {
    EXPECT_EQ(HandleCommand("tune c " + words), "ok");
    EXPECT_THAT(HandleCommand("config c"), testing::HasSubstr(properties));
  }
}

TEST_F(CommandsTest, Statistics) {
  HandleCommand("tune stat-a null");
  Say("stat-a", "handled");
  Log(LOG_TAG, kDebug, Channel("stat-a"), "skipped");
  Say("stat-b", "dropped");
  EXPECT_THAT(HandleCommand("stat"),
              testing::HasSubstr("name=stat-a,count=2,exists=1,usageCount=1;"
                                 "name=stat-b,count=1,exists=0,usageCount=0"));
}

TEST_F(CommandsTest, Refusals) {
  for (const char* text : {"config", "default a b", "delete", "disable", "enable", "flags", "level",
                           "link a", "prop a", "redirect a", "trace 1 2 3", "tune a", "unlink a"}) {
    EXPECT_EQ(HandleCommand(text), "Error: invalid parameters") << text;
  }
  const std::string missing = ": LOGGING_RC_CHANNEL_DOES_NOT_EXIST";
  Converse({
      {"", "Error: unsupported command"},
      {"lis", "Error: unsupported command"},
      {"trace", "Error: tracepoint with specified id is not registered"},
      {"level null 2", "Error: invalid level identifier"},
      {"tune a Gate", "Error: unable to tune channel: LOGGING_RC_INVALID_PARAM"},
      {"tune panic null", "Error: unable to tune channel: LOGGING_RC_INVALID_PARAM"},
      {"enable a", "Error: unable to retrieve channel config" + missing},
      {"link a null", "Error: unable to link channels" + missing},
      {"delete a", "Error: unable to delete channel" + missing},
      {"default <default>", "Error: unable to set default channel" + missing},
  });
}

}  // namespace
}  // namespace Logging::Testing
