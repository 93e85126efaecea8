// Paths of the host, and its failures.
#include <cstdlib>
#include <memory>
#include <optional>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "libkiv_io/process.h"
#include "libvornik/local.h"
#include "platform/volume.h"

namespace {

// Failures that callers reckon with, and report themselves where they matter.
bool is_common(kiv_err number) {
  return number == KIV_ERR_NO_SPACE || number == KIV_ERR_NOT_FOUND || number == KIV_ERR_TIMEOUT ||
         number == KIV_ERR_READ_ONLY;
}

kiv_sys_result resolve(const std::string& path, std::string* resolved) {
  const std::unique_ptr<char, void (*)(void*)> text(realpath(path.c_str(), nullptr), std::free);
  if (!text) return kiv_sys_result::failure(errno);
  *resolved = text.get();
  return KIV_OK;
}

}  // namespace

int ar_io_convert_sys_err(kiv_sys_result result, const char* operation, const std::string& path,
                          ar_error* error) {
  if (result.ok()) return result.raw();
  const kiv_err number = kiv_errno_to_err(result.errno_value());
  kiv_log(is_common(number) ? KIV_LOG_TRACE : KIV_LOG_INFO, "%s(%s) failed: %d (kiv_err=%d)",
          operation, path.c_str(), result.errno_value(), number);
  ar_error failure = {.code = result.errno_value(),
                      .kind = AR_ERROR_KIND_ERRNO,
                      .message = result.text(),
                      .path = path,
                      .operation = operation};
  ar_error_test_and_set(error, &failure);
  return -number;
}

bool ar_io_local_path_is_network(const std::string& path) {
  std::optional<Platform::Volume> volume = Platform::VolumeOf(path.c_str());
  if (!volume && errno == ENOENT) {
    std::string_view name = path;
    volume = Platform::VolumeOf(ar_io_get_dir_path(&name).c_str());
  }
  return volume && volume->IsSmb;
}

int ar_io_make_local_abs_path(const std::string& path, std::string* resolved, ar_error* error) {
  const kiv_sys_result result =
      kiv_co_filejob(kiv_disk_of(path), [&] { return resolve(path, resolved); });
  if (result.ok()) return 0;
  const int failure = ar_io_convert_sys_err(result, "realpath", path, error);
  kiv_log(KIV_LOG_ERROR,
          "ar_io_make_local_abs_path: realpath(path='%s') failed (errno=%d, kiv_err=%d)",
          path.c_str(), result.errno_value(), -failure);
  return failure;
}

std::string ar_io_append_local_path(std::string_view base, std::string_view name) {
  KIV_ASSERT(!name.starts_with('/'));
  std::string path(base);
  if (!name.empty() && !base.ends_with('/')) path += '/';
  return path.append(name);
}

std::string ar_io_get_dir_path(std::string_view* path) {
  const size_t slash = path->rfind('/');
  if (slash == std::string_view::npos) return ".";
  std::string folder(path->substr(0, slash == 0 ? 1 : slash));
  path->remove_prefix(slash + 1);
  return folder;
}
