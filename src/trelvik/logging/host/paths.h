#pragma once

#include <string>
#include <string_view>

namespace Logging {

// The folder of the running executable, without a trailing '/', and its file name.
std::string GetExeDirectory();
std::string GetExeName();
// The executable's file name without its extension, looked up once.
const std::string& GetProcessName();

// The text before its last '.', or all of it.
std::string TrimExtension(std::string_view text);

// Puts a '/' between the two, unless `folder` is empty or ends with one.
std::string JoinPaths(std::string_view folder, std::string_view name);

}  // namespace Logging
