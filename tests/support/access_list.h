#pragma once

#include <string>

namespace TestSupport {

// user::rwx user:1234:rwx group::--- mask::rwx other::---, so the mode reads 0770.
inline constexpr char kOneNamedUser[] =
    "0x0200000001000700ffffffff02000700d204000004000000ffffffff10000700ffffffff20000000ffffffff";

// The command that gives entries this list as their "access" or their "default" list.
inline std::string SetList(const std::string& kind, const std::string& entries) {
  return "setfattr -n system.posix_acl_" + kind + " -v " + kOneNamedUser + ' ' + entries;
}

}  // namespace TestSupport
