#include "trelvik/logging/backends/console_backend.h"

#include <algorithm>
#include <cstdio>

#include "trelvik/logging/events/colorizer.h"

namespace Logging {
namespace {

std::string_view ColourOf(int level) {
  if (level <= kDebug) return "\033[1;30m";
  if (level == kInformation) return "\033[1;32m";
  if (level == kWarning) return "\033[1;33m";
  return "\033[1;31m";
}

void Put(std::string_view text, std::FILE* stream) {
  std::fwrite(text.data(), 1, text.size(), stream);
}

// To a terminal, U+0080 to U+009F are escape sequences of one character. Their first byte must not
// wait for its second behind a sequence that is cut out either.
void ReplaceShortSequences(std::string& line) {
  for (size_t at = 0; (at = line.find('\xC2', at)) != std::string::npos; ++at) {
    const auto next = static_cast<unsigned char>(line[at + 1]);
    const bool is_sequence = next >= 0x80 && next <= 0x9F;
    if (is_sequence || next == kEscape) line[at] = '?';
    if (is_sequence) line[at + 1] = '?';
  }
}

// No escape byte gets out but as the start of a whole colour sequence, so none can join what
// follows a cut.
void PutColoured(std::string_view text, std::FILE* stream, Colorizer& colorizer) {
  for (size_t start; (start = text.find(kEscape)) != std::string_view::npos;) {
    Put(text.substr(0, start), stream);
    text.remove_prefix(start);
    size_t length = 1;
    if (text.starts_with(kSequenceStart)) {
      length =
          std::min(text.find_first_not_of("0123456789;", kSequenceStart.size()), text.size() - 1) +
          1;
    }
    if (text[length - 1] == 'm') colorizer.Escape(text.substr(0, length));
    text.remove_prefix(length);
  }
  Put(text, stream);
}

}  // namespace

void ConsoleBackend::HandleEvent(LogEvent& event) {
  const int level = event.GetCommonData().Level;
  const uint32_t flags = GetFlags();
  std::FILE* stream = level >= kWarning && !(flags & OF_NOSTDERR) ? stderr : stdout;
  std::string line;
  event.GetOutputBuffer(flags, GetPrefix(), line);
  ReplaceShortSequences(line);

  const bool highlight = flags & OF_HIGHLIGHT;
  if (highlight || line.find(kEscape) != std::string::npos) {
    Colorizer colorizer(stream);
    if (highlight) colorizer.Escape(ColourOf(level));
    PutColoured(line, stream, colorizer);
    if (highlight) colorizer.Escape(Colorizer::kReset);
  } else {
    Put(line, stream);
  }
  std::fflush(stream);
}

}  // namespace Logging
