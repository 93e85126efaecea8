// The XML files that describe channels (docs/logging-configuration.md).
#pragma once

#include <string>

#include "trelvik/logging/vocabulary/init_config.h"

namespace Logging {

// Applies the files of `folder`, or of the executable's folder when that is empty, on top of the
// channels as they are. What cannot be read is passed over; only the self-trace hears of it.
void ParseConfig(const std::string& folder, const std::string& file_name,
                 InitConfigBase::XmlConfigType type);

}  // namespace Logging
