// Handles that close themselves, and expect that to succeed.
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "libvornik/handles.h"

struct HandleCloser {
  void operator()(ar_io_dir* dir) const { EXPECT_EQ(ar_io_dir_put(dir), 0); }
  void operator()(ar_io_file* file) const { EXPECT_EQ(file->ops.close(file, nullptr), 0); }
};
using OwnedDir = std::unique_ptr<ar_io_dir, HandleCloser>;
using OwnedFile = std::unique_ptr<ar_io_file, HandleCloser>;

inline OwnedFile OpenIn(const OwnedDir& dir, const std::string& name, uint32_t flags,
                        int expected = 0) {
  ar_io_file* file = nullptr;
  EXPECT_EQ(dir->ops.open_file(dir.get(), name, flags, &file, nullptr), expected);
  return OwnedFile(file);
}

// The names that a listing gives until it ends with `expected`; those of folders end in '/'.
inline std::vector<std::string> NamesIn(const OwnedDir& dir, int expected = 0) {
  std::vector<std::string> names;
  kiv_dirent* entry = nullptr;
  int found = dir->ops.find_first(dir.get(), 0, &entry, nullptr);
  for (; found > 0; found = dir->ops.find_next(dir.get(), entry, nullptr)) {
    const bool is_folder = (entry->stat.mode & KIV_S_IFMT) == KIV_S_IFDIR;
    names.push_back(entry->name + std::string(is_folder ? "/" : ""));
  }
  dir->ops.find_close(dir.get(), entry);
  EXPECT_EQ(found, expected);
  return names;
}
