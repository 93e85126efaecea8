#include "trelvik/network/smb/answers.h"

#include <array>
#include <cstdlib>

#include "trelvik/core/text/utf8.h"

namespace LinuxEx {
namespace {

constexpr std::string_view kEscapeMark = "\\x";
constexpr size_t kEscapeDigits = 2;
constexpr size_t kEscapeSize = kEscapeMark.size() + kEscapeDigits;
constexpr std::string_view kMasterFlag = "M";

// The byte of the escape with which `text` begins, if it does.
std::optional<char> ReadEscape(std::string_view text) {
  if (text.size() < kEscapeSize || !text.starts_with(kEscapeMark)) return std::nullopt;
  const std::string digits(text.substr(kEscapeMark.size(), kEscapeDigits));
  char* end = nullptr;
  const unsigned long value = std::strtoul(digits.c_str(), &end, 16);
  if (end != digits.c_str() + kEscapeDigits) return std::nullopt;
  return static_cast<char>(value);
}

// The line cut at its first spaces into that many fields, of which the last takes the rest.
template <size_t kCount>
std::optional<std::array<std::string_view, kCount>> Split(std::string_view line) {
  std::array<std::string_view, kCount> fields;
  for (size_t index = 0; index + 1 < kCount; ++index) {
    const size_t space = line.find(' ');
    if (space == std::string_view::npos) return std::nullopt;
    fields[index] = line.substr(0, space);
    line.remove_prefix(space + 1);
  }
  fields.back() = line;
  return fields;
}

Common::String DecodeText(std::string_view field) {
  return Common::ConvertFromUtf8(DecodeString(field));
}

}  // namespace

std::optional<AddressLine> ParseAddressLine(std::string_view line) {
  const auto fields = Split<4>(line);
  if (!fields) return std::nullopt;
  const auto& [address, name, workgroup, flag] = *fields;
  if (flag.size() != 1) return std::nullopt;
  return AddressLine{.Address = DecodeString(address),
                     .Name = DecodeText(name.empty() ? address : name),
                     .Workgroup = DecodeText(workgroup),
                     .IsMaster = flag == kMasterFlag};
}

std::optional<HostLine> ParseHostLine(std::string_view line) {
  const auto fields = Split<3>(line);
  if (!fields) return std::nullopt;
  const auto& [name, workgroup, rest] = *fields;
  HostLine host{.Name = DecodeText(name), .Workgroup = DecodeText(workgroup)};
  if (host.Name.empty()) return std::nullopt;
  return host;
}

std::optional<ShareLine> ParseShareLine(std::string_view line) {
  const auto fields = Split<2>(line);
  if (!fields) return std::nullopt;
  const auto& [name, description] = *fields;
  return ShareLine{.Name = DecodeText(name), .Description = DecodeText(description)};
}

std::string DecodeString(std::string_view field) {
  std::string decoded;
  while (!field.empty()) {
    const std::optional<char> escaped = ReadEscape(field);
    decoded.push_back(escaped.value_or(field.front()));
    field.remove_prefix(escaped ? kEscapeSize : 1);
  }
  return decoded;
}

}  // namespace LinuxEx
