#pragma once

#include "trelvik/core/text/string.h"

namespace Backup::Online::Cfg {

// The folder in which the installed backup agent keeps its client certificates. It need not exist.
Common::String GetCertificatesDirPath();

}  // namespace Backup::Online::Cfg
