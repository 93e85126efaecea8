#pragma once

#include <functional>
#include <set>

#include "trelvik/core/command_line/command_line.h"
#include "trelvik/core/command_line/token_enumerator.h"
#include "trelvik/core/error_code.h"
#include "trelvik/core/text/string.h"

namespace Common {

inline constexpr ErrorCode kCommandLineDoesNotParse{10};

namespace ParametrizedParser {

// Greatest first, which is the order in which items are tried: "--" before "-", "=" before ":".
using Items = std::set<String, std::greater<>>;

// What marks a token as an option or a named argument.
using Prefixes = Items;
// What parts a name from its value. The first one that occurs anywhere in the token decides.
using ValueSeparators = Items;

// The names that may stand behind a prefix.
struct Keywords {
  Items Options;
  Items NamedArguments;
  // Whether the parsed command line tells names apart by their case.
  bool CaseSensitive = true;
};

}  // namespace ParametrizedParser

// The grammar of a command line; ParametrizedParser::Create makes one.
class CommandLineParser {
 public:
  CommandLineParser(ParametrizedParser::Prefixes prefixes,
                    ParametrizedParser::ValueSeparators separators,
                    ParametrizedParser::Keywords keywords);

  // Moves one token into `command_line`; throws kCommandLineDoesNotParse for an unknown name. The
  // error does not repeat the token, which may hold a password.
  void ParseNextArgument(TokenEnumerator& tokens, CommandLine& command_line) const;

  bool IsCaseSensitive() const { return keywords_.CaseSensitive; }

 private:
  void ParseKeyword(StringView text, CommandLine& command_line) const;
  void ParseOption(StringView name, CommandLine& command_line) const;
  void ParseNamedArg(StringView name, StringView value, CommandLine& command_line) const;

  ParametrizedParser::Prefixes prefixes_;
  ParametrizedParser::ValueSeparators separators_;
  ParametrizedParser::Keywords keywords_;
};

namespace ParametrizedParser {
CommandLineParser Create(Prefixes prefixes, ValueSeparators separators, Keywords keywords);
}  // namespace ParametrizedParser

// Parses all tokens; the first error is thrown.
CommandLine ParseCommandLine(TokenEnumerator tokens, const CommandLineParser& parser);

}  // namespace Common
