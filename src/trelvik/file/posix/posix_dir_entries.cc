// The operations of posix_dir that make, change and remove entries.

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "platform/file_control.h"
#include "trelvik/core/debug/assertion.h"
#include "trelvik/file/posix/node_kind.h"
#include "trelvik/file/posix/posix_dir.h"
#include "trelvik/file/posix/posix_path.h"
#include "trelvik/file/posix/posix_removal.h"

namespace {

constexpr mode_t kDefaultDirMode = 0755;
constexpr mode_t kPermissionBits = 07777;

}  // namespace

void posix_dir::Remove(Common::StringView name) { RemoveEntry(name, nullptr); }

void posix_dir::RemoveEntry(Common::StringView name, const file_identifier* identifier) {
  const place found = Locate(identifier ? entry_ref(identifier) : name, kFileRemoveError);
  if (!found.Folder) return;
  Check(LINE_TAG, found.Folder.Remove(found.Name), kFileRemoveError, found.Path);
}

void posix_dir::Rename(Common::StringView old_name, Common::StringView new_name) {
  const std::string from = GetPath(old_name, kFileRenameError);
  if (HasError()) return;
  const std::string to = GetPath(new_name, kFileRenameError);
  if (HasError()) return;
  Check(LINE_TAG, rename(from.c_str(), to.c_str()), kFileRenameError, from, to.c_str());
}

void posix_dir::CreateDir(Common::StringView name, const file_access_internals* access) {
  const place found = Locate(name, kFileCreateError);
  if (!found.Folder) return;
  const mode_t mode = access ? access->UnixMode : kDefaultDirMode;
  const int result = mkdirat(found.Folder.Descriptor(), found.Name.c_str(), mode);
  const bool is_root = result != 0 && errno == EISDIR;  // Some systems answer so.
  Check(LINE_TAG, result, is_root ? kFileAlreadyExists : kFileCreateError, found.Path);
}

void posix_dir::RemoveDir(Common::StringView name) {
  const place found = Locate(name, kFileRemoveError);
  if (!found.Folder) return;
  Check(LINE_TAG, found.Folder.RemoveFolder(found.Name), kFileRemoveError, found.Path);
}

bool posix_dir::RemoveTree(bool keep_top) {
  last_error = PosixRemoveTree(*this, keep_top);
  return true;
}

void posix_dir::CreateHardLink(Common::StringView new_name, Common::StringView existing_name) {
  const std::string path = GetPath(new_name, kFileCreateError);
  if (HasError()) return;
  const std::string existing = GetPath(existing_name, kFileCreateError);
  if (HasError()) return;
  Check(LINE_TAG, link(existing.c_str(), path.c_str()), kFileCreateError, path, existing.c_str());
}

void posix_dir::CreateSymLink(Common::StringView new_name, Common::StringView target, file_type,
                              const file_access_internals*) {
  const std::string path = GetPath(new_name, kFileCreateError);
  if (HasError()) return;
  const std::string text = ConvertFileNameToAscii(target);
  Check(LINE_TAG, symlink(text.c_str(), path.c_str()), kFileCreateError, path, text.c_str());
}

void posix_dir::CreateDeviceNode(Common::StringView name, file_type type, uint32_t mode,
                                 uint32_t major, uint32_t minor) {
  const std::optional<mode_t> kind = NodeKind(type);
  if (!kind) {
    last_error = FileError(LINE_TAG, kFileCreateError);
    return;
  }
  const std::string path = GetPath(name, kFileCreateError);
  if (HasError()) return;

  const mode_t permissions = mode & kPermissionBits;
  const dev_t device = IsDevice(type) ? Platform::MakeDevice(major, minor) : 0;
  int result = mknod(path.c_str(), *kind | permissions, device);
  // A socket gets its permissions exactly, whatever the umask is.
  if (result == 0 && type == file_type::socket) result = chmod(path.c_str(), permissions);
  Check(LINE_TAG, result, kFileCreateError, path);
}

void posix_dir::SetAccessRights(Common::StringView name, const file_access_internals* access) {
  if (!access) return SAFE_ASSERT_FAILED("Access");
  SetUnixPermissions(name, access->UnixMode);
}

void posix_dir::SetUnixPermissions(Common::StringView name, uint32_t mode) {
  const std::string path = GetPath(name);
  if (HasError()) return;
  Check(LINE_TAG, Platform::SetMode(path.c_str(), mode & kPermissionBits), kFileAccessDenied, path);
}

void posix_dir::SetUnixOwner(Common::StringView name, uint32_t user, uint32_t group) {
  const std::string path = GetPath(name);
  if (!HasError()) Check(LINE_TAG, lchown(path.c_str(), user, group), kFileAccessDenied, path);
}
