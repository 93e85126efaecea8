#include "trelvik/network/smb/mount_points.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdlib>

#include "trelvik/core/random/guid.h"
#include "trelvik/file/file_error.h"

namespace LinuxEx {
namespace {

constexpr char kRunFolder[] = "/var/run";
constexpr std::string_view kUnknownProtocol = "unk";

std::string CanonicalRunFolder() {
  char path[PATH_MAX];
  return realpath(kRunFolder, path) != nullptr ? path : kRunFolder;
}

}  // namespace

const std::string& GetNetworkMountPrefix() {
  static const auto* const prefix = new std::string(CanonicalRunFolder() + "/.mnt_net_");
  return *prefix;
}

std::string GenerateTempNetMountPoint(std::string_view protocol, const std::string& prefix) {
  Common::Guid guid;
  if (!Common::CreateGuid(guid)) return {};
  if (protocol.size() != kUnknownProtocol.size()) protocol = kUnknownProtocol;
  return prefix + std::string(protocol) + '_' + Common::Guid2Text(guid);
}

Common::Error SmbCreateMountPoint(const std::string& path) {
  if (mkdir(path.c_str(), S_IRWXU) == 0 || errno == EEXIST) return Common::Success;
  const int number = errno;
  return FileError(LINE_TAG, kFileCreateError).AddPosixError(LINE_TAG, number);
}

Common::Error SmbRemoveMountPoint(const std::string& path) {
  if (rmdir(path.c_str()) == 0) return Common::Success;
  const int number = errno;
  return FileError(LINE_TAG, kFileRemoveError).AddPosixError(LINE_TAG, number);
}

bool IsMountedHostDown(const std::string& path) {
  struct stat status {};
  return stat(path.c_str(), &status) != 0 && errno == EHOSTDOWN;
}

}  // namespace LinuxEx
