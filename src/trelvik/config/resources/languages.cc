#include "trelvik/config/resources/languages.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <utility>

#include "platform/preferred_languages.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/file/dir.h"

namespace Common {
namespace {

constexpr char kLanguageListVariable[] = "TARVION_LANGUAGE_LIST";
constexpr std::string_view kEnglish = "en";
constexpr size_t kLanguageCodeLength = 2;

// The regional variants that have resources of their own, by the start of a locale's name.
constexpr std::pair<std::string_view, std::string_view> LocaleMapping[] = {
    {"zh_TW", "zh_TW"}, {"zh_HK", "zh_TW"}, {"zh_MO", "zh_TW"}, {"zh_Hant", "zh_TW"},
    {"en_UK", "en_GB"}, {"es_MX", "es_MX"}, {"pt_BR", "pt_BR"}, {"en_GB", "en_GB"}};

std::optional<std::string> GetFallbackLocale(std::string_view language) {
  if (language == "zh_TW") return "zh";
  if (language == "es") return "es_ES";
  if (language == "pt_BR") return "pt";
  return std::nullopt;
}

std::vector<std::string> RequestedLanguages() {
  std::vector<std::string> tags;
  if (const char* list = std::getenv(kLanguageListVariable)) {
    tags.emplace_back();
    for (const char c : std::string_view(list)) {
      if (c == ';') {
        tags.emplace_back();
      } else {
        tags.back() += c;
      }
    }
  }
  for (std::string& tag : Platform::PreferredLanguages()) tags.push_back(std::move(tag));
  return tags;
}

const std::vector<std::string>& LanguageList() {
  static const auto* const languages = new std::vector(MakeLanguageList());
  return *languages;
}

}  // namespace

std::string ToSupportedLocale(std::string_view locale) {
  if (locale.size() < kLanguageCodeLength) return {};
  for (const auto& [prefix, supported] : LocaleMapping) {
    if (locale.starts_with(prefix)) return std::string(supported);
  }
  return std::string(locale.substr(0, kLanguageCodeLength));
}

std::vector<std::string> AutodetectLocales() {
  std::vector<std::string> locales;
  std::string base;  // the plain language of the variants just added
  const auto end_run = [&] {
    if (!base.empty()) locales.push_back(std::exchange(base, {}));
  };
  for (std::string tag : RequestedLanguages()) {
    std::replace(tag.begin(), tag.end(), '-', '_');
    const std::string locale = ToSupportedLocale(tag);
    const std::string language = locale.substr(0, kLanguageCodeLength);
    if (locale == language || language != base) end_run();
    if (locale != language) base = language;
    locales.push_back(locale);
  }
  end_run();
  return locales;
}

std::vector<std::string> MakeLanguageList() {
  const std::vector<std::string> locales = AutodetectLocales();
  if (std::all_of(locales.begin(), locales.end(), [](const auto& name) { return name.empty(); })) {
    return {std::string(kEnglish)};
  }
  std::vector<std::string> languages;
  const auto add_once = [&](const std::string& language) {
    if (std::find(languages.begin(), languages.end(), language) != languages.end()) return;
    languages.push_back(language);
  };
  for (const std::string& locale : locales) {
    add_once(locale);
    if (const auto fallback = GetFallbackLocale(locale)) add_once(*fallback);
  }
  return languages;
}

std::unique_ptr<si_file> OpenFileByLocale(si_dir& dir, std::string_view name,
                                          std::string_view locale) {
  if (locale.empty()) return nullptr;
  const String folder = locale == kEnglish ? String() : ConvertFromUtf8(locale) + u'/';
  return dir.OpenI(folder + ConvertFromUtf8(name), lock_mode::whole_file);
}

std::unique_ptr<si_file> OpenLocalizedDataFile(si_dir& dir, std::string_view name,
                                               std::string* locale_used) {
  for (const std::string& language : LanguageList()) {
    if (auto file = OpenFileByLocale(dir, name, language)) {
      if (locale_used != nullptr) *locale_used = language;
      return file;
    }
  }
  if (locale_used != nullptr) *locale_used = kEnglish;
  return OpenFileByLocale(dir, name, kEnglish);
}

}  // namespace Common
