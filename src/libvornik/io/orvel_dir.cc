#include <memory>

#include "libkiv_io/bug.h"
#include "liborvel_client/account.h"
#include "liborvel_client/dirlist.h"
#include "liborvel_client/paths.h"
#include "libvornik/io/orvel_call.h"
#include "libvornik/orvel.h"

namespace {

struct dir_data {
  orvel_client* client;  // Counted.
  ar_io_orvel_timeouts timeouts;
};

struct listing final : kiv_dirent {
  ~listing() override { orvel_dirlist_release(&list); }

  // Takes the result of a step, and shows the entry if there is one.
  int arrive(int result) {
    if (result > 0) {
      name = list.name.c_str();
      stat = orvel_info_to_stat(list.info);
    }
    return result;
  }

  orvel_dirlist list;
};

dir_data& data_of(ar_io_dir* dir) {
  KIV_ASSERT(ar_io_is_orvel_dir(dir));
  return *static_cast<dir_data*>(dir->private_data);
}

std::string full_path(const ar_io_dir* dir, const std::string& name) {
  if (name.starts_with('/')) return name;
  KIV_ASSERT(dir->path.starts_with('/'));
  return dir->path == "/" ? '/' + name : dir->path + '/' + name;
}

int service_dir_find_first(ar_io_dir* dir, uint32_t flags, kiv_dirent** entry, ar_error* error) {
  const orvel_call_scope scope(data_of(dir).timeouts, AR_ORVEL_METADATA);
  auto started = std::make_unique<listing>();
  const uint32_t list_flags = flags & KIV_DIRENT_STAT ? kOrvelDirlistWithInfo : 0;
  const int result = started->arrive(
      orvel_dirlist_start(data_of(dir).client, dir->path, list_flags, &started->list));
  if (result >= 0) *entry = started.release();
  return ar_orvel_error(result, dir->path, "orvel_dirlist_start", error);
}

int service_dir_find_next(ar_io_dir* dir, kiv_dirent* entry, ar_error* error) {
  auto& running = static_cast<listing&>(*entry);
  const int result = running.arrive(orvel_dirlist_next(&running.list));
  return ar_orvel_error(result, dir->path, "orvel_dirlist_next", error);
}

void service_dir_find_close(ar_io_dir* /*dir*/, kiv_dirent* entry) { delete entry; }

int service_dir_open_dir(ar_io_dir* dir, const std::string& name, ar_io_dir** opened,
                         ar_error* error) {
  const int result =
      ar_io_open_orvel_dir_cl(data_of(dir).client, full_path(dir, name), opened, error);
  if (result != 0) return result;
  data_of(*opened).timeouts = data_of(dir).timeouts;
  (*opened)->storage = dir->storage;
  return result;
}

int service_dir_open_file(ar_io_dir* dir, const std::string& name, uint32_t flags,
                          ar_io_file** file, ar_error* error) {
  const dir_data& data = data_of(dir);
  return orvel_open_file(data.client, full_path(dir, name), flags, data.timeouts, file, error);
}

int service_dir_rename_file(ar_io_dir* dir, const std::string& old_name,
                            const std::string& new_name, ar_error* error) {
  const orvel_call_scope scope(data_of(dir).timeouts, AR_ORVEL_METADATA);
  const std::string path = full_path(dir, old_name);
  const int result = orvel_file_rename(data_of(dir).client, path, full_path(dir, new_name));
  return ar_orvel_error(result, path, "orvel_file_rename", error);
}

int service_dir_unlink_file(ar_io_dir* dir, const std::string& name, ar_error* error) {
  const orvel_call_scope scope(data_of(dir).timeouts, AR_ORVEL_METADATA);
  const std::string path = full_path(dir, name);
  const int result = orvel_file_delete(data_of(dir).client, path);
  return ar_orvel_error(result, path, "orvel_file_delete", error);
}

int service_dir_stat(ar_io_dir* dir, const std::string& name, uint32_t /*flags*/, kiv_stat* status,
                     ar_error* error) {
  const orvel_call_scope scope(data_of(dir).timeouts, AR_ORVEL_METADATA);
  const std::string path = full_path(dir, name);
  orvel_file_info info;
  const int result = orvel_file_get_info_path(data_of(dir).client, path, &info);
  if (result >= 0) *status = orvel_info_to_stat(info);
  return ar_orvel_error(result, path, "orvel_file_get_info_path", error);
}

// On the service a directory is no more than the beginning of its files' names.
int service_dir_mkdir(ar_io_dir* dir, const std::string& name, ar_error* error) {
  return ar_orvel_error(-KIV_ERR_NOT_SUPPORTED, full_path(dir, name), "mkdir", error);
}

int service_dir_rmdir(ar_io_dir* dir, const std::string& name, uint32_t /*recursive*/,
                      ar_error* error) {
  return ar_orvel_error(-KIV_ERR_NOT_SUPPORTED, full_path(dir, name), "rmdir", error);
}

int service_dir_close(ar_io_dir* dir) {
  const std::unique_ptr<dir_data> data(&data_of(dir));
  orvel_client_put(data->client);
  ar_io_dir_destroy(dir);
  return 0;
}

// A token does not say whose it is. There only this handle, and those opened from it, are known to
// lead to one account.
std::string storage_of(const orvel_client* client) {
  static uint64_t last_number = 0;
  const std::string& account = orvel_client_get_homedir_url(client);
  return orvel_client_is_jwt(client) ? account + " token " + std::to_string(++last_number)
                                     : account;
}

constexpr ar_io_dir_ops orvel_dir_ops = {
    .find_first = service_dir_find_first,
    .find_next = service_dir_find_next,
    .find_close = service_dir_find_close,
    .open_dir = service_dir_open_dir,
    .open_file = service_dir_open_file,
    .rename_file = service_dir_rename_file,
    .unlink_file = service_dir_unlink_file,
    .stat = service_dir_stat,
    .mkdir = service_dir_mkdir,
    .rmdir = service_dir_rmdir,
    .close = service_dir_close,
};

}  // namespace

int ar_io_open_orvel_dir_cl(orvel_client* client, const std::string& path, ar_io_dir** dir,
                            ar_error* /*error*/) {
  if (!orvel_dir_path_is_valid(client, path)) return -KIV_ERR_INVALID_PARAMS;
  *dir = ar_io_dir_create(path);
  (*dir)->private_data = new dir_data{orvel_client_get(client), orvel_timeout};
  (*dir)->ops = orvel_dir_ops;
  (*dir)->storage = storage_of(client);
  return 0;
}

bool ar_io_is_orvel_dir(const ar_io_dir* dir) { return dir->ops.close == service_dir_close; }

orvel_client* ar_io_orvel_get_dir_client(ar_io_dir* dir) { return data_of(dir).client; }

ar_io_orvel_timeouts& ar_io_orvel_get_dir_timeout(ar_io_dir* dir) { return data_of(dir).timeouts; }

int ar_orvel_is_deleted(ar_io_dir* dir, const std::string& name, ar_error* error) {
  KIV_ASSERT(ar_io_is_orvel_dir(dir));
  kiv_stat status;
  const int result = dir->ops.stat(dir, name, 0, &status, error);
  return result < 0 ? result : (status.flags & KIV_STAT_DELETED) != 0;
}
