#pragma once

#include <memory>
#include <string>

#include "trelvik/network/http/curl_handle.h"
#include "trelvik/network/http/global_options.h"
#include "trelvik/network/http/shared_caches.h"
#include "trelvik/network/http/transport.h"

namespace Http::Curl::CurlDetails {

enum class Method { Head, Get, Post, Put, Delete, Patch };

// What all requests of one transport have in common.
struct TransportState {
  ~TransportState();

  ServerAddress Server;
  Common::Credentials Credentials;  // used when there is no token
  IdpToken::TokenInfo Token;
  std::shared_ptr<GlobalOptions> Options;  // null: libcurl's defaults
  SharedCaches Caches;
};

// One request from its preparation to its end. It keeps all that libcurl borrows, and so may
// outlive the request it was made from, and the transport.
class RequestScope : Common::NonCopyable {
 public:
  // Prepares the request; a `file` is sent in place of the body. Throws Common::Error.
  RequestScope(std::shared_ptr<TransportState> transport, Method method,
               const TransportRequest& request, const FileToUpload* file);
  ~RequestScope();

  // Runs the transfer, once, and ends as Transport describes: through the completion callback, or
  // else with the result or an exception.
  TransportResult Perform();

 private:
  void SetMethod(Method method, const TransportRequest& request);
  void SetBody(const TransportRequest& request);
  void SetForm(const FileToUpload& file);
  void SetIdentity();
  void SetHeaders(const HeaderMap& headers);
  void SetTarget();
  Common::Error Transfer(TransportResult& result);
  Common::Error MakeError(CURLcode result) const;

  const std::shared_ptr<TransportState> transport_;
  const char* const method_name_;
  const std::string url_;
  const std::string shown_url_;  // without a user
  const CompletionCallback on_completion_;
  const bool wants_meters_;
  std::string body_;
  CurlHeaders headers_;
  std::unique_ptr<curl_mime, decltype(&curl_mime_free)> form_{nullptr, curl_mime_free};
  Handle handle_;  // last, so that it goes before what it points to
};

}  // namespace Http::Curl::CurlDetails
