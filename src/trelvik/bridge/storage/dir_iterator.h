#pragma once

#include <memory>

#include "trelvik/file/dir.h"

struct ar_io_dir;
struct kiv_dirent;

namespace OrvelStorage {

class Session;

namespace File {

// A listing of a storage directory. A failure to list is its last error.
class DirIterator final : public dir_iterator {
 public:
  DirIterator(std::shared_ptr<Session> session, std::shared_ptr<ar_io_dir> dir);
  ~DirIterator() override;

  void Next() override;

  // None: entries are known by their names alone.
  std::unique_ptr<file_identifier> GetIdentifier() override { return nullptr; }
  Common::String FileName() override;
  int64_t Size() override;
  file_type FileType() override;

 private:
  std::shared_ptr<Session> session_;
  std::shared_ptr<ar_io_dir> dir_;
  kiv_dirent* entry_ = nullptr;
  bool on_entry_ = false;
};

}  // namespace File
}  // namespace OrvelStorage
