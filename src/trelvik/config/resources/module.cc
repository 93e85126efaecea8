#include "trelvik/config/resources/module.h"

#include <fcntl.h>

#include "platform/bundle_resources.h"
#include "trelvik/config/resources/languages.h"
#include "trelvik/core/host/module_path.h"
#include "trelvik/core/host/strangers_file.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/threads/lock_guard.h"
#include "trelvik/core/threads/mutex.h"
#include "trelvik/file/file_error.h"
#include "trelvik/file/posix/posix_dir.h"
#include "trelvik/file/posix/posix_file.h"
#include "trelvik/file/zip/zip_file.h"

namespace ResourceApi {

class ModuleHandle {
 public:
  ModuleHandle(std::unique_ptr<si_dir> archive, std::string path)
      : Path(std::move(path)), archive_(std::move(archive)) {}

  const std::string Path;

  std::unique_ptr<si_file> Open(std::string_view name, std::optional<std::string_view> locale) {
    const Common::LockGuard lock(mutex_);
    return locale ? Common::OpenFileByLocale(*archive_, name, *locale)
                  : Common::OpenLocalizedDataFile(*archive_, name);
  }

 private:
  Mutex mutex_;  // Every look-up writes the directory's last error.
  std::unique_ptr<si_dir> archive_;
};

namespace {

constexpr char kModuleExtension[] = ".dat";
constexpr size_t kReadSize = 65536;

std::string WithoutExtension(const std::string& path) {
  const size_t last = path.find_last_of("./");
  return last != path.npos && last != 0 && path[last] == '.' ? path.substr(0, last) : path;
}

// Whoever may read the module can lock it for as long as he likes, so we do without a refused lock.
std::unique_ptr<ri_file> OpenFile(const std::string& path) {
  posix_dir files("/");
  std::unique_ptr<ri_file> file = files.Open(path, O_RDONLY, lock_mode::whole_file);
  if (file || files.last_error.Code() != kFileLockError) return file;
  return files.Open(path, O_RDONLY, lock_mode::byte_ranges);
}

bool Usable(const FileHandle* file) { return file != nullptr && !file->HasError(); }

}  // namespace

void CloseModule(ModuleHandle* module) { delete module; }

void CloseFile(FileHandle* file) { delete file; }

std::vector<std::string> ModuleLocations(const std::string& path) {
  const std::string beside = WithoutExtension(path) + kModuleExtension;
  const std::string name = beside.substr(beside.rfind('/') + 1);
  return {beside, Platform::BundleResourcePath(DoGetExeFullPath(), name), path};
}

bool IsLaidForUs(const std::string& path, const struct stat& file) {
  return Common::LiesOpenToAll(path) && Common::MayBeAStrangers(file);
}

ModulePtr OpenModule(const std::string& path) {
  if (path.empty()) return nullptr;
  for (const std::string& location : ModuleLocations(path)) {
    std::unique_ptr<ri_file> file = OpenFile(location);
    const auto* opened = dynamic_cast<const posix_base_file*>(file.get());
    struct stat status;
    if (!opened || fstat(opened->Descriptor(), &status) != 0) continue;
    if (IsLaidForUs(location, status)) continue;
    std::unique_ptr<si_dir> archive = OpenZipFile(std::move(file));
    return ModulePtr(archive ? new ModuleHandle(std::move(archive), location) : nullptr);
  }
  return nullptr;
}

std::string GetModulePath(const ModuleHandle* module) {
  return module != nullptr ? module->Path : std::string();
}

FilePtr OpenFile(ModuleHandle* module, std::string_view name,
                 std::optional<std::string_view> locale) {
  return FilePtr(module != nullptr ? module->Open(name, locale).release() : nullptr);
}

bool GetFileSize(FileHandle* file, uint64_t& size) {
  if (Usable(file)) size = file->Size();
  return Usable(file);
}

bool RewindFile(FileHandle* file) {
  if (Usable(file)) file->Rewind();
  return Usable(file);
}

bool ReadFile(FileHandle* file, void* buffer, size_t size, size_t& done) {
  if (Usable(file)) file->Read(buffer, size, done);
  return Usable(file);
}

std::vector<uint8_t> GetFileError(FileHandle* file) {
  if (file == nullptr) return {};
  return file->TakeError().Serialize();
}

std::optional<std::vector<uint8_t>> ReadToEnd(FileHandle* file) {
  std::vector<uint8_t> bytes;
  for (size_t done = kReadSize; done > 0;) {
    const size_t kept = bytes.size();
    bytes.resize(kept + kReadSize);
    if (!ReadFile(file, bytes.data() + kept, kReadSize, done)) return std::nullopt;
    bytes.resize(kept + done);
  }
  bytes.shrink_to_fit();
  return bytes;
}

std::vector<uint8_t> LoadFile(ModuleHandle* module, std::string_view name,
                              std::optional<std::string_view> locale) {
  return ReadToEnd(OpenFile(module, name, locale).get()).value_or(std::vector<uint8_t>());
}

}  // namespace ResourceApi
