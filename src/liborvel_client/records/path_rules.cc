#include "liborvel_client/records/path_rules.h"

#include <algorithm>

#include "libkiv_io/error.h"

namespace {

bool is_allowed_in_name(unsigned char symbol) {
  if (symbol < ' ') return symbol == '\t' || symbol == '\n' || symbol == '\r';
  return symbol != '/' && symbol != '\\' && symbol != ':';
}

}  // namespace

std::vector<std::string_view> components_of(std::string_view path) {
  std::vector<std::string_view> components;
  while (!path.empty()) {
    const size_t end = std::min(path.find('/', 1), path.size());
    components.push_back(path.substr(1, end - 1));
    path.remove_prefix(end);
  }
  return components;
}

bool is_name_component_valid(std::string_view component) {
  return !component.empty() && component != "." && component != ".." &&
         std::ranges::all_of(component, is_allowed_in_name);
}

int orvel_get_path_depth(std::string_view path) {
  if (path.empty()) return 0;
  return std::ranges::count(path, '/') + (path.starts_with('/') ? 0 : 1);
}

int orvel_get_path_depth_checked(std::string_view path) {
  if (!path.starts_with('/')) return -KIV_ERR_INVALID_PARAMS;
  const std::vector<std::string_view> components = components_of(path);
  return std::ranges::all_of(components, is_name_component_valid)
             ? static_cast<int>(components.size())
             : -KIV_ERR_INVALID_PARAMS;
}
