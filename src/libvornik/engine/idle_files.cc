#include "libvornik/engine/idle_files.h"

#include <sys/resource.h>

#include <mutex>
#include <utility>

#include "libkiv_io/log.h"
#include "libkiv_io/per_process.h"
#include "libvornik/engine/storage.h"

namespace {

struct IdleFiles {
  cd_list list;  // The one used longest ago comes first.
  rlim_t count = 0;
};
constinit kiv::PerProcess<IdleFiles> idle_files;

rlim_t most_idle_files() {
  rlimit files;
  return getrlimit(RLIMIT_NOFILE, &files) == 0 ? files.rlim_cur / 2 : RLIM_INFINITY;
}

// A sync takes time, so one that needs none goes first.
ar_vol* next_to_close() {
  ar_vol* oldest = nullptr;
  for (ar_vol& vol : cd_list_items(&idle_files.get().list, &ar_vol::idle_link)) {
    if (kiv_co_mutex_is_locked(vol.mutex)) continue;
    if (!vol.written) return &vol;
    if (oldest == nullptr) oldest = &vol;
  }
  return oldest;
}

// What fails here is the next sync's failure: only that one is asked whether all is durable.
void sync_before_closing(ar_vol& vol, ar_io_file* file) {
  ar_error details;
  const int rc = file->ops.sync != nullptr ? ar_slot_error(file->ops.sync(file, 0, &details)) : 0;
  if (rc == 0) {
    vol.written = false;
    vol.synced = true;
    return;
  }
  kiv_log(KIV_LOG_ERROR, "io: failed to sync \"%s\": %d (%s)", file->path.c_str(), rc,
          ar_strerror(rc));
  vol.sync_error = rc;
}

}  // namespace

void ar_idle_files_add(ar_vol& vol) {
  const bool has_to_stay = vol.index == 0 || vol.index == ar_vol::kObject || vol.keeps_open;
  if (vol.file == nullptr || vol.users != 0 || has_to_stay) return;
  ar_idle_files_remove(vol);
  cd_list_add_tail(&vol.idle_link, &idle_files.get().list);
  ++idle_files.get().count;
}

void ar_idle_files_remove(ar_vol& vol) {
  if (cd_list_empty(&vol.idle_link)) return;
  cd_list_del_init(&vol.idle_link);
  --idle_files.get().count;
}

void ar_idle_files_trim() {
  while (idle_files.get().count > most_idle_files() && ar_idle_files_close_one()) {
  }
}

bool ar_idle_files_close_one() {
  ar_vol* vol = next_to_close();
  if (vol == nullptr) return false;
  // Until the file is closed, its lock keeps the volume from being opened again. Once the mutex is
  // free, the record may be gone.
  const std::lock_guard closing(vol->mutex);
  ar_idle_files_remove(*vol);
  ar_io_file* file = std::exchange(vol->file, nullptr);
  if (vol->written) sync_before_closing(*vol, file);
  kiv_stat status;
  if (file->ops.stat != nullptr && file->ops.stat(file, &status, nullptr) >= 0) {
    vol->closed = status;
  }
  file->ops.close(file, nullptr);
  return true;
}
