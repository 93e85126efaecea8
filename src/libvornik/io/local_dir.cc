#include <memory>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "libkiv_io/process.h"
#include "libvornik/io/local_name.h"
#include "libvornik/local.h"

namespace {

constexpr uint32_t kDirMode = 0700;

constexpr uint32_t kDiskFeatures = AR_IO_MULTIVOLUME | AR_IO_LOCAL | AR_IO_UNLINK_WHILE_OPEN;
constexpr uint32_t kShareFeatures =
    AR_IO_MULTIVOLUME | AR_IO_LOCAL | AR_IO_REOPEN_AFTER_ERROR | AR_IO_NETWORK_SHARE;

using token_ref = std::shared_ptr<const ar_io_token>;

token_ref& token_of(ar_io_dir* dir) { return *static_cast<token_ref*>(dir->private_data); }

ar_io_dir* create_dir(const std::string& path, token_ref token);

int full_path(const ar_io_dir* dir, const std::string& name, std::string* path, ar_error* error) {
  if (name.starts_with('/')) return ar_io_make_local_abs_path(name, path, error);
  *path = ar_io_append_local_path(dir->path, name);
  return 0;
}

// Makes a blocking call with the full path of `name`.
template <class Call>
int call_with_path(const ar_io_dir* dir, const std::string& name, const char* operation,
                   ar_error* error, Call call) {
  std::string path;
  if (const int result = full_path(dir, name, &path, error)) return result;
  const kiv_sys_result result = kiv_co_filejob(kiv_disk_of(path), [&] { return call(path); });
  return ar_io_convert_sys_err(result, operation, path, error);
}

// The way to a worker and back takes far longer than a step of a listing, so each brings many.
class local_listing final : public kiv_dirent {
 public:
  kiv_sys_result first(const std::string& path, uint32_t flags) {
    disk_ = kiv_disk_of(path);
    latest_ = kiv_co_filejob(disk_, [&] {
      const kiv_sys_result found = kiv_dirent_first(path, flags, host_);
      return found.count() > 0 ? fetch() : found;
    });
    return next();
  }

  kiv_sys_result next() {
    if (used_ == fetched_.size()) {
      if (latest_.count() == 0) return latest_;
      latest_ = kiv_co_filejob(disk_, [this] { return fetch(); });
    }
    const fetched_entry& entry = fetched_[used_++];
    name = entry.name.c_str();
    stat = entry.stat;
    return kiv_sys_result::counted(1);
  }

 private:
  struct fetched_entry {
    std::string name;
    kiv_stat stat;
  };

  // Begins with the host's current entry. Gives the result of the step behind the last one.
  kiv_sys_result fetch() {
    constexpr size_t kAtOnce = 1000;
    fetched_.clear();
    used_ = 0;
    kiv_sys_result found;
    do {
      fetched_.push_back({host_->name, host_->stat});
      found = kiv_dirent_next(*host_);
    } while (found.count() > 0 && fetched_.size() < kAtOnce);
    return found;
  }

