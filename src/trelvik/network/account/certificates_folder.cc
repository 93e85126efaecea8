#include "trelvik/network/account/certificates_folder.h"

#include "trelvik/core/texts.h"
#include "trelvik/file/os_path.h"

namespace Backup::Online::Cfg {

Common::String GetCertificatesDirPath() {
  const Common::String brand_folder = FileUtils::QueryDirectoryFullPathByID(
      FileUtils::DirectoryIdentifier::kBrandApplicationSupport);
  return FileUtils::JoinPath(brand_folder, GetTextFromMessageFile(TEXT_PRODUCT_SHORT_NAME),
                             u"OnlineBackup");
}

}  // namespace Backup::Online::Cfg
