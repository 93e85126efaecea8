#pragma once

// The three kinds of line that the SMB helper program writes; see docs/smb-helper.md. Each parser
// gives none for a line that does not fit.

#include <optional>
#include <string>
#include <string_view>

#include "trelvik/core/text/string.h"

namespace LinuxEx {

struct AddressLine {
  std::string Address;
  Common::String Name;  // the address, where the line has no name
  Common::String Workgroup;
  bool IsMaster = false;
};

struct HostLine {
  Common::String Name;  // never empty
  Common::String Workgroup;
};

struct ShareLine {
  Common::String Name;
  Common::String Description;
};

std::optional<AddressLine> ParseAddressLine(std::string_view line);
std::optional<HostLine> ParseHostLine(std::string_view line);
std::optional<ShareLine> ParseShareLine(std::string_view line);

// The field with each \xNN replaced by its byte. Any other backslash stands for itself.
std::string DecodeString(std::string_view field);

}  // namespace LinuxEx
