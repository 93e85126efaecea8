// What an archive takes of its storage, and storages that are full.
#pragma once

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>

#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/pages/format.h"
#include "libvornik/statistics.h"
#include "libvornik/testing/faulty_dir.h"

// What the files or objects take on the disk. The stand-in service fills its holes with zeros.
inline uint64_t AllocatedBytes(const TestStorage& storage) {
  uint64_t bytes = 0;
  if (storage.kind() == Storage::kService) {
    for (const auto& [name, file] : storage.Files()) {
      for (std::size_t at = 0; at < file.size(); at += AR_PAGE_SIZE) {
        if (file[at] != 0) bytes += AR_PAGE_SIZE;
      }
    }
    return bytes;
  }
  for (const auto& entry : std::filesystem::recursive_directory_iterator(storage.Path(""))) {
    struct stat status {};
    EXPECT_EQ(stat(entry.path().c_str(), &status), 0);
    if (S_ISREG(status.st_mode)) bytes += status.st_blocks * 512;
  }
  return bytes;
}

// From now on nothing is written that would take more of the disk than `bytes`.
inline void LimitTo(uint64_t bytes, FaultyDir& disk, const TestStorage& storage) {
  disk.judge = [bytes, &storage](const FaultyDir::Call& call) -> FaultyDir::Fate {
    const bool fits = call.op != "write" || AllocatedBytes(storage) + call.length <= bytes;
    return {.error = fits ? KIV_ERR_OK : KIV_ERR_NO_SPACE};
  };
}

inline ar_space_usage UsageOf(archive* ar) {
  ar_space_usage usage;
  archive_get_space_usage(ar, &usage);
  return usage;
}
