#pragma once

#include <curl/curl.h>

#include <memory>
#include <string>
#include <string_view>

#include "trelvik/core/non_copyable.h"
#include "trelvik/network/http/transport.h"

// libcurl's objects with owners. For the HTTP layer and the registration server's connection.
namespace Http::Curl {

// Sets libcurl up, once. Everything that makes one of its objects calls this first.
void InitializeLibrary();

// One easy handle with the limits of all our requests. It traces its transfers when the log
// channel takes debug lines at the time it is made.
class Handle : Common::NonCopyable {
 public:
  // Throws kCannotInitializeCurl.
  Handle();
  ~Handle();

  CURL* Get() const { return easy_; }

  // Numbers must be long or curl_off_t, as the option says. libcurl copies texts.
  template <typename Value>
  void Set(CURLoption option, Value value) {
    curl_easy_setopt(easy_, option, value);
  }
  void Set(CURLoption option, const std::string& text) { Set(option, text.c_str()); }

  // The body to send. It is borrowed until the transfer has ended.
  void SetBody(const std::string& body);

  // Runs one transfer. `result` gets the headers and the body as far as they came and, on success,
  // status and total time. A time-out before any connection was made is CURLE_COULDNT_CONNECT: a
  // firewall that drops is no different from one that rejects.
  CURLcode Perform(TransportResult& result);

  // What libcurl had to say about the last transfer's failure; may be empty.
  const char* ErrorText() const { return error_text_; }

  // `text`, and below it what the user can do about that failure of the last transfer, which went
  // to `port`, if anything.
  Common::String WithAdvice(Common::String text, CURLcode failure, uint32_t port) const;

  PerformanceMeters ReadPerformanceMeters() const;

 private:
  bool HasConnected() const;

  CURL* easy_;
  char error_text_[CURL_ERROR_SIZE] = {};
};

// The header lines of a request.
class CurlHeaders : Common::NonCopyable {
 public:
  ~CurlHeaders();

  // An empty value keeps libcurl from sending a header of its own under that name.
  void AddHeader(std::string_view name, std::string_view value);
  void AddHeaders(const HeaderMap& headers);

  curl_slist* Get() const { return lines_; }

 private:
  curl_slist* lines_ = nullptr;
};

}  // namespace Http::Curl
