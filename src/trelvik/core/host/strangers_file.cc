#include "trelvik/core/host/strangers_file.h"

#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "platform/executable_path.h"

namespace Common {
namespace {

constexpr int kMaxLinks = 40;  // as many as the host follows

bool IsStrangers(std::filesystem::path path, const struct stat& file) {
  struct stat program;
  const bool program_known = stat(Platform::ExecutablePath().c_str(), &program) == 0;
  if (program_known && (program.st_mode & S_IWOTH) != 0) return false;
  const auto trusted = [&](const struct stat& entry) {
    return entry.st_uid == 0 || entry.st_uid == geteuid() ||
           (program_known && entry.st_uid == program.st_uid);
  };
  if ((file.st_mode & S_IWOTH) != 0 || !trusted(file)) return true;

  for (int links = 0; links < kMaxLinks; ++links) {
    struct stat entry;
    if (lstat(path.c_str(), &entry) != 0) return true;
    // It may have been replaced since it was opened.
    if (!S_ISLNK(entry.st_mode)) return entry.st_dev != file.st_dev || entry.st_ino != file.st_ino;
    std::error_code failure;
    const std::filesystem::path target = std::filesystem::read_symlink(path, failure);
    if (failure || !trusted(entry)) return true;
    path = path.parent_path() / target;
  }
  return true;
}

}  // namespace

bool MayBeAStrangers(const std::string& path, int opened_file) {
  struct stat file;
  return fstat(opened_file, &file) != 0 || IsStrangers(path, file);
}

bool MayBeAStrangers(const std::string& path) {
  struct stat file;
  return stat(path.c_str(), &file) == 0 && IsStrangers(path, file);
}

}  // namespace Common
