#pragma once

#include <string>
#include <string_view>

namespace Platform {

// Where the resource `name` would lie if `executable` were installed as an application bundle.
// Here that is <its folder>/../share/<its name>/. Nothing is checked on the disk.
std::string BundleResourcePath(std::string_view executable, std::string_view name);

}  // namespace Platform
