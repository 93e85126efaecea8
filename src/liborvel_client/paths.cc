#include "liborvel_client/paths.h"

#include "libkiv_io/log.h"
#include "liborvel_client/client.h"
#include "liborvel_client/records/path_rules.h"
#include "liborvel_client/v1/names.h"

namespace {

// The rule that a directory's path breaks; null if it breaks none.
const char* find_broken_rule(const orvel_client* client, const std::string& path) {
  if (!path.starts_with('/')) return "must start with '/'";
  if (path == "/") return nullptr;
  const int depth = orvel_get_path_depth_checked(path);
  if (orvel_client_is_jwt(client)) {
    return depth > 0 ? nullptr : "mustn't contain '\\', ':' or unprintable characters";
  }
  if (orvel_client_is_web(client)) {
    if (depth == 1 || depth == 2) return nullptr;
    return "must be absolute, have no more than two components, and doesn't contain '\\', ':' or "
           "unprintable characters";
  }
  if (depth == 1) return nullptr;
  return "must be absolute, have only one component, and doesn't contain '\\', ':' or unprintable "
         "characters";
}

}  // namespace

bool orvel_dir_path_is_valid(const orvel_client* client, const std::string& path) {
  const char* rule = find_broken_rule(client, path);
  if (rule) kiv_log(KIV_LOG_WARNING, "invalid orvel dir path '%s': %s", path.c_str(), rule);
  return rule == nullptr;
}

bool orvel_file_path_is_valid(const orvel_client* client, const std::string& path) {
  if (!path.starts_with('/')) {
    kiv_log(KIV_LOG_WARNING, "invalid orvel file path '%s': must start with '/'", path.c_str());
    return false;
  }
  v1_file_name name;
  return orvel_split_path(*client, path, name) == 0;
}
