#pragma once

#include <string>
#include <utility>
#include <vector>

#include "trelvik/network/http/transport.h"

namespace TestSupport {

// Gives one and the same result to every request, for answers that no sound server gives.
class CannedTransport final : public Http::Transport {
 public:
  using Request = Http::TransportRequest;
  using Result = Http::TransportResult;

  CannedTransport(int64_t status, std::string body)
      : result_{.Body = std::move(body), .Status = status} {}

  Result Head(const Request& request) override { return Answer(request); }
  Result Get(const Request& request) override { return Answer(request); }
  Result Post(const Request& request) override { return Answer(request); }
  Result PostFile(const Request& request, const Http::FileToUpload&) override {
    return Answer(request);
  }
  Result Put(const Request& request) override { return Answer(request); }
  Result Delete(const Request& request) override { return Answer(request); }
  Result Patch(const Request& request) override { return Answer(request); }

  std::vector<Request> Requests;

 private:
  Result Answer(const Request& request) {
    Requests.push_back(request);
    return result_;
  }

  Result result_;
};

}  // namespace TestSupport