  kiv_disk disk_ = kiv_disk::none;
  kiv_dirent_ptr host_;
  std::vector<fetched_entry> fetched_;
  size_t used_ = 0;
  kiv_sys_result latest_;
};

int local_dir_find_first(ar_io_dir* dir, uint32_t flags, kiv_dirent** entry, ar_error* error) {
  auto listing = std::make_unique<local_listing>();
  const kiv_sys_result result = listing->first(dir->path, flags);
  if (result.ok()) *entry = listing.release();
  return ar_io_convert_sys_err(result, "kiv_dirent_first", dir->path, error);
}

int local_dir_find_next(ar_io_dir* dir, kiv_dirent* entry, ar_error* error) {
  const kiv_sys_result result = static_cast<local_listing*>(entry)->next();
  return ar_io_convert_sys_err(result, "kiv_dirent_next", dir->path, error);
}

void local_dir_find_close(ar_io_dir* /*dir*/, kiv_dirent* entry) {
  kiv_co_dirent_close(kiv_dirent_ptr(entry));
}

int local_dir_open_dir(ar_io_dir* dir, const std::string& name, ar_io_dir** opened,
                       ar_error* error) {
  std::string path;
  if (const int result = full_path(dir, name, &path, error)) return result;
  *opened = create_dir(path, token_of(dir));
  return 0;
}

int local_dir_rename_file(ar_io_dir* dir, const std::string& old_name, const std::string& new_name,
                          ar_error* error) {
  std::string from, to;
  if (const int result = full_path(dir, old_name, &from, error)) return result;
  if (const int result = full_path(dir, new_name, &to, error)) return result;
  const kiv_sys_result result =
      kiv_co_filejob(kiv_disk_of(from), [&] { return kiv_sync_rename(from, to); });
  if (result.failed()) {
    kiv_log(KIV_LOG_DETAIL, "kiv_sync_rename('%s', '%s') failed: %s=%d", from.c_str(), to.c_str(),
            "errno", result.errno_value());
  }
  return ar_io_convert_sys_err(result, "kiv_sync_rename", from, error);
}

int local_dir_unlink_file(ar_io_dir* dir, const std::string& name, ar_error* error) {
  return call_with_path(dir, name, "kiv_sync_unlink", error, kiv_sync_unlink);
}

int local_dir_stat(ar_io_dir* dir, const std::string& name, uint32_t flags, kiv_stat* status,
                   ar_error* error) {
  ar_error refusal;
  std::string path;
  if (const int result = full_path(dir, name, &path, error)) return result;
  const kiv_sys_result result = kiv_co_filejob(kiv_disk_of(path), [&] {
    const bool is_direct = name.empty() || (flags & KIV_STAT_NOFOLLOW) != 0;
    return is_direct ? kiv_sync_stat(path, flags, *status)
                     : ar_io_stat_by_rule(path, *status, refusal);
  });
  ar_error_test_and_set(error, &refusal);
  return ar_io_convert_sys_err(result, "kiv_sync_stat", path, error);
}

int local_dir_mkdir(ar_io_dir* dir, const std::string& name, ar_error* error) {
  return call_with_path(dir, name, "kiv_sync_mkdir", error,
                        [](const std::string& path) { return kiv_sync_mkdir(path, kDirMode); });
}

// An absolute name is not resolved here: that would put a link's target in its place.
int local_dir_rmdir(ar_io_dir* dir, const std::string& name, uint32_t recursive, ar_error* error) {
  const std::string path = name.starts_with('/') ? name : ar_io_append_local_path(dir->path, name);
  const kiv_sys_result result = kiv_co_filejob(kiv_disk_of(path), [&] {
    return recursive != 0 ? kiv_sync_remove_tree(path) : kiv_sync_rmdir(path);
  });
  return ar_io_convert_sys_err(result, "kiv_sync_rmdir", path, error);
}

int local_dir_sync(ar_io_dir* dir, ar_error* error) {
  return call_with_path(dir, "", "kiv_sync_flush_dir", error, kiv_sync_flush_dir);
}

int local_dir_close(ar_io_dir* dir) {
  delete &token_of(dir);
  ar_io_dir_destroy(dir);
  return 0;
}

constexpr ar_io_dir_ops locf_dir_ops = {
    .find_first = local_dir_find_first,
    .find_next = local_dir_find_next,
    .find_close = local_dir_find_close,
    .open_dir = local_dir_open_dir,
    .open_file = ar_io_local_dir_open_file,
    .rename_file = local_dir_rename_file,
    .unlink_file = local_dir_unlink_file,
    .stat = local_dir_stat,
    .mkdir = local_dir_mkdir,
    .rmdir = local_dir_rmdir,
    .sync = local_dir_sync,
    .close = local_dir_close,
};

ar_io_dir* create_dir(const std::string& path, token_ref token) {
  const bool on_share =
      kiv_co_filejob(kiv_disk_of(path), [&] { return ar_io_local_path_is_network(path); });
  ar_io_dir* dir = ar_io_dir_create(path);
  dir->private_data = new token_ref(std::move(token));
  dir->features = on_share ? kShareFeatures : kDiskFeatures;
  dir->ops = locf_dir_ops;
  dir->storage = "host";  // The volumes of an archive tell which disk it is.
  return dir;
}

}  // namespace

int ar_io_open_local_dir(const std::string& path, const ar_io_token* token, ar_io_dir** dir,
                         ar_error* error) {
  token_ref copy = ar_io_token_create(token);
  std::string resolved;
  if (const int result = ar_io_make_local_abs_path(path, &resolved, error)) return result;
  *dir = create_dir(resolved, std::move(copy));
  return 0;
}

bool ar_io_dir_is_local(const ar_io_dir* dir) { return dir->ops.close == local_dir_close; }

int ar_io_local_dir_open_file(ar_io_dir* dir, const std::string& name, uint32_t flags,
                              ar_io_file** file, ar_error* error) {
  KIV_ASSERT(ar_io_dir_is_local(dir));
  std::string path;
  if (const int result = full_path(dir, name, &path, error)) return result;
  return ar_io_open_local_name(path, flags, file, error);
}

int ar_io_dir_local_retry(ar_io_dir* dir, void* caller) {
  const ar_io_token* token = ar_io_dir_is_local(dir) ? token_of(dir).get() : nullptr;
  return token != nullptr && token->retry != nullptr ? token->retry(token->context, caller) : 0;
}

std::shared_ptr<const ar_io_token> ar_io_token_create(const ar_io_token* token) {
  if (token == nullptr || (token->identity == 0 && token->release == nullptr)) return nullptr;
  return {new ar_io_token(*token), [](const ar_io_token* copy) {
            if (copy->release != nullptr) copy->release(copy->context);
            delete copy;
          }};
}

int ar_io_impersonate_token(const ar_io_token* /*token*/, const std::string& /*path*/, void** undo,
                            ar_error* /*error*/) {
  *undo = nullptr;
  return 0;
}

void ar_io_undo_impersonate_token(const ar_io_token* /*token*/, void* /*undo*/) {}
