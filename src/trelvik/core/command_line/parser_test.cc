#include "trelvik/core/command_line/parser.h"

#include <gtest/gtest.h>

#include "trelvik/core/error.h"
#include "trelvik/core/testing/assertion_watcher.h"
#include "trelvik/core/testing/error_codes.h"

namespace Common {
namespace {

CommandLine Parse(const std::vector<const char*>& arguments, bool case_sensitive = true) {
  const CommandLineParser parser = ParametrizedParser::Create({u"-", u"/"}, {u"=", u":"},
                                                              {.Options = {u"v", u"-help", u"LOUD"},
                                                               .NamedArguments = {u"u", u"h", u"x"},
                                                               .CaseSensitive = case_sensitive});
  return ParseCommandLine(
      CreateTokenEnumerator(arguments.data(), arguments.data() + arguments.size()), parser);
}

TEST(CommandLine, SortsTokensIntoTheirKinds) {
  const CommandLine line = Parse({"-u=zoë", "", "/u:bob", "-h=srv:8443", "--help", "-x=", "word"});
  EXPECT_EQ(line.GetNamedArgValue(u"u"), (std::vector<String>{u"zoë", u"bob"}));
  EXPECT_EQ(line.GetNamedArgValue(u"u", u"nobody"), u"bob");
  EXPECT_EQ(line.GetNamedArgValue(u"h", u""), u"srv:8443");
  EXPECT_EQ(line.GetNamedArgValue(u"x", u"default"), u"");
  EXPECT_EQ(line.GetNamedArgValue(u"c", u"default"), u"default");
  EXPECT_TRUE(line.IsOptionSpecified(u"-help"));
  EXPECT_FALSE(line.IsOptionSpecified(u"v"));
  ASSERT_EQ(line.GetPositionalArgCount(), 2);
  EXPECT_EQ(line.GetPositionalArg(1), u"word");

  Testing::AssertionWatcher assertions;
  EXPECT_EQ(line.GetPositionalArg(2), u"");
  EXPECT_EQ(assertions.Take().size(), 1);
}

TEST(CommandLine, RefusesWhatIsNotAKeyword) {
  for (const char* token : {"-x:a=b", "-v=1", "-u", "-", "-U=alice"}) {
    try {
      Parse({"-v", token});
      ADD_FAILURE() << token;
    } catch (const Error& error) {
      EXPECT_EQ(error.Code(), kCommandLineDoesNotParse) << token;
    }
  }
}

TEST(CommandLine, MayIgnoreTheCaseOfNames) {
  EXPECT_FALSE(Parse({"-LOUD"}).IsOptionSpecified(u"Loud"));
  EXPECT_TRUE(Parse({"-LOUD"}, false).IsOptionSpecified(u"Loud"));
}

TEST(TokenEnumerator, ThrowsPastItsEnd) {
  TokenEnumerator tokens({});
  EXPECT_THROW(tokens.GetToken(), Error);
  EXPECT_THROW(tokens.Next(), Error);
}

}  // namespace
}  // namespace Common
