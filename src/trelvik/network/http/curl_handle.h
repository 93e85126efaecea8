#pragma once

#include <curl/curl.h>

#include <memory>
#include <string>
#include <string_view>

#include "trelvik/core/non_copyable.h"
#include "trelvik/network/http/request_progress.h"
#include "trelvik/network/http/transport.h"
#include "trelvik/network/sockets/proxy_settings.h"

// libcurl's objects with owners. For the HTTP layer and the registration server's connection.
namespace Http::Curl {

// Sets libcurl up, once. Everything that makes one of its objects calls this first.
void InitializeLibrary();

// One easy handle with the limits of all our requests (request_limits.h). It traces its transfers
// when the log channel takes debug lines at the time it is made.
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

  // The address to ask; `port` holds over one in the URL, unless it is ServerAddress::kUnknownPort.
  void SetTarget(const std::string& url, uint32_t port);
  // Of the login it takes no notice. This machine itself is reached directly, unless ProxyAll says
  // otherwise.
  void SetProxy(const Network::HttpProxySettings& proxy);
  void ProxyAll();

  // The server's certificate is held against the system's authorities, which may be out of date.
  void BlameSystemStore() { blames_system_store_ = true; }

  // The body to send. It is borrowed until the transfer has ended.
  void SetBody(const std::string& body);

  // Runs one transfer. `result` gets the headers and the body as far as they came and, on success,
  // status and total time. A time-out before any connection was made is told as a name that does
  // not resolve, or as CURLE_COULDNT_CONNECT: a firewall that drops is no different from one that
  // rejects. CURLE_FAILED_INIT says that this machine gave no socket. A transfer that takes long
  // logs what it is waiting for.
  CURLcode Perform(TransportResult& result);

  // The server that was asked last. After a redirect, no more of its address may be told: that may
  // hold a token.
  struct Server {
    std::string Host;
    uint32_t Port = 0;
  };
  Server LastServer() const;
  // Whether that is another one than the target. A redirect that was not followed, since it led off
  // HTTPS, is the target's fault.
  bool IsRedirected() const;
  // That server and the proxy, for the user.
  Common::String DescribeRoute() const;

  // Whether the last transfer got as far as an encrypted connection to the server.
  bool HasReachedServer() const;

  // The errno of this machine's own failure (sockets/own_failure.h) to begin the last transfer's
  // connection, or 0.
  int OwnFailure() const { return own_failure_; }

  // What libcurl had to say about the last transfer's failure; may be empty.
  const char* ErrorText() const { return error_text_; }

  // From whom no answer came, and below it what is known of that failure of the last transfer and
  // can be done.
  Common::String DescribeFailure(CURLcode failure) const;

  PerformanceMeters ReadPerformanceMeters() const;

 private:
  static size_t HeaderCallback(char* data, size_t size, size_t count, void* handle);
  static curl_socket_t OpenSocketCallback(void* handle, curlsocktype, curl_sockaddr* address);
  static int ProgressCallback(void* handle, curl_off_t, curl_off_t, curl_off_t, curl_off_t);

  // The proxy on the way to the last server; empty for none.
  Network::HttpProxySettings ProxyInUse() const;
  // What libcurl has to connect to: that proxy, if there is one.
  Server FirstHop() const;
  void PreferReachedAddress();
  void NoteSlowConnection() const;
  int WhyNotConnected() const;  // as an errno
  Common::String ExplainFailure(CURLcode failure) const;
  Common::String ExplainBreak() const;
  Common::String DoubtAddress() const;
  std::string MalformedAddress() const;
  std::string ShortErrorText() const;

  CURL* easy_;
  std::string url_;
  uint32_t port_ = ServerAddress::kUnknownPort;
  Network::HttpProxySettings proxy_;  // without the login
  bool reaches_itself_directly_ = true;
  bool blames_system_store_ = false;
  HeaderMap* headers_ = nullptr;  // of the running transfer
  RequestProgress progress_;
  CURLcode result_ = CURLE_OK;
  bool has_socket_ = false;    // for the server that is asked now
  int own_failure_ = 0;        // why this machine could not begin the last transfer's connection
  std::string tried_address_;  // of the last transfer's first hop
  char error_text_[CURL_ERROR_SIZE] = {};
  std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> addresses_{nullptr,
                                                                         curl_slist_free_all};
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
