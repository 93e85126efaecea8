// What makes a path (paths.h), in every version of the protocol.
#pragma once

#include <string_view>
#include <vector>

bool is_name_component_valid(std::string_view component);

// What follows each '/' of an absolute path.
std::vector<std::string_view> components_of(std::string_view path);

// The number of components of a path with or without its leading '/'.
int orvel_get_path_depth(std::string_view path);

// The number of components of an absolute path, or -KIV_ERR_INVALID_PARAMS unless all are valid.
int orvel_get_path_depth_checked(std::string_view path);
