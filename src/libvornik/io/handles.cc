#include "libvornik/handles.h"

#include "libkiv_io/bug.h"
#include "libkiv_io/process.h"

const char* ar_lock_to_string(ar_lock_kind kind) {
  switch (kind) {
    case AR_LOCK_NONE:
      return "none";
    case AR_LOCK_READ:
      return "read";
    case AR_LOCK_WRITE:
      return "write";
    case AR_LOCK_EXCLUSIVE:
      return "excl";
  }
  kiv_bug();
}

ar_io_dir* ar_io_dir_create(const std::string& path) {
  return new ar_io_dir{.process = kiv_current_process(), .path = path};
}

void ar_io_dir_destroy(ar_io_dir* dir) {
  KIV_ASSERT(dir->refcount == 0);
  delete dir;
}

ar_io_dir* ar_io_dir_get(ar_io_dir* dir) {
  ++dir->refcount;
  return dir;
}

int ar_io_dir_put(ar_io_dir* dir) {
  if (dir == nullptr) return 0;
  KIV_ASSERT(dir->refcount > 0);
  return --dir->refcount == 0 ? dir->ops.close(dir) : 0;
}

void ar_io_file_set_log_tag(ar_io_file* file, const char* format, ...) {
  if (file->ops.set_log_tag == nullptr) return;
  va_list arguments;
  va_start(arguments, format);
  file->ops.set_log_tag(file, format, arguments);
  va_end(arguments);
}
