#pragma once

#include <cstdint>
#include <string>

struct passwd;

namespace LinuxEx {

// A user's passwd record, without the password.
struct PasswdEntry {
  static constexpr uint32_t kNoId = 0xFFFFFFFF;

  // Null gives the empty entry.
  explicit PasswdEntry(const passwd* record = nullptr);

  uint32_t Uid = kNoId;
  uint32_t Gid = kNoId;
  std::string UserName;
  std::string Gecos;
  std::string HomeDirectory;
  std::string Shell;
};

// Fills `entry` and tells whether the user exists. Either answer is remembered for 20 seconds;
// `force` asks the system again at once. Any thread may call it, also during exit.
bool GetPasswdEntry(uint32_t uid, PasswdEntry& entry, bool force = false);

}  // namespace LinuxEx
