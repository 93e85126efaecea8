#include "trelvik/core/host/strangers_file.h"

#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "platform/executable_path.h"

namespace Common {
namespace {

constexpr int kMaxLinks = 40;  // as many as the host follows

struct Program {
  std::filesystem::path Path = Platform::ExecutablePath();
  struct stat File {};
  bool IsKnown = stat(Path.c_str(), &File) == 0;

  bool Trusts(const struct stat& entry) const {
    return entry.st_uid == 0 || entry.st_uid == geteuid() ||
           (IsKnown && entry.st_uid == File.st_uid);
  }
};

bool IsSame(const struct stat& first, const struct stat& second) {
  return first.st_dev == second.st_dev && first.st_ino == second.st_ino;
}

// Whether strangers can bring files into a folder, which need not be theirs: they move or link what
// root has made for them. Where they can replace the program as well, that changes nothing.
bool TakesStrangersFiles(const std::filesystem::path& path, const Program& program) {
  struct stat folder;
  if (stat(path.c_str(), &folder) != 0) return true;
  const bool all_may_write = (folder.st_mode & S_IWOTH) != 0;
  if (!all_may_write && program.Trusts(folder)) return false;
  if (all_may_write && (folder.st_mode & S_ISVTX) != 0) return true;
  struct stat home;
  return stat(program.Path.parent_path().c_str(), &home) != 0 || !IsSame(folder, home);
}

bool IsStrangers(std::filesystem::path path, const struct stat& file) {
  const Program program;
  if (program.IsKnown && (program.File.st_mode & S_IWOTH) != 0) return false;
  if ((file.st_mode & S_IWOTH) != 0 || !program.Trusts(file)) return true;

  auto resources = program.Path;
  const bool is_programs = path == program.Path || path == resources.replace_extension(".dat");
  for (int links = 0; links < kMaxLinks; ++links) {
    struct stat entry;
    if (lstat(path.c_str(), &entry) != 0) return true;
    if (!is_programs && TakesStrangersFiles(path.parent_path() / ".", program)) return true;
    // It may have been replaced since it was opened.
    if (!S_ISLNK(entry.st_mode)) return !IsSame(entry, file);
    std::error_code failure;
    const std::filesystem::path target = std::filesystem::read_symlink(path, failure);
    if (failure || !program.Trusts(entry)) return true;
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
