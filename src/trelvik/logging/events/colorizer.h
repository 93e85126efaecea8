// ANSI colour sequences: written to terminals, kept out of everything else.
#pragma once

#include <cstdio>
#include <memory_resource>
#include <optional>
#include <string>
#include <string_view>

#include "trelvik/core/non_copyable.h"

namespace Logging {

inline constexpr char kEscape = '\033';
inline constexpr std::string_view kSequenceStart = "\033[";

// Writes sequences to a stream if that is a terminal, and resets its colours at the end.
class Colorizer : Common::NonCopyable {
 public:
  static constexpr std::string_view kReset = "\033[0m";

  struct Sequence {
    int Attribute = 0;
    int Foreground = -1;
    int Background = -1;
    size_t Length = 0;
  };

  explicit Colorizer(std::FILE* stream);
  ~Colorizer() { Escape(kReset); }

  void Escape(std::string_view sequence);

  // The complete colour sequence at the start of a NUL-terminated text.
  static std::optional<Sequence> ParseSequence(const char* text);

 private:
  std::FILE* stream_;  // Null when colours are off.
};

// Cuts out what ParseSequence accepts, and also the sequences that such a cut brings together.
void RemoveEscapeChars(std::pmr::string& text);

}  // namespace Logging
