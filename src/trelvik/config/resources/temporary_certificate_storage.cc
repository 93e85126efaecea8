#include "trelvik/config/resources/temporary_certificate_storage.h"

#include "trelvik/config/resources/program_resources.h"
#include "trelvik/config/resources/temporary_directory.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/numbers.h"
#include "trelvik/core/text/utf8.h"

namespace EnterpriseInstaller {
namespace {

constexpr Common::StringView BundleFileName = u"cert_bundle.pem";

}  // namespace

TemporaryCertificateStorage::TemporaryCertificateStorage(Type type)
    : type_(type), resources_(std::make_unique<TemporaryResources>()) {
  if (type_ == Type::kBundle) {
    resources_->Extract(BundleFileName);
  } else {
    ExtractFiles();
  }
}

TemporaryCertificateStorage::~TemporaryCertificateStorage() = default;

std::string TemporaryCertificateStorage::GetPath() const {
  Common::String path = resources_->GetPath();
  if (type_ == Type::kBundle) path += BundleFileName;
  return Common::ConvertToUtf8(path);
}

void TemporaryCertificateStorage::ExtractFiles() {
  const uint32_t count =
      Core::FromString(Common::ViewOrEmpty(LoadStringResource("number_of_certificates")));
  for (uint64_t index = 1; index <= count; ++index) {
    const char16_t* name = LoadStringResource(Core::FormatString("certificate_{0}_name", index));
    if (name == nullptr) throw InternalError(LINE_TAG);
    resources_->Extract(name);
  }
}

}  // namespace EnterpriseInstaller
