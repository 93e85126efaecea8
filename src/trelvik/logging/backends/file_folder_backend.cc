#include "trelvik/logging/backends/file_folder_backend.h"

#include "trelvik/core/text/string.h"
#include "trelvik/logging/events/self_trace.h"
#include "trelvik/logging/host/local_time.h"
#include "trelvik/logging/host/paths.h"
#include "trelvik/logging/vocabulary/name_template.h"

namespace Logging {
namespace {

constexpr char kCtimeFormat[] = "%a %b %e %H:%M:%S %Y";
constexpr uint32_t kHoursPerWeek = 7 * 24;

}  // namespace

LoggingResult FileFolderBackend::ApplyConfig(const char*) {
  StopChannel();
  if (Config.MaxAge == FileFolderConfig::kUsualAge) {
    Config.MaxAge = Config.Prefix.empty() ? kNoLimit : kHoursPerWeek;
  }
  if (!Config.Enabled) return LOGGING_RC_NOERROR;
  if (Config.Folder.empty()) return LOGGING_RC_INVALID_PARAM;
  // The file first, or the first scan could delete it for the age that it had.
  if (!Config.File.empty()) OpenTheOneFile();
  retention_.Start(home_dir_, Config);
  return LOGGING_RC_NOERROR;
}

void FileFolderBackend::StopChannel() {
  retention_.Stop();
  file_.Close();
}

void FileFolderBackend::HandleEvent(LogEvent& event) {
  const bool one_file = !Config.File.empty();
  if (!(one_file ? OpenTheOneFile() : OpenHiveFile(event.GetHive()))) return;
  event.GetOutputBuffer(GetFlags(), GetPrefix(), line_);
  file_.Write(line_);
  if (!one_file) file_.Leave();
}

bool FileFolderBackend::OpenTheOneFile() {
  const std::time_t now = std::time(nullptr);
  if (std::exchange(last_look_, now) != now) file_.CloseIfReplaced();
  // Retention deletes this file too, when it has been idle for long enough.
  if (file_.IsOpen() && file_.GetPlace().Holds(file_.GetHandle())) return true;
  if (file_.GoOn(GetPathName(), /*log_is_full=*/false)) return true;
  file_.Close();
  // A forked child writes into its parent's file.
  if (IsInherited()) return file_.OpenUnlocked(GetPathName());
  return file_.OpenOwn(GetPathName(), /*append=*/false);
}

bool FileFolderBackend::OpenHiveFile(std::string_view hive) {
  if (hive.empty()) return false;
  // Hives also come in packets, and must not lead out of the folder.
  if (hive.find('/') != std::string_view::npos) {
    PanicMessage("FileFolderBackend(%s): invalid hive name %s", Config.Folder.c_str(),
                 std::string(hive).c_str());
    return false;
  }
  std::string path = GetFolder() + Config.Prefix + std::string(hive);
  if (!Config.Extension.empty()) path += '.' + Config.Extension;
  // Other processes may be writing the hive too. A line needs no lock, but emptying the file does.
  if (!file_.OpenUnlocked(path)) return false;
  const auto is_full = [this] {
    return Config.MaxSize != kNoLimit && file_.GetSize() >= Config.MaxSize;
  };
  if (is_full() && file_.TryLock() && is_full()) file_.Empty();
  return true;
}

std::string FileFolderBackend::GetFolder() const {
  return JoinPaths(ResolveLogPath(home_dir_, Config.Folder), "");
}

std::string FileFolderBackend::GetPathName() const {
  const bool in_use = !Config.File.empty() && file_.IsOpen();
  return in_use ? file_.GetPath() : GetFolder() + ProcessTemplate(Config.File);
}

std::vector<Property> FileFolderBackend::BuildPropertyArray() {
  const auto retention_setting = [this](const char* name, uint32_t& field,
                                        void (Retention::*set)(uint32_t)) {
    return Property::Writable(name, field, [this, set](uint32_t value) {
      (retention_.*set)(value);
      return LOGGING_RC_NOERROR;
    });
  };
  return {Property::Computed("active", [this] { return file_.IsOpen(); }),
          Property::Computed("file", [this] { return GetPathName(); }),
          Property::Writable("maxSize", Config.MaxSize),
          retention_setting("maxFiles", Config.MaxFiles, &Retention::SetMaxFiles),
          retention_setting("maxAge", Config.MaxAge, &Retention::SetMaxAge),
          retention_setting("scanPeriod", Config.ScanPeriod, &Retention::SetScanPeriod),
          Property::ReadOnly("folder", Config.Folder),
          Property::ReadOnly("prefix", Config.Prefix),
          Property::ReadOnly("extension", Config.Extension),
          Property::Computed("homeDir", [this] { return GetFolder(); }),
          Property::Computed("count", [this] { return retention_.GetFileCount(); }),
          Property::Computed("activity", [this] {
            return FormatLocalTime(kCtimeFormat, retention_.GetLastScan());
          })};
}

LoggingResult FileFolderBackend::ReadLog(int lines, std::string& text, int index) {
  return FileIo::Read(index == 0 ? GetPathName() : "", lines, text);
}

LoggingResult FileFolderBackend::CreateSubchannel(const char* name, const char* parameter,
                                                  std::string& subchannel) {
  subchannel = Common::ViewOrEmpty(name);
  subchannel += '#';
  subchannel += Common::ViewOrEmpty(parameter);
  return LOGGING_RC_NOERROR;
}

}  // namespace Logging
