#pragma once

#include <string>

#include "trelvik/bridge/certificate.h"
#include "trelvik/file/memory_file.h"

namespace OrvelStorage {

inline std::unique_ptr<Network::CertificateObject> LoadPem(const std::string& pem) {
  const auto file = CreateMemoryFile();
  file->Write(pem.data(), pem.size());
  file->Rewind();
  return LoadCertificate(*file);
}

}  // namespace OrvelStorage
