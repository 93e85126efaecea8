#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "trelvik/config/resources/module.h"
#include "trelvik/core/text/string.h"

// The running program's own resource module. Any thread may call; nothing may before `main`.

namespace Common {

// Opened on first use, and then open until the process ends; null when it cannot be opened.
ResourceApi::ModuleHandle* GetResourceApiModule();

}  // namespace Common

// Loads the message file unless that has been done. It waits for another thread that is at it, and
// returns at once when called from inside the loading. Leaves errno as it was.
void EnsureMessageFileLoaded();

// Reads the message file of the current language from the program's module and uses it. Without a
// sound one the earlier texts stay; when there are none, it says where it looked and aborts.
void ReadMsgFromResource();

// A string of "resource.xml", valid until the process ends. A missing one is an assertion and null.
const char16_t* LoadStringResource(std::string_view id);

// A whole file in the user's language. Empty also when it is missing or damaged.
std::vector<uint8_t> LoadResourceFromData(std::string_view name);

// A file in the user's language as a stream, or null. Of each unit of the name the low byte counts.
// Read until nothing comes: only that compares the checksum.
std::unique_ptr<si_file> ZipDataFileOpen(Common::StringView name);
