#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "trelvik/logging/vocabulary/constants.h"

namespace Logging {

// The properties with which a reader finds a channel's files: their number, and the path of each
// under the prefix followed by its index.
inline constexpr char PROP_NUM_LOG_FILES[] = "number-of-logs";
inline constexpr std::string_view PROP_GET_LOG_FILE_PREFIX = "log-file-";

// One built-in property of a back end. A field that it is given must outlive it.
struct Property {
  // Shows and takes a number or a bool.
  template <class Field>
  static Property Writable(const char* name, Field& field) {
    return {name, [&field] { return ToText(field); },
            [&field](int64_t number) {
              field = static_cast<Field>(number);
              return LOGGING_RC_NOERROR;
            }};
  }

  // The same for a number that `accept` is told first, and may refuse with a result of its own.
  static Property Writable(const char* name, uint32_t& field,
                           const std::function<LoggingResult(uint32_t)>& accept) {
    Property property = Writable(name, field);
    property.Set = [accept, store = property.Set](int64_t number) {
      const LoggingResult refusal = accept(static_cast<uint32_t>(number));
      return refusal ? refusal : store(number);
    };
    return property;
  }

  // Shows a number, a bool or a string.
  template <class Field>
  static Property ReadOnly(const char* name, const Field& field) {
    return {name, [&field] { return ToText(field); }};
  }
  template <class Field>
  static Property ReadOnly(const char* name, const Field&& temporary) = delete;

  // Shows the number, bool or string that `compute` returns.
  template <class Function>
  static Property Computed(const char* name, Function compute) {
    return {name, [compute] { return ToText(compute()); }};
  }

  static std::string ToText(uint64_t number) { return std::to_string(number); }
  static std::string ToText(std::string text) { return text; }

  const char* Name;
  std::function<std::string()> Get;
  std::function<LoggingResult(int64_t number)> Set;  // None for a read-only property.
};

}  // namespace Logging
