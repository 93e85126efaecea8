#include "libvornik/io/testing/pretended_share.h"

#include <linux/magic.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <filesystem>
#include <string_view>

namespace {

std::string share;

}  // namespace

PretendedShare::PretendedShare(const std::string& folder) {
  share = std::filesystem::canonical(folder);
}

PretendedShare::~PretendedShare() { share.clear(); }

// Takes the place of the C library's, for the libraries too.
extern "C" int statfs(const char* path, struct statfs* status) noexcept {
  if (syscall(SYS_statfs, path, status) != 0) return -1;
  if (!share.empty() && std::string_view(path).starts_with(share))
    status->f_type = SMB2_SUPER_MAGIC;
  return 0;
}
