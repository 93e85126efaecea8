// Whatever the reader accepts can be shown, copied, and written in a form that reads back the same.

#include <cstdlib>

#include "trelvik/core/error.h"
#include "trelvik/core/error_message.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const Common::Error error = Common::Error::Deserialize({data, size});
  Common::FormatErrorMessage(error);

  const std::vector<uint8_t> written = error.Serialize();
  if (Common::Error::Deserialize(written).Serialize() != written) std::abort();
  if (Common::Error(error).SetCause(error.Cause()).Serialize() != written) std::abort();
  return 0;
}
