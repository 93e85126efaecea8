#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "trelvik/config/credentials/credentials.h"
#include "trelvik/core/error.h"

// What the service's clients see of HTTP. Texts are UTF-8; bodies are any bytes.
namespace Http {

struct ServerAddress {
  // As a port: the URL decides.
  static constexpr uint32_t kUnknownPort = 0xFFFFFFFF;

  std::string Url;     // scheme and host; the paths of requests are appended to it
  uint32_t Port = 80;  // holds over a port in the URL
};

namespace IdpToken {

// A bearer token of the service's identity provider.
struct TokenInfo {
  std::string TokenType;    // the word before the token in "Authorization"
  std::string AccessToken;  // empty: no token
};

}  // namespace IdpToken

// Names are compared as bytes.
using HeaderMap = std::map<std::string, std::string>;
using QueryParameters = std::multimap<std::string, std::string>;

// The name under which a result keeps its cookies, however the server spelled it.
inline constexpr char kSetCookieHeader[] = "Set-Cookie";

// Microseconds from the start of a transfer; 0 when unknown.
struct PerformanceMeters {
  int64_t NameLookup = 0;
  int64_t Connect = 0;
  int64_t TlsHandshake = 0;
  int64_t ReadyToTransfer = 0;
  int64_t FirstByte = 0;
  int64_t Redirects = 0;  // the time spent in them
};

struct TransportResult {
  // The status of the empty result that stands for one given to the completion callback.
  static constexpr int64_t kDeliveredToCallback = 100;

  // Of all responses, redirects included. The values of a repeated name are run together, and each
  // cookie is followed by ';'.
  HeaderMap Headers;
  std::string Body;
  int64_t Status = 0;    // of the last response; 0 when there was none
  double TotalTime = 0;  // seconds
  std::optional<PerformanceMeters> Meters;
  ServerAddress Server;
};

using CompletionCallback = std::function<void(const Common::Error& error, TransportResult result)>;

struct TransportRequest {
  std::string Path;
  HeaderMap Headers;
  std::string Body;
  QueryParameters Query;  // the transport percent-encodes them
  // When set, it gets the outcome, which is then neither returned nor thrown.
  CompletionCallback OnCompletion;
  bool WantsMeters = false;
};

// The one part of a multipart upload.
struct FileToUpload {
  std::string FieldName;  // empty: "filepart"
  std::string FileName;
  std::string ContentType;
  std::string Data;
};

// Requests to one server under one identity. They share cookies and connections.
//
// Each call blocks for one attempt. No status is an error here; a transfer that fails throws
// kTransferFailed (errors.h).
class Transport {
 public:
  virtual ~Transport() = default;

  // Sends no body.
  virtual TransportResult Head(const TransportRequest& request) = 0;
  // Sends no body.
  virtual TransportResult Get(const TransportRequest& request) = 0;

  virtual TransportResult Post(const TransportRequest& request) = 0;
  // Sends a form with the file in place of the body.
  virtual TransportResult PostFile(const TransportRequest& request, const FileToUpload& file) = 0;
  virtual TransportResult Put(const TransportRequest& request) = 0;
  // Sends the body unless it is empty.
  virtual TransportResult Delete(const TransportRequest& request) = 0;
  virtual TransportResult Patch(const TransportRequest& request) = 0;
};

// Makes transports that trust the same authorities and use the same proxy. They may outlive it.
class TransportFactory {
 public:
  virtual ~TransportFactory() = default;

  // With Basic authentication, or with none when the user name is empty.
  virtual std::unique_ptr<Transport> Create(const ServerAddress& server,
                                            const Common::Credentials& credentials) const = 0;
  virtual std::unique_ptr<Transport> Create(const ServerAddress& server,
                                            const IdpToken::TokenInfo& token) const = 0;
};

}  // namespace Http
