#pragma once

#include <map>
#include <string>

namespace TestSupport {

// The files of a resource module, by name.
using ModuleFiles = std::map<std::string, std::string>;

// A zip archive of `files`, stored, as the program `zip` makes it.
std::string PackModule(const ModuleFiles& files);

// The archive with one bit flipped where `content` first stands in it.
std::string Damaged(std::string archive, const std::string& content);

// The message file of this build.
std::string OwnMessageFile();

}  // namespace TestSupport
