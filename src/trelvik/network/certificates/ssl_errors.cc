#include "trelvik/network/certificates/ssl_errors.h"

#include <openssl/err.h>

#include <string>

#include "trelvik/core/debug/trace.h"
#include "trelvik/network/errors.h"

namespace Network {
namespace {

std::string EntryText(unsigned long code, size_t buffer_size) {
  std::string text(buffer_size, '\0');
  ERR_error_string_n(code, text.data(), text.size());
  return text.c_str();
}

// The oldest entry of the queue; success when there is none.
Common::Error MakeSSLError(Common::LineTag tag) {
  constexpr size_t kTextSize = 256;
  const char* file = nullptr;
  int line = 0;
  const char* data = nullptr;
  int flags = 0;
  const unsigned long code = ERR_get_error_all(&file, &line, nullptr, &data, &flags);
  if (code == 0) return Common::Success;
  return {tag,
          kSslError,
          ERR_reason_error_string(code),
          {{"SSLErrorCode", code},
           {"ErrorString", EntryText(code, kTextSize)},
           {"File", file},
           {"Line", line},
           {"Data", (flags & ERR_TXT_STRING) != 0 ? data : ""}}};
}

}  // namespace

Common::Error RaiseSslError(const Common::Error& error) {
  Common::Error chain = error;
  chain.SetCause(Common::Success);
  while (Common::Error entry = MakeSSLError(LINE_TAG)) chain = entry.SetCause(chain);
  Common::Event(Common::EventLevel::Debug, chain);
  return chain;
}

Common::Error GetSslErrors(std::string_view text) {
  constexpr size_t kTextSize = 120;
  if (ERR_peek_error() == 0) return Common::Success;
  std::string message = std::string(text) + ": \n";
  while (const unsigned long code = ERR_get_error()) message += EntryText(code, kTextSize) + '\n';
  return {LINE_TAG, kSslError, message};
}

Common::Error SslFailure(std::string_view text) {
  const Common::Error explained = GetSslErrors(text);
  return explained ? explained : Common::Error(LINE_TAG, kSslError, text);
}

}  // namespace Network
