// Which paths an account has.
//
//   an ordinary account   /directory/file
//   a web client          /account/subaccount/file; another gateway any depth from two
//   a client with a token any depth
//
// No component is empty, "." or "..", or holds ':', '\' or a control character other than tab, line
// feed and carriage return.
#pragma once

#include <string>

#include "platform/export.h"

struct orvel_client;

// Both log why a path is not valid.
TRELVIK_EXPORT bool orvel_dir_path_is_valid(const orvel_client* client, const std::string& path);
TRELVIK_EXPORT bool orvel_file_path_is_valid(const orvel_client* client, const std::string& path);
