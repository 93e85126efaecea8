#include "liborvel_client/file.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <utility>

#include "libkiv_io/bug.h"
#include "libkiv_io/context.h"
#include "libkiv_io/format.h"
#include "libkiv_io/log.h"
#include "liborvel_client/connect/establish.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/records/file_record.h"

namespace {

constexpr int kAccessMask = 0xFF;
constexpr size_t kMaxLogTagLength = 26;

// Marks an append, a sync or a truncation of a write handle, of which one runs at a time.
class change_scope {
 public:
  explicit change_scope(orvel_file& file) : file_(file) {
    KIV_ASSERT(file.writable && !file.is_closing && !file.is_changing);
    file_.is_changing = true;
  }
  ~change_scope() { file_.is_changing = false; }

 private:
  orvel_file& file_;
};

// The context of one step of a close. While the gateway seems to be there it lives on for a while
// when the caller's time is up: a file that was not given back stays locked, and the caller's next
// attempt would fail for that. A cancellation ends it at once, then too.
class closing_context {
 public:
  explicit closing_context(const orvel_client& client)
      : client_(client),
        own_(kiv_context_alloc(client.session.ctx.get(), kiv_context_id(kiv_co_ctx()))) {
    follow(kiv_co_ctx());
  }

  kiv_context* get() const { return own_.get(); }

 private:
  void follow(kiv_context* callers) {
    followed_ = kiv_context_alloc(callers);
    kiv_context_on_cancel(*followed_, [this, callers] {
      if (kiv_context_state(followed_.get()) != KIV_TIMED_OUT)
        return kiv_context_cancel(own_.get());
      start_grace();
      // A context above the deadline's can still be cancelled.
      kiv_context* above = callers;
      while (kiv_context_state(above) == KIV_TIMED_OUT) above = kiv_context_parent(above);
      if (above) follow(above);
    });
  }

  void start_grace() {
    if (std::exchange(in_grace_, true)) return;
    const bool has_hope = orvel_connection_is_likely(client_);
    kiv_context_set_timeout(*own_, has_hope ? client_.session.settings.close_grace_ms : 0);
  }

  const orvel_client& client_;
  const kiv_context_ref own_;
  kiv_context_ref followed_;  // Below the caller's that has not ended yet.
  bool in_grace_ = false;
};

int run_closing_step(const orvel_file& file, const std::function<int()>& step) {
  const closing_context context(file.client);
  const kiv_co_ctx_scope scope(context.get());
  return step();
}

}  // namespace

int orvel_file_open(orvel_client* client, orvel_file** file, const std::string& path, int mode) {
  const int access = mode & kAccessMask;
  KIV_ASSERT(access == kOrvelOpenRead || access == kOrvelOpenWrite);
  if (access == kOrvelOpenWrite && client->account.is_read_only) return -KIV_ERR_READ_ONLY;
  if (access == kOrvelOpenRead && mode & (kOrvelOpenTruncate | kOrvelOpenCreate))
    return -KIV_ERR_INVALID_PARAMS;
  if (const int error = orvel_client_wait_connected(client)) return error;

  std::unique_ptr<orvel_file> opened;
  int result = client->protocol->open(path, mode, opened);
  if (result == -KIV_ERR_NOT_SUPPORTED && mode & kOrvelOpenOptionalFeature)
    result = client->protocol->open(path, mode & ~kOrvelOpenOptionalFeature, opened);
  if (result != 0) return result;
  opened->open_path = path;
  *file = opened.release();
  return 0;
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
  const int sync_error = run_closing_step(*file, [&] { return orvel_file_sync(file, 0); });
  if (sync_error) {
    kiv_co_log(KIV_LOG_WARNING, "%s: Failed to sync the file '%s': %i (%s)", file->tag(),
               file->path.c_str(), sync_error, kiv_strerror(sync_error));
  }
  file->is_closing = true;
  const int close_error = run_closing_step(*file, [&] { return file->close(); });
  return sync_error ? sync_error : close_error;
}

int orvel_file_append(orvel_file* file, const iovec* pieces, int count) {
  KIV_ASSERT(count >= 0);
  const change_scope scope(*file);
  return file->append({pieces, static_cast<size_t>(count)});
}

int orvel_file_sync(orvel_file* file, uint32_t flags) {
  if (!file->writable) return 0;
  const change_scope scope(*file);
  return file->sync(flags);
}

int orvel_file_trunc(orvel_file* file) {
  const change_scope scope(*file);
  return file->truncate();
}

uint64_t orvel_file_get_append_offset(const orvel_file* file) { return file->append_offset; }

int orvel_file_pread(orvel_file* file, uint64_t offset, int size, void* buffer) {
  KIV_ASSERT(!file->is_closing && size >= 0);
  if (offset > UINT64_MAX - size) return -KIV_ERR_INVALID_PARAMS;
  if (size == 0) return 0;
  return file->pread(offset, {static_cast<std::byte*>(buffer), static_cast<size_t>(size)});
}

int orvel_file_punch_holes(orvel_file* file, int count, const orvel_punch_range* ranges) {
  KIV_ASSERT(count >= 0);
  if (!file->writable) return -KIV_ERR_INVALID_PARAMS;
  const std::span holes(ranges, count);
  uint64_t end = 0;
  for (const orvel_punch_range& range : holes) {
    if (range.length > UINT64_MAX - range.offset) return -KIV_ERR_INVALID_PARAMS;
    end = std::max(end, range.offset + range.length);
  }
  return file->punch_holes(holes, end);
}

int orvel_file_change_lock_level(orvel_file* file, int level) {
  return file->change_lock_level(level);
}

int orvel_file_get_info(orvel_file* file, orvel_file_info* info) {
  if (const int error = file->refresh_info()) return error;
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
    return orvel_report_unsupported(file->client, "snapshots are not supported by the server");
  return file->get_snapshots(*snapshots);
}

int orvel_file_read_punch_holes_jrnl(orvel_file* file, uint64_t position, bufqueue* journal) {
  KIV_ASSERT(!file->is_closing);
  return file->read_punch_holes_jrnl(position, *journal);
}

orvel_client* orvel_file_get_client(const orvel_file* file) { return &file->client; }

const std::string& orvel_file_get_path(const orvel_file* file) { return file->path; }

const char* orvel_file_get_log_tag(const orvel_file* file) { return file->tag(); }

void orvel_file_set_log_tag(orvel_file* file, const char* format, va_list arguments) {
  file->log_tag = kiv_vformat(format, arguments).substr(0, kMaxLogTagLength);
}
