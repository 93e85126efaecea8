#include "trelvik/core/host/environment.h"

#include <cstdlib>

#include "platform/trusted_variable.h"
#include "trelvik/core/text/utf8.h"

namespace Common {

String GetEnvVariable(StringView name) {
  const char* const bytes = Platform::TrustedVariable(ConvertToUtf8(name).c_str());
  String value;
  return ConvertFromUtf8(value, ViewOrEmpty(bytes)) ? value : String();
}

void SetEnvVariable(StringView name, StringView value) {
  setenv(ConvertToUtf8(name).c_str(), ConvertToUtf8(value).c_str(), /*overwrite=*/1);
}

}  // namespace Common
