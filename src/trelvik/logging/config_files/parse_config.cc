#include "trelvik/logging/config_files/parse_config.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>

#include "platform/unique_fd.h"
#include "trelvik/config/xml/document.h"
#include "trelvik/core/host/strangers_file.h"
#include "trelvik/file/file.h"
#include "trelvik/logging/config_files/statements.h"
#include "trelvik/logging/events/self_trace.h"
#include "trelvik/logging/host/enumerate_files.h"
#include "trelvik/logging/host/paths.h"

namespace Logging {
namespace {

constexpr char kExtension[] = "config";

// Reads a file by the bytes of its path, which need not be UTF-8.
class FileStream final : public i_file {
 public:
  // Somebody may have put a FIFO in the file's place.
  explicit FileStream(const std::string& path)
      : file_(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC)) {
    if (!file_) last_error = FileError(LINE_TAG, kFileOpenError);
  }

  // A configuration can empty, delete and make files in our name.
  bool MayBeAStrangers(const std::string& path) const {
    struct stat status;
    return Common::LiesOpenToAll(path) || fstat(file_.Get(), &status) != 0 ||
           Common::MayBeAStrangers(status);
  }

  using i_file::Read;
  void Read(void* buffer, size_t size, size_t& done) override {
    done = std::max<ssize_t>(read(file_.Get(), buffer, size), 0);
  }

 private:
  Platform::UniqueFd file_;
};

void ApplyDocument(const xml_parser::tag& root) {
  if (root.Name != "config" && root.Name != GetProcessName()) return;
  for (const auto& section : root.Children) {
    if (section->Name != "logging") continue;
    for (const auto& statement : section->Children) ApplyStatement(*statement);
  }
}

void ProcessFile(const std::string& path) {
  FileStream stream(path);
  if (!stream.HasError() && stream.MayBeAStrangers(path)) {
    return LogTrace("Skip %s", path.c_str());
  }
  LogTrace("Processing %s", path.c_str());
  xml_parser document;
  uint32_t line = 0;
  uint32_t column = 0;
  if (!document.read(&stream, line, column)) {
    LogTrace("XML parser error. Line %i, Column %i", line, column);
    return;
  }
  if (document.Root) ApplyDocument(*document.Root);
}

void ProcessFolder(const std::string& folder, const std::string& required_ending) {
  LogTrace("Parsing configuration files: %s\\*.config", folder.c_str());
  EnumerateFiles(folder, {}, kExtension, [&](const FoundFile& file) {
    if (file.Path.ends_with(required_ending)) {
      ProcessFile(file.Path);
    } else {
      LogTrace("Skip %s", file.Path.c_str());
    }
    return true;
  });
}

}  // namespace

void ParseConfig(const std::string& folder, const std::string& file_name,
                 InitConfigBase::XmlConfigType type) {
  const std::string home = folder.empty() ? GetExeDirectory() : folder;
  switch (type) {
    case InitConfigBase::kNoFiles:
      return;
    case InitConfigBase::kExecutableFile:
      return ProcessFolder(home, GetProcessName() + '.' + kExtension);
    case InitConfigBase::kAllFiles:
      return ProcessFolder(home, {});
    case InitConfigBase::kNamedFile:
      return ProcessFile(JoinPaths(home, file_name));
  }
}

}  // namespace Logging
