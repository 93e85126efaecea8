#include "libvornik/murel.h"

#include <algorithm>
#include <memory>

#include "libkiv_io/context.h"
#include "libkiv_io/log.h"
#include "libvornik/io/murel_client.h"
#include "libvornik/io/murel_locks.h"
#include "libvornik/io/murel_metrics.h"

namespace {

constexpr uint32_t kUnlockTimeoutMs = 10'000;

struct object_dir {
  murel_session session;
  murel_locks locks;
};

object_dir& object_dir_of(const ar_io_dir* dir) {
  return *static_cast<object_dir*>(dir->private_data);
}

// Calls an entry point with the directory's session, the arguments, and what it needs to answer.
template <class EntryPoint, class... Arguments>
int request(const ar_io_dir* dir, const murel_subject& subject, ar_error* error,
            EntryPoint entry_point, Arguments... arguments) {
  murel_session& session = object_dir_of(dir).session;
  return murel_request(session, subject, error, [&](murel_callback answer, void* context) {
    entry_point(session.id, arguments..., answer, context);
  });
}

// Files. The path of one is its object's name; it holds a reference to its directory.

ar_io_dir* dir_of(const ar_io_file* file) { return static_cast<ar_io_dir*>(file->private_data); }

int object_file_preadv(ar_io_file* file, std::span<const iovec> pieces, uint64_t offset,
                       ar_error* error) {
  return request(dir_of(file), {"ObjectStorage_ReadObject", file->path}, error, murel().ReadObject,
                 file->path.c_str(), pieces.data(), pieces.size(), offset);
}

int object_file_pread(ar_io_file* file, void* buffer, uint32_t length, uint64_t offset,
                      ar_error* error) {
  const iovec piece = {buffer, length};
  return object_file_preadv(file, {&piece, 1}, offset, error);
}

int object_file_pwritev(ar_io_file* file, uint8_t /*write_class*/, std::span<const iovec> pieces,
                        uint64_t offset, ar_error* error) {
  if (offset != 0) return -KIV_ERR_INVALID_PARAMS;
  return request(dir_of(file), {"ObjectStorage_WriteObject", file->path}, error,
                 murel().WriteObject, file->path.c_str(), pieces.data(), pieces.size());
}

int object_file_pwrite(ar_io_file* file, uint8_t write_class, const void* buffer, uint32_t length,
                       uint64_t offset, ar_error* error) {
  const iovec piece = {const_cast<void*>(buffer), length};
  return object_file_pwritev(file, write_class, {&piece, 1}, offset, error);
}

int object_file_stat(ar_io_file* file, kiv_stat* status, ar_error* error) {
  *status = {};
  return request(dir_of(file), {"ObjectStorage_StatObject", file->path}, error, murel().StatObject,
                 file->path.c_str());
}

murel_locks::ask_library asks_for_lock(const ar_io_dir* dir, ar_error* error) {
  return [=](ar_lock_kind kind) {
    return request(dir, {"ObjectStorage_Lock", dir->path}, error, murel().Lock, kind);
  };
}

int object_file_lock(ar_io_file* file, ar_lock_kind kind, ar_error* error) {
  const ar_io_dir* dir = dir_of(file);
  return object_dir_of(dir).locks.change(file, kind, asks_for_lock(dir, error));
}

int object_file_close(ar_io_file* file, ar_error* /*error*/) {
  // Also where the caller is cancelled: a lock that stays keeps all others out until the directory
  // is closed.
  const kiv_co_ctx_scope scope(nullptr);
  kiv_co_ctx_set_timeout_(kUnlockTimeoutMs);
  object_dir_of(dir_of(file)).locks.forget(file, asks_for_lock(dir_of(file), nullptr));
  ar_io_dir_put(dir_of(file));
  delete file;
  return 0;
}

constexpr auto not_supported = [](auto...) -> int { return -KIV_ERR_NOT_SUPPORTED; };

constexpr ar_io_file_ops murel_file_ops = {
    .get_file_size = not_supported,
    .pread = object_file_pread,
    .pwrite = object_file_pwrite,
    .preadv = object_file_preadv,
    .pwritev = object_file_pwritev,
    // A write has returned only when its object is stored.
    .sync = [](ar_io_file*, uint32_t, ar_error*) { return 0; },
    .trunc = not_supported,
    .stat = object_file_stat,
    .close = object_file_close,
    .lock = object_file_lock,
    .set_log_tag = [](ar_io_file*, const char*, va_list) {},
};

// Listings. The names are used where they lie in the library's page.

class object_listing final : public kiv_dirent {
 public:
  // An empty page need not be the last.
  int next(const ar_io_dir* dir, ar_error* error) {
    while (unread_.empty()) {
      if (page_number_ > 0 && !continuation_) return 0;
      if (const int result = fetch_page(dir, error); result < 0) return result;
    }
    const auto end = std::find(unread_.begin(), unread_.end(), '\0');
    if (end == unread_.end()) return -KIV_ERR_PROTOCOL;
    const bool is_prefix = end != unread_.begin() && end[-1] == '/';
    if (is_prefix) end[-1] = '\0';
    name = unread_.data();
    stat = {.mode = is_prefix ? KIV_S_IFDIR : KIV_S_IFREG};
    unread_ = {end + 1, unread_.end()};
    return 1;
  }

