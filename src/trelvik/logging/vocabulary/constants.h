// The numbers that every layer of logging shares with its callers.
#pragma once

#include <cstdint>

// What an operation on channels answers.
enum LoggingResult : uint32_t {
  LOGGING_RC_NOERROR = 0,
  LOGGING_RC_INTERNAL = 1,
  LOGGING_RC_INVALID_PARAM = 2,
  LOGGING_RC_REMOVE_CONSOLIDATED = 3,
  LOGGING_RC_ENDLESS_LOOP = 4,
  LOGGING_RC_CHANNEL_IS_ALREADY_EXISTS = 5,
  LOGGING_RC_CHANNEL_DOES_NOT_EXIST = 6,
  LOGGING_RC_UNSUPPORTED_BACKEND_TYPE = 7,
  LOGGING_RC_NO_SUCH_PROPERTY = 8,
  LOGGING_RC_PROPERTY_TYPE_MISMATCH = 9,
  LOGGING_RC_NO_ACCESS = 10,
  LOGGING_RC_READ_ONLY = 11,
};

enum : uint32_t {
  // Output flags: what a channel puts into its lines.
  OF_NATIVE_EOL = 0x4,      // The host's end of line, which is the same line feed as without it.
  OF_DEBUG = 0x8,           // A log scope also writes its own diagnostics.
  OF_TIMESTAMP = 0x10,      // Date and time.
  OF_TID = 0x20,            // Thread id.
  OF_SIGNATURE = 0x40,      // Level letter and event code.
  OF_DUMPERROR = 0x80,      // An error with all its causes, not only its own text.
  OF_NOLF = 0x100,          // No end of line.
  OF_DUMPLINE = 0x200,      // Source file and line.
  OF_DUMPFUNCTION = 0x400,  // Function name.
  OF_HIGHLIGHT = 0x800,     // Colours on a terminal.
  OF_PID = 0x1000,          // Process id.
  OF_PNAME = 0x2000,        // Process name.
  OF_TZD = 0x100000,        // Time-zone designator.
  OF_NOSTDERR = 0x200000,   // The console writes everything to standard output.

  // Back-end flags, which only a back end sets.
  BF_ESCAPES = 0x1,             // Colour sequences stay in the message.
  BF_PREFIX_RESOLVED = 0x4000,  // The message prefix is the same for every event.
  BF_SERIALIZE = 0x8000,        // Events are handled under the back end's lock.
};

namespace Logging {

// A channel writes the events whose level is at least its own; a channel of level 0 writes all.
enum EventLevel : int {
  kDebug = 1,
  kInformation = 2,
  kWarning = 3,
  kError = 4,
  kCritical = 5,
  kBlocked = 6,
};

enum class ChannelType : uint32_t {
  kNull = 0,
  kDebugger = 1,
  kConsole = 2,
  kFile = 4,
  kCustom = 6,
  kLogScope = 7,
  kGate = 8,
  kFileFolder = 9,
  kSharedFile = 10,
};

inline constexpr uint32_t kAllOutputFlags = 0x303FFC;
inline constexpr uint32_t kStandardFlags =
    OF_NATIVE_EOL | OF_TIMESTAMP | OF_TID | OF_SIGNATURE | OF_DUMPERROR | OF_TZD;

// As a maximum size, number of files or age.
inline constexpr uint32_t kNoLimit = 0xFFFFFFFF;

// Results that have no name in the control protocol and appear there as their number.
inline constexpr LoggingResult kResultBadRecord{12};
inline constexpr LoggingResult kResultNoReadableLog{12};
inline constexpr LoggingResult kResultNoWriter{13};

}  // namespace Logging
