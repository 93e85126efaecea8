#include "liborvel_client/v1/file.h"

#include <utility>

#include "libkiv_io/bug.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/v1/metadata.h"
#include "liborvel_client/v1/punch_holes.h"
#include "liborvel_client/v1/reader.h"

v1_file::v1_file(orvel_client& its_client, v1_lock_renewer& its_renewer, v1_file_name its_name,
                 std::string url, bool for_writing)
    : orvel_file(its_client, std::move(url), for_writing),
      renewer(its_renewer),
      name(std::move(its_name)) {
  lock.level = lock.wanted_level = writable ? kOrvelLockWrite : kOrvelLockRead;
}

int v1_file::sync(uint32_t flags) {
  if (const int error = appender->sync()) return error;
  if (!(flags & kOrvelSyncSnapshot)) return 0;
  if (client.caps.snapshots) return orvel_v1_create_snapshot(*this);
  // The data is safe, which is what the caller needs to know.
  orvel_report_unsupported(client, "CreateSnapshot is not supported by the server");
  return 0;
}

int v1_file::pread(uint64_t offset, std::span<std::byte> buffer) {
  return orvel_v1_file_pread(*this, offset, buffer);
}

int v1_file::punch_holes(std::span<const orvel_punch_range> ranges, uint64_t end) {
  return orvel_v1_file_punch_holes(*this, ranges, end);
}

int v1_file::change_lock_level(int level) { return orvel_v1_file_change_lock_level(*this, level); }

// Others may have appended under the lock of a proxy handle.
int v1_file::refresh_info() {
  if (!is_proxy) return 0;
  if (const int error = appender->is_idle() ? 0 : appender->report_error()) return error;
  KIV_ASSERT(appender->is_idle());
  if (const int error = orvel_v1_stat(client, name, info, log_tag)) return error;
  append_offset = info.size;
  return 0;
}

int v1_file::get_snapshots(orvel_snapshots& snapshots) {
  return orvel_v1_get_snapshots(*this, snapshots);
}

int v1_file::read_punch_holes_jrnl(uint64_t /*position*/, bufqueue& /*journal*/) {
  return orvel_report_unsupported(client,
                                  "punch holes journal read is not supported by the server");
}

int v1_file::close() {
  appender.reset();
  if (is_proxy) return 0;
  renewer.forget(*this);
  return orvel_lock_release(*this);
}

std::unique_ptr<orvel_file> orvel_file_init_io(std::unique_ptr<v1_file> file) {
  file->append_offset = file->info.size;
  if (file->writable) file->appender = std::make_unique<v1_appender>(*file);
  return file;
}
