#include "trelvik/core/command_line/parser.h"

#include <algorithm>
#include <utility>

#include "trelvik/core/error.h"
#include "trelvik/core/texts.h"

namespace Common {
namespace {

Error ParseError(LineTag tag) {
  return Error(tag, kCommandLineDoesNotParse, TEXT_COMMON_ERROR_FAILED_TO_PARSE_COMMAND_LINE);
}

}  // namespace

CommandLineParser::CommandLineParser(ParametrizedParser::Prefixes prefixes,
                                     ParametrizedParser::ValueSeparators separators,
                                     ParametrizedParser::Keywords keywords)
    : prefixes_(std::move(prefixes)),
      separators_(std::move(separators)),
      keywords_(std::move(keywords)) {}

void CommandLineParser::ParseNextArgument(TokenEnumerator& tokens,
                                          CommandLine& command_line) const {
  const StringView token = tokens.GetToken();
  const auto prefix = std::find_if(prefixes_.begin(), prefixes_.end(),
                                   [token](const String& item) { return token.starts_with(item); });
  if (prefix == prefixes_.end()) {
    command_line.HandlePositionalArg(token);
  } else {
    ParseKeyword(token.substr(prefix->size()), command_line);
  }
  tokens.Next();
}

void CommandLineParser::ParseKeyword(StringView text, CommandLine& command_line) const {
  for (const String& separator : separators_) {
    const size_t at = text.find(separator);
    if (at == StringView::npos) continue;
    return ParseNamedArg(text.substr(0, at), text.substr(at + separator.size()), command_line);
  }
  ParseOption(text, command_line);
}

void CommandLineParser::ParseOption(StringView name, CommandLine& command_line) const {
  if (!keywords_.Options.contains(name)) throw ParseError(LINE_TAG);
  command_line.HandleOption(name);
}

void CommandLineParser::ParseNamedArg(StringView name, StringView value,
                                      CommandLine& command_line) const {
  if (!keywords_.NamedArguments.contains(name)) throw ParseError(LINE_TAG);
  command_line.HandleNamedArg(name, value);
}

CommandLineParser ParametrizedParser::Create(Prefixes prefixes, ValueSeparators separators,
                                             Keywords keywords) {
  return CommandLineParser(std::move(prefixes), std::move(separators), std::move(keywords));
}

CommandLine ParseCommandLine(TokenEnumerator tokens, const CommandLineParser& parser) {
  CommandLine command_line(parser.IsCaseSensitive());
  while (tokens.IsValid()) parser.ParseNextArgument(tokens, command_line);
  return command_line;
}

}  // namespace Common
