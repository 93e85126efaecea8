#include "liborvel_client/proxy_file.h"

#include <memory>

#include "libkiv_io/bug.h"
#include "liborvel_client/connect/retry.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/v1/file.h"
#include "liborvel_client/v1/metadata.h"

namespace {

constexpr uint32_t kConnectMs = 40000;

// Only version 1 makes proxy handles.
v1_file& as_proxy(orvel_file* file) {
  KIV_ASSERT(file->is_proxy);
  return static_cast<v1_file&>(*file);
}

}  // namespace

int orvel_proxy_open(orvel_client* client, orvel_file** file, const std::string& path, int flags,
                     int lock_level) {
  if (const int error = orvel_client_wait_connected(client)) return error;
  std::unique_ptr<orvel_file> handle;
  if (const int error =
          client->protocol->open_proxy(path, flags, static_cast<uint8_t>(lock_level), handle))
    return error;
  *file = handle.release();
  return 0;
}

int orvel_proxy_open_lock(orvel_client* client, orvel_file** file, const std::string& path,
                          uint64_t lock_id) {
  if (const int error =
          orvel_attempt(kConnectMs, [&] { return orvel_client_wait_connected(client); }))
    return error;
  std::unique_ptr<orvel_file> handle;
  if (const int error = client->protocol->open_proxy_over_lock(path, lock_id, handle)) return error;
  *file = handle.release();
  return 0;
}

uint64_t orvel_proxy_get_lock_id(const orvel_file* file) {
  return as_proxy(const_cast<orvel_file*>(file)).lock.id;
}

int orvel_proxy_change_lock_level(orvel_file* file, int level) {
  v1_lock& lock = as_proxy(file).lock;
  KIV_ASSERT(!lock.is_changing);
  lock.is_changing = true;
  lock.wanted_level = level;
  const int result = orvel_lock_renew(as_proxy(file));
  lock.is_changing = false;
  return result;
}

int orvel_proxy_lock_release(orvel_file* file) { return orvel_lock_release(as_proxy(file)); }

int orvel_file_renounce_ownership(orvel_file* file) {
  return orvel_v1_renounce_ownership(as_proxy(file));
}
