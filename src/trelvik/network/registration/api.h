#pragma once

#include <memory>
#include <utility>

#include "trelvik/network/registration/connection.h"
#include "trelvik/network/registration/registration_server.h"

namespace OrvelStorage::RegServer {

// The registration server's methods, over whatever carries the calls.
class Api final : public RegistrationServer {
 public:
  explicit Api(std::unique_ptr<RpcRequest> rpc) : rpc_(std::move(rpc)) {}

  Common::String GetDatacenterAddress(const std::string& text) override;
  void CreateCertificates(const std::string& user_token,
                          const std::vector<rio_file*>& files) override;

 private:
  std::unique_ptr<RpcRequest> rpc_;
};

}  // namespace OrvelStorage::RegServer
