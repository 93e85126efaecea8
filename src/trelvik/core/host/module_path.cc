#include "trelvik/core/host/module_path.h"

#include "platform/executable_path.h"

std::string DoGetExeFullPath() { return Platform::ExecutablePath(); }

namespace Common {

String GetModulePath() {
  constexpr char16_t kFirstNonAscii = 0x80;
  constexpr char16_t kPrivateUseBase = 0xF800;
  String path = Widen(DoGetExeFullPath());
  for (char16_t& unit : path) {
    if (unit >= kFirstNonAscii) unit += kPrivateUseBase;
  }
  return path;
}

}  // namespace Common
