#include "trelvik/bridge/storage/dir_iterator.h"

#include <utility>

#include "libvornik/remote_api.h"
#include "trelvik/bridge/storage/session.h"
#include "trelvik/core/text/utf8.h"

namespace OrvelStorage::File {

DirIterator::DirIterator(std::shared_ptr<Session> session, std::shared_ptr<ar_io_dir> dir)
    : session_(std::move(session)), dir_(std::move(dir)) {
  Next();
}

DirIterator::~DirIterator() { remote_dir_find_close(dir_.get(), entry_); }

void DirIterator::Next() {
  if (HasError()) return;
  int found = 0;
  last_error = session_->Call(LINE_TAG, kFileReadError, [&](ar_error* details) {
    found = entry_ == nullptr ? remote_dir_find_first(dir_.get(), KIV_DIRENT_STAT, &entry_, details)
                              : remote_dir_find_next(dir_.get(), entry_, details);
    return found;
  });
  on_entry_ = found > 0;
  if (found == 0) last_error = FileError(LINE_TAG, kFileEof);
}

Common::String DirIterator::FileName() {
  return on_entry_ ? Common::ConvertFromUtf8(entry_->name) : Common::String();
}

int64_t DirIterator::Size() { return on_entry_ ? static_cast<int64_t>(entry_->stat.size) : 0; }

file_type DirIterator::FileType() {
  const bool is_directory = on_entry_ && (entry_->stat.mode & KIV_S_IFMT) == KIV_S_IFDIR;
  return is_directory ? file_type::directory : file_type::regular;
}

}  // namespace OrvelStorage::File
