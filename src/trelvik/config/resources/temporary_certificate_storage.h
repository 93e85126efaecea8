#pragma once

#include <cstdint>
#include <memory>
#include <string>

namespace EnterpriseInstaller {

class TemporaryResources;

// The CA certificates of the resource module as files, for libraries that want a path. They lie in
// a temporary folder that ends with this object.
class TemporaryCertificateStorage {
 public:
  enum class Type : uint32_t {
    kBundle = 0,         // the one file "cert_bundle.pem"
    kSeparateFiles = 1,  // the files that the string resources "certificate_N_name" name
  };

  // Throws Common::Error, and then leaves no folder behind.
  explicit TemporaryCertificateStorage(Type type);
  ~TemporaryCertificateStorage();

  // The path of the bundle or, for separate files, of their folder, in UTF-8.
  std::string GetPath() const;

 private:
  void ExtractFiles();

  Type type_;
  std::unique_ptr<TemporaryResources> resources_;
};

}  // namespace EnterpriseInstaller
