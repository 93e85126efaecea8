#include "trelvik/logging/events/colorizer.h"

#include <unistd.h>

#include <cstdlib>
#include <vector>

namespace Logging {
namespace {

constexpr long kLastAttribute = 8;
constexpr long kFirstForeground = 30;
constexpr long kLastForeground = 37;
constexpr long kFirstBackground = 40;
constexpr long kLastBackground = 47;

int* FieldFor(long number, Colorizer::Sequence& sequence) {
  if (number >= 0 && number <= kLastAttribute) return &sequence.Attribute;
  if (number >= kFirstForeground && number <= kLastForeground) return &sequence.Foreground;
  if (number >= kFirstBackground && number <= kLastBackground) return &sequence.Background;
  return nullptr;
}

}  // namespace

Colorizer::Colorizer(std::FILE* stream) : stream_(isatty(fileno(stream)) ? stream : nullptr) {}

void Colorizer::Escape(std::string_view sequence) {
  if (stream_) std::fwrite(sequence.data(), 1, sequence.size(), stream_);
}

std::optional<Colorizer::Sequence> Colorizer::ParseSequence(const char* text) {
  if (text[0] != kEscape || text[1] != '[') return std::nullopt;
  Sequence sequence;
  for (const char* next = text + kSequenceStart.size();;) {
    char* end = nullptr;
    const long number = std::strtol(next, &end, 10);
    int* field = FieldFor(number, sequence);
    if (!field || (*end != ';' && *end != 'm')) return std::nullopt;
    *field = static_cast<int>(number);
    next = end + 1;
    if (*end == 'm') {
      sequence.Length = next - text;
      return sequence;
    }
  }
}

void RemoveEscapeChars(std::pmr::string& text) {
  if (text.find(kEscape) == std::string::npos) return;
  std::pmr::string kept(text.get_allocator());
  kept.reserve(text.size());
  std::vector<size_t> open;  // Where in `kept` sequences may have begun.
  for (const char byte : text) {
    if (byte == kEscape) open.push_back(kept.size());
    kept += byte;
    if (byte != 'm' || open.empty()) continue;
    if (Colorizer::ParseSequence(&kept[open.back()])) {
      kept.resize(open.back());
      open.pop_back();
    } else {
      open.clear();  // This 'm' stays, and no sequence reaches across one.
    }
  }
  text = std::move(kept);
}

}  // namespace Logging
