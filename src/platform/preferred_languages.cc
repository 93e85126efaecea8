#include "platform/preferred_languages.h"

#include <cstdlib>
#include <sstream>

namespace Platform {
namespace {

// As everywhere on this host, the first of the variables that is set overrides the others.
const char* LanguageSetting() {
  for (const char* variable : {"LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"}) {
    const char* value = std::getenv(variable);
    if (value != nullptr && *value != '\0') return value;
  }
  return "";
}

}  // namespace

std::vector<std::string> PreferredLanguages() {
  std::vector<std::string> languages;
  std::istringstream setting(LanguageSetting());
  for (std::string locale; std::getline(setting, locale, ':');) {
    std::string tag = locale.substr(0, locale.find_first_of(".@"));
    if (!tag.empty() && tag != "C" && tag != "POSIX") languages.push_back(std::move(tag));
  }
  return languages;
}

}  // namespace Platform
