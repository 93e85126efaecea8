#include "platform/bundle_resources.h"

#include <filesystem>

namespace Platform {

std::string BundleResourcePath(std::string_view executable, std::string_view name) {
  const std::filesystem::path program(executable);
  return (program.parent_path() / "../share" / program.filename() / name).lexically_normal();
}

}  // namespace Platform
