#include "liborvel_client/v1/names.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "libkiv_io/log.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/records/path_rules.h"

namespace {

constexpr int kInvalidPath = -KIV_ERR_INVALID_PARAMS;
constexpr int kWebDepth = 3;
constexpr int kMinZephDepth = 2;

bool has_only_digits(std::string_view text) {
  return text.find_first_not_of("0123456789") == text.npos;
}

bool is_positive_number(std::string_view text) {
  return has_only_digits(text) && text.find_first_not_of('0') != text.npos;
}

// Why this is no file of an ordinary account; null if it is one.
const char* find_fault(const std::vector<std::string_view>& components) {
  if (components.size() < 2) return "files must be on the second level of fs hierarchy";
  if (components.size() > 2) {
    return "orvel supports only one level of directories, with files on the second level; a file "
           "name must be named /dir/file";
  }
  if (std::ranges::all_of(components, is_name_component_valid)) return nullptr;
  return "name components must be valid utf-8 strings without '/' or ':', and other than '.' and "
         "'..'";
}

int split_path(const std::string& path, v1_file_name& name) {
  const std::vector<std::string_view> components = components_of(path);
  if (const char* fault = find_fault(components)) {
    kiv_log(KIV_LOG_WARNING, "orvel_client: %s; invalid path is '%s'", fault, path.c_str());
    return kInvalidPath;
  }
  name = {.name = std::string(components[1]), .suffix = std::string(components[0])};
  return 0;
}

v1_naming_scheme scheme_for(const orvel_client& client, bool is_old_account) {
  return is_old_account && !client.caps.dirlistex ? v1_naming_scheme::kFileFirst
                                                  : v1_naming_scheme::kDirectoryFirst;
}

}  // namespace

int orvel_split_path(const orvel_client& client, const std::string& path, v1_file_name& name) {
  if (!path.starts_with('/')) return kInvalidPath;
  if (orvel_client_is_web(&client)) return orvel_get_web_path(client, path, name);
  if (!orvel_client_is_jwt(&client)) return split_path(path, name);
  if (orvel_get_path_depth_checked(path) < 0) return kInvalidPath;
  name = {.name = path};
  return 0;
}

int orvel_get_web_path(const orvel_client& client, const std::string& path, v1_file_name& name) {
  const int depth = orvel_get_path_depth_checked(path);
  if (client.zeph_peer ? depth < kMinZephDepth : depth != kWebDepth) return kInvalidPath;
  std::vector<std::string_view> components = components_of(path);
  const bool is_old_account = !client.zeph_peer && is_positive_number(components[0]);
  if (scheme_for(client, is_old_account) == v1_naming_scheme::kFileFirst)
    std::swap(components[1], components[2]);
  name = {};
  for (const std::string_view component : components) {
    if (!name.name.empty()) name.name += kV1NameSeparator;
    name.name += component;
  }
  return 0;
}

std::optional<v1_file_name> split_orvel_name(v1_naming_scheme scheme, std::string_view listed) {
  const size_t separator = listed.find(kV1NameSeparator);
  if (separator == listed.npos) return std::nullopt;
  v1_file_name parts{.name = std::string(listed.substr(separator + kV1NameSeparator.size())),
                     .suffix = std::string(listed.substr(0, separator))};
  if (parts.name.empty() || parts.suffix.empty()) return std::nullopt;
  if (scheme == v1_naming_scheme::kFileFirst) std::swap(parts.name, parts.suffix);
  return parts;
}

v1_naming_scheme get_naming_scheme(const orvel_client& client) {
  return scheme_for(client, client.account.has_legacy_name);
}

v1_naming_scheme get_naming_scheme_account(const orvel_client& client, std::string_view account) {
  return scheme_for(client, has_only_digits(account));
}

std::string v1_name_for_log(const v1_file_name& name) {
  return ".suffix = '" + name.suffix + "', .name = '" + name.name + "'";
}

std::string v1_name_for_detailed_log(const v1_file_name& name) {
  return kiv_log_quiet(KIV_LOG_INFO + 1) ? "" : v1_name_for_log(name) + ", ";
}
