#pragma once

#include <ctime>
#include <string>

namespace Logging {

std::tm ToLocalTime(std::time_t time);

// In a strftime format that yields fewer than 64 characters.
std::string FormatTime(const char* format, const std::tm& time);
std::string FormatLocalTime(const char* format, std::time_t time);

// Not std::time, which on some hosts lags behind the clock that dates files.
std::time_t CurrentTime();

// Below 0, 0 or above it: whether the first time is of an earlier local day than the second, of the
// same or of a later one.
int CompareDays(std::time_t first, std::time_t second);

}  // namespace Logging
