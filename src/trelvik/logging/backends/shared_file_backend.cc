#include "trelvik/logging/backends/shared_file_backend.h"

namespace Logging {

LoggingResult SharedFileBackend::ApplyConfig(const char* channel) {
  file_.emplace();
  if (Config.File.empty()) Config.File = std::string(channel) + ".log";
  path_ = ResolveLogPath(home_dir_, Config.File);
  return LOGGING_RC_NOERROR;
}

void SharedFileBackend::HandleEvent(LogEvent& event) {
  event.GetOutputBuffer(GetFlags(), GetPrefix(), line_);
  if (line_.empty()) return;
  file_->Append(GetPathName(0), line_, {Config.MaxSize, Config.OneDay, Config.Timeout});
}

std::string SharedFileBackend::GetPathName(uint32_t index) const {
  if (index >= kFileGenerations) return {};
  return index == 0 ? path_ : path_ + kOlderGenerationSuffix;
}

std::vector<Property> SharedFileBackend::BuildPropertyArray() {
  return {Property::Writable("maxSize", Config.MaxSize),
          Property::Writable("timeout", Config.Timeout),
          Property::ReadOnly("file", Config.File),
          Property::ReadOnly("homeDir", home_dir_),
          Property::ReadOnly("oneday", Config.OneDay),
          Property::ReadOnly(PROP_NUM_LOG_FILES, kFileGenerations)};
}

LoggingResult SharedFileBackend::GetProperty(std::string_view name, std::string& value) {
  const std::optional<uint32_t> index = LogFileIndex(name);
  if (!index) return Backend::GetProperty(name, value);
  if (*index >= kFileGenerations) return LOGGING_RC_NO_SUCH_PROPERTY;
  value = GetPathName(*index);
  return LOGGING_RC_NOERROR;
}

LoggingResult SharedFileBackend::ReadLog(int lines, std::string& text, int index) {
  return FileIo::Read(GetPathName(index), lines, text);
}

}  // namespace Logging
