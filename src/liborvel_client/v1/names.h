// Between the caller's paths (paths.h) and the gateway's names. The gateway knows no directories:
// a file has a name and a suffix, and is listed as one text with "::" between the parts.
#pragma once

#include <optional>
#include <string>
#include <string_view>

struct orvel_client;

struct v1_file_name {
  std::string name;
  std::string suffix;  // The directory of an ordinary account; empty for all others.
};

// Which part of a listed name comes first. Old gateways list old accounts the second way.
enum class v1_naming_scheme { kDirectoryFirst, kFileFirst };

inline constexpr std::string_view kV1NameSeparator = "::";

// The gateway's name for a file's path, as fits the kind of account; -KIV_ERR_INVALID_PARAMS if
// there is none.
int orvel_split_path(const orvel_client& client, const std::string& path, v1_file_name& name);

// The same for a web client: "/a/b/c" becomes "a::b::c".
int orvel_get_web_path(const orvel_client& client, const std::string& path, v1_file_name& name);

// The parts of a listed name; none unless it has both.
std::optional<v1_file_name> split_orvel_name(v1_naming_scheme scheme, std::string_view listed);

// The scheme of the client's own account, and of one that a web client looks at.
v1_naming_scheme get_naming_scheme(const orvel_client& client);
v1_naming_scheme get_naming_scheme_account(const orvel_client& client, std::string_view account);

// ".suffix = 'dir', .name = 'file'", for the log line of a request.
std::string v1_name_for_log(const v1_file_name& name);

// The same and a comma, but only in a detailed log: for requests that come by the thousand.
std::string v1_name_for_detailed_log(const v1_file_name& name);
