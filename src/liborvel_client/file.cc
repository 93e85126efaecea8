#include "liborvel_client/file.h"

#include <memory>
#include <utility>

#include "libkiv_io/bug.h"
#include "libkiv_io/format.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/records/file_record.h"
#include "liborvel_client/v1/metadata.h"
#include "liborvel_client/v1/punch_holes.h"
#include "liborvel_client/v1/reader.h"

namespace {

constexpr int kAccessMask = 0xFF;
constexpr size_t kMaxLogTagLength = 26;

// Marks an append, a sync or a truncation of a write handle, of which one runs at a time.
class change_scope {
 public:
  explicit change_scope(orvel_file& file) : file_(file) {
    KIV_ASSERT(file.appender && !file.is_closing && !file.is_changing);
    file_.is_changing = true;
  }
  ~change_scope() { file_.is_changing = false; }

 private:
  orvel_file& file_;
};

int open_v1(orvel_client& client, orvel_file** result, const std::string& path, int mode) {
  v1_file_name name;
  if (const int error = orvel_split_path(client, path, name)) return error;
  std::string url = client.account.url + (name.suffix.empty() ? name.name : path);
  auto file = std::make_unique<orvel_file>(client, std::move(name), std::move(url),
                                           (mode & kAccessMask) == kOrvelOpenWrite);
  if (const int error = orvel_file_lock_and_stat(*file, mode & ~kAccessMask)) return error;
  *result = orvel_file_init_io(std::move(file));
  return 0;
}

// Others may have appended under the lock of a proxy handle.
int refresh_info(orvel_file& file) {
  if (const int error = file.appender->is_idle() ? 0 : file.appender->report_error()) return error;
  KIV_ASSERT(file.appender->is_idle());
  if (const int error = orvel_v1_stat(file.client, file.name, file.info, file.log_tag))
    return error;
  file.append_offset = file.info.size;
  return 0;
}

int report_unsupported(const orvel_file& file, const char* text) {
  kiv_ctx_log(file.client.session.ctx.get(), KIV_LOG_ERROR, "%s", text);
  return -KIV_ERR_NOT_SUPPORTED;
}

}  // namespace

int orvel_file_open(orvel_client* client, orvel_file** file, const std::string& path, int mode) {
  const int access = mode & kAccessMask;
  KIV_ASSERT(access == kOrvelOpenRead || access == kOrvelOpenWrite);
  if (access == kOrvelOpenWrite && client->account.is_read_only) return -KIV_ERR_READ_ONLY;
  if (access == kOrvelOpenRead && mode & (kOrvelOpenTruncate | kOrvelOpenCreate))
    return -KIV_ERR_INVALID_PARAMS;
  if (const int error = orvel_client_wait_connected(client)) return error;

  const int result = open_v1(*client, file, path, mode);
  if (result != -KIV_ERR_NOT_SUPPORTED || !(mode & kOrvelOpenOptionalFeature)) return result;
  return open_v1(*client, file, path, mode & ~kOrvelOpenOptionalFeature);
}

int orvel_pull_source_file_open(orvel_client* client, orvel_file** file, const std::string& account,
                                const std::string& path) {
  const bool sees_all_accounts = orvel_client_is_web(client) || orvel_client_is_jwt(client);
  KIV_ASSERT(sees_all_accounts || account == client->account_name);
  return orvel_file_open(client, file, sees_all_accounts ? "/" + account + path : path,
                         kOrvelOpenRead | kOrvelOpenReplaceLocks);
}

int orvel_file_close(orvel_file* file) {
  if (!file) return 0;
  const std::unique_ptr<orvel_file> owner(file);
  KIV_ASSERT(!file->is_changing && !file->is_closing);
  const int sync_error = orvel_file_sync(file, 0);
  if (sync_error) {
    kiv_co_log(KIV_LOG_WARNING, "%s: Failed to sync the file '%s': %i (%s)", file->tag(),
               file->path.c_str(), sync_error, kiv_strerror(sync_error));
  }
  file->is_closing = true;
  file->appender.reset();
  if (file->is_proxy) return sync_error;
  file->client.lock_renewer.forget(*file);
  const int release_error = orvel_lock_release(*file);
  return sync_error ? sync_error : release_error;
}

int orvel_file_append(orvel_file* file, const iovec* pieces, int count) {
  KIV_ASSERT(count >= 0);
  const change_scope scope(*file);
  return file->appender->append({pieces, static_cast<size_t>(count)});
}

int orvel_file_sync(orvel_file* file, uint32_t flags) {
  if (!file->writable) return 0;
  const change_scope scope(*file);
  if (const int error = file->appender->sync()) return error;
  if (!(flags & kOrvelSyncSnapshot)) return 0;
  if (file->client.caps.snapshots) return orvel_v1_create_snapshot(*file);
  // The data is safe, which is what the caller needs to know.
  report_unsupported(*file, "CreateSnapshot is not supported by the server");
  return 0;
}

int orvel_file_trunc(orvel_file* file) {
  const change_scope scope(*file);
  return file->appender->truncate();
}

uint64_t orvel_file_get_append_offset(const orvel_file* file) { return file->append_offset; }

int orvel_file_pread(orvel_file* file, uint64_t offset, int size, void* buffer) {
  KIV_ASSERT(!file->is_closing && size >= 0);
  if (offset > UINT64_MAX - size) return -KIV_ERR_INVALID_PARAMS;
  if (size == 0) return 0;
  return orvel_v1_file_pread(*file, offset,
                             {static_cast<std::byte*>(buffer), static_cast<size_t>(size)});
}

int orvel_file_punch_holes(orvel_file* file, int count, const orvel_punch_range* ranges) {
  KIV_ASSERT(count >= 0);
  if (!file->writable) return -KIV_ERR_INVALID_PARAMS;
  return orvel_v1_file_punch_holes(*file, {ranges, static_cast<size_t>(count)});
}

int orvel_file_change_lock_level(orvel_file* file, int level) {
  return orvel_v1_file_change_lock_level(*file, level);
}

int orvel_file_get_info(orvel_file* file, orvel_file_info* info) {
  if (const int error = file->is_proxy ? refresh_info(*file) : 0) return error;
  *info = file->info;
  return 0;
}

int orvel_file_get_size(orvel_file* file, uint64_t* size) {
  orvel_file_info info;
  if (const int error = orvel_file_get_info(file, &info)) return error;
  *size = info.size;
  return 0;
}

int orvel_file_get_snapshots(orvel_file* file, orvel_snapshots* snapshots) {
  KIV_ASSERT(!file->is_closing);
  if (!file->client.caps.snapshots)
    return report_unsupported(*file, "snapshots are not supported by the server");
  return orvel_v1_get_snapshots(*file, *snapshots);
}

int orvel_file_read_punch_holes_jrnl(orvel_file* file, uint64_t /*position*/,
                                     bufqueue* /*journal*/) {
  KIV_ASSERT(!file->is_closing);
  return report_unsupported(*file, "punch holes journal read is not supported by the server");
}

orvel_client* orvel_file_get_client(const orvel_file* file) { return &file->client; }

const std::string& orvel_file_get_path(const orvel_file* file) { return file->path; }

const char* orvel_file_get_log_tag(const orvel_file* file) { return file->tag(); }

void orvel_file_set_log_tag(orvel_file* file, const char* format, va_list arguments) {
  file->log_tag = kiv_vformat(format, arguments).substr(0, kMaxLogTagLength);
}
