#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

class si_dir;
class si_file;

// Which languages the user reads, and how a file is found in them (docs/resource-module.md).
namespace Common {

// The name under which resources for a locale are kept: "zh_HK" gives "zh_TW", "de_AT" gives "de".
// Empty for a name of fewer than two characters.
std::string ToSupportedLocale(std::string_view locale);

// The supported locales for TARVION_LANGUAGE_LIST and then for the user's preferred languages, each
// run of regional variants followed by its plain language. Entries may repeat, or be empty.
std::vector<std::string> AutodetectLocales();

// The languages in which files are looked for, the most preferred first: AutodetectLocales with
// fallbacks and without repetitions, or "en" alone. The process goes by the first one it made.
std::vector<std::string> MakeLanguageList();

// Opens `name` in the folder of that locale; English has none. Null for an empty locale.
std::unique_ptr<si_file> OpenFileByLocale(si_dir& dir, std::string_view name,
                                          std::string_view locale);

// Opens `name` in the first language of the process's list that has it, else in English.
std::unique_ptr<si_file> OpenLocalizedDataFile(si_dir& dir, std::string_view name,
                                               std::string* locale_used = nullptr);

}  // namespace Common
