#include "session.h"

#include <cstdlib>

#include "libvornik/remote_api.h"
#include "work.h"

namespace {

constexpr const char* kName = "bench";
constexpr const char* kUser = "bench";
constexpr uint64_t kPageCacheBytes = 32 << 20;

}  // namespace

Session::Session(kiv_process& process, const std::string& folder, uint32_t mode)
    : folder_(folder), ar_(remote_archive_alloc(&process)) {
  remote_ar_set_global_page_cache_limit(&process, kPageCacheBytes);
  ar_error error;
  if (remote_ar_io_open_local_dir(&process, folder, nullptr, &dir_, &error) < 0) {
    Fail("open", folder, error.message);
  }
  Check(remote_archive_open(ar_, dir_, kName, mode, nullptr), "open the archive in", folder);

  const bool may_create = (mode & AR_OPEN_CREATE) != 0;
  if (const char* password = std::getenv("ARCHIVE_PASSWORD")) UsePassword(password, may_create);
  if (may_create) {
    Check(remote_archive_set_compr_lvl(ar_, AR_COMPR_NORMAL), "set up", folder);
    remote_archive_set_dedup(ar_, true);
  }
}

Session::~Session() {
  Check(remote_archive_close(ar_, nullptr), "close the archive in", folder_);
  remote_archive_free(ar_);
  remote_dir_put(dir_);
}

void Session::UsePassword(const char* password, bool may_create) {
  remote_archive_encr_set_engine(ar_, get_openssl_engine());
  if (run_in(*archive_get_proc(ar_), [&] { return archive_encr_get_alg(ar_); }) != AR_ENCR_NONE) {
    Check(remote_archive_encr_use_passwd(ar_, kUser, password, true), "unlock", folder_);
    return;
  }
  if (!may_create || remote_archive_get_slice_cnt(ar_) != 0) {
    Fail("unlock", folder_, "the archive is not encrypted");
  }
  Check(remote_archive_encr_set_alg(ar_, AR_ENCR_AES_256_GCM), "encrypt", folder_);
  Check(remote_archive_encr_set_passwd(ar_, kUser, password), "encrypt", folder_);
}