 private:
  int fetch_page(const ar_io_dir* dir, ar_error* error) {
    char* names = nullptr;
    char* continuation = nullptr;
    const int length = request(dir, {"ObjectStorage_ListObjects", dir->path}, error,
                               murel().ListObjects, continuation_.get(), &names, &continuation);
    if (length < 0) return length;
    page_.reset(names);
    continuation_.reset(continuation);
    unread_ = {names, static_cast<size_t>(length)};
    ++page_number_;
    return 0;
  }

  murel_text page_;
  murel_text continuation_;
  std::span<char> unread_;
  size_t page_number_ = 0;
};

int object_dir_find_first(ar_io_dir* dir, uint32_t /*flags*/, kiv_dirent** entry, ar_error* error) {
  auto started = std::make_unique<object_listing>();
  const int result = started->next(dir, error);
  if (result >= 0) *entry = started.release();
  return result;
}

int object_dir_find_next(ar_io_dir* dir, kiv_dirent* entry, ar_error* error) {
  return static_cast<object_listing*>(entry)->next(dir, error);
}

// Directories. Each owns a session.

ar_io_dir* create_object_dir(uint32_t session, const std::string& path, const std::string& storage);

int object_dir_open_dir(ar_io_dir* dir, const std::string& name, ar_io_dir** opened,
                        ar_error* error) {
  uint32_t session = 0;
  char* path = nullptr;
  murel().DuplicateSession(object_dir_of(dir).session.id, name.c_str(), &session, &path);
  if (path == nullptr) {
    murel_record_failure(error, "ObjectStorage_DuplicateSession", dir->path + '/' + name, 0,
                         kiv_strerror(KIV_ERR_NET));
    return -KIV_ERR_NET;
  }
  *opened = create_object_dir(session, murel_text(path).get(), dir->storage);
  return 0;
}

int object_dir_open_file(ar_io_dir* dir, const std::string& name, uint32_t /*flags*/,
                         ar_io_file** file, ar_error* /*error*/) {
  *file = new ar_io_file{.process = dir->process,
                         .path = name,
                         .ops = murel_file_ops,
                         .private_data = ar_io_dir_get(dir)};
  return 0;
}

int object_dir_rename_file(ar_io_dir* /*dir*/, const std::string& /*old_name*/,
                           const std::string& /*new_name*/, ar_error* /*error*/) {
  return -KIV_ERR_NOT_SUPPORTED;
}

int object_dir_unlink_file(ar_io_dir* dir, const std::string& name, ar_error* error) {
  return request(dir, {"ObjectStorage_DeleteObject", dir->path, name.c_str()}, error,
                 murel().DeleteObject, name.c_str());
}

int object_dir_unlink_commit(ar_io_dir* dir, ar_error* error) {
  return request(dir, {"ObjectStorage_CommitDeleteObjects", dir->path}, error,
                 murel().CommitDeleteObjects);
}

int object_dir_stat(ar_io_dir* dir, const std::string& name, uint32_t /*flags*/, kiv_stat* status,
                    ar_error* error) {
  *status = {};
  return request(dir, {"ObjectStorage_StatObject", dir->path, name.c_str()}, error,
                 murel().StatObject, name.c_str());
}

int object_dir_mkdir(ar_io_dir* dir, const std::string& name, ar_error* error) {
  if (name != "/") return -KIV_ERR_NOT_SUPPORTED;
  return request(dir, {"ObjectStorage_CreateContainer", name}, error, murel().CreateContainer);
}

// A prefix without objects is gone already. It ends with '/', or "b10/x" would go with "b1".
int object_dir_rmdir(ar_io_dir* dir, const std::string& name, uint32_t recursive, ar_error* error) {
  if (recursive == 0) return 0;
  const std::string prefix = name.ends_with('/') ? name : name + '/';
  return request(dir, {"ObjectStorage_DeleteObjectsByPrefix", dir->path, name.c_str()}, error,
                 murel().DeleteObjectsByPrefix, prefix.c_str());
}

int object_dir_close(ar_io_dir* dir) {
  const std::unique_ptr<object_dir> opened(&object_dir_of(dir));
  murel().CloseSession(opened->session.id);
  ar_io_dir_destroy(dir);
  return 0;
}

constexpr ar_io_dir_ops murel_dir_ops = {
    .find_first = object_dir_find_first,
    .find_next = object_dir_find_next,
    .find_close = [](ar_io_dir*, kiv_dirent* entry) { delete entry; },
    .open_dir = object_dir_open_dir,
    .open_file = object_dir_open_file,
    .rename_file = object_dir_rename_file,
    .unlink_file = object_dir_unlink_file,
    .unlink_commit = object_dir_unlink_commit,
    .stat = object_dir_stat,
    .mkdir = object_dir_mkdir,
    .rmdir = object_dir_rmdir,
    .close = object_dir_close,
};

ar_io_dir* create_object_dir(uint32_t session, const std::string& path,
                             const std::string& storage) {
  ar_io_dir* dir = ar_io_dir_create(path);
  dir->private_data = new object_dir{.session = {session}, .locks = {}};
  dir->features = AR_IO_OBJECT_STORAGE | AR_IO_UNLINK_WHILE_OPEN;
  dir->ops = murel_dir_ops;
  dir->storage = storage;
  return dir;
}

}  // namespace

int ar_io_open_murel_dir(uint32_t storage_type, void* settings, uint32_t value,
                         const std::string& location, ar_io_dir** dir, ar_error* error) {
  if (!murel_load()) return -KIV_ERR_NOT_SUPPORTED;
  murel_make_metrics(storage_type);

  uint32_t session = 0;
  char* path = nullptr;
  char* refusal = nullptr;
  murel().CreateSession(storage_type, settings, value, location.c_str(), &session, &path, &refusal);
  if (const murel_text text{refusal}) {
    kiv_log(KIV_LOG_ERROR, "ObjectStorage_CreateSession: %s", text.get());
    murel_record_failure(error, "ObjectStorage_CreateSession", location, 0, text.get());
    return -KIV_ERR_INVALID_PARAMS;
  }
  // The settings, which only the library reads, may name another end point or account than those of
  // the handle before. So only what is opened from this one is known to lead to the same.
  static uint64_t last_number = 0;
  *dir = create_object_dir(session, murel_text(path).get(),
                           "objects " + std::to_string(++last_number));
  return 0;
}
