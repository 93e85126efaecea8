#include "liborvel_client/proxy_file.h"

#include <memory>
#include <utility>

#include "libkiv_io/bug.h"
#include "liborvel_client/connect/retry.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/records/file_record.h"
#include "liborvel_client/v1/metadata.h"

namespace {

constexpr uint32_t kConnectMs = 40000;

// The gateway's capabilities must be known.
int make_handle(orvel_client& client, const std::string& path, int lock_level,
                std::unique_ptr<orvel_file>& file) {
  v1_file_name name{.name = path};
  if (const int error = orvel_client_is_jwt(&client) ? 0 : orvel_get_web_path(client, path, name))
    return error;
  file = std::make_unique<orvel_file>(client, std::move(name), "proxy-" + client.account.url + path,
                                      /*for_writing=*/true);
  file->is_proxy = true;
  file->lock.level = file->lock.wanted_level = lock_level;
  return 0;
}

}  // namespace

int orvel_proxy_open(orvel_client* client, orvel_file** file, const std::string& path, int flags,
                     int lock_level) {
  if (const int error = orvel_client_wait_connected(client)) return error;
  std::unique_ptr<orvel_file> handle;
  if (const int error = make_handle(*client, path, static_cast<uint8_t>(lock_level), handle))
    return error;
  if (const int error = orvel_file_lock_and_stat(*handle, flags)) return error;
  *file = orvel_file_init_io(std::move(handle));
  return 0;
}

int orvel_proxy_open_lock(orvel_client* client, orvel_file** file, const std::string& path,
                          uint64_t lock_id) {
  if (const int error =
          orvel_attempt(kConnectMs, [&] { return orvel_client_wait_connected(client); }))
    return error;
  std::unique_ptr<orvel_file> handle;
  if (const int error = make_handle(*client, path, kOrvelLockExclusive, handle)) return error;
  handle->lock.id = lock_id;
  *file = orvel_file_init_io(std::move(handle));
  return 0;
}

uint64_t orvel_proxy_get_lock_id(const orvel_file* file) {
  KIV_ASSERT(file->is_proxy);
  return file->lock.id;
}

int orvel_proxy_change_lock_level(orvel_file* file, int level) {
  v1_lock& lock = file->lock;
  KIV_ASSERT(file->is_proxy && !lock.is_changing);
  lock.is_changing = true;
  lock.wanted_level = level;
  const int result = orvel_lock_renew(*file);
  lock.is_changing = false;
  return result;
}

int orvel_proxy_lock_release(orvel_file* file) {
  KIV_ASSERT(file->is_proxy);
  return orvel_lock_release(*file);
}

int orvel_file_renounce_ownership(orvel_file* file) {
  KIV_ASSERT(file->is_proxy);
  return orvel_v1_renounce_ownership(*file);
}
