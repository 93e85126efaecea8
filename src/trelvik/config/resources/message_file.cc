// Reads the unpacked message file of the build folder, until the resource module can be opened.

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <string>

#include "trelvik/core/error_data.h"
#include "trelvik/core/module_path.h"
#include "trelvik/core/text_id.h"

namespace {

const std::string* LoadMessageFile() {
  const int callers_errno = errno;
  const std::string program = DoGetExeFullPath();
  std::ifstream file(program.substr(0, program.rfind('/')) + "/../resources/msp_trelvik_tool.msg");
  if (!file) std::abort();
  const auto* const bytes = new std::string(std::istreambuf_iterator<char>(file), {});
  Common::SetMessageFile(bytes->data());
  errno = callers_errno;
  return bytes;
}

}  // namespace

const char16_t* GetTextFromMessageFile(TextFromMessageFile id) {
  static const std::string* const file = LoadMessageFile();
  const char* const slot = file->data() + static_cast<uint32_t>(id);
  uint32_t distance = 0;
  std::memcpy(&distance, slot, sizeof(distance));
  return reinterpret_cast<const char16_t*>(slot + distance);
}
